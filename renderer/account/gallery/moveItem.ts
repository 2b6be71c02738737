/** Puts one item into the place that another has now. Answers the same list when there is nothing to move. */
export function moveItem<Item extends { id: string }>(items: readonly Item[], movedId: string, placeId: string) {
  const from = items.findIndex(({ id }) => id === movedId);
  const to = items.findIndex(({ id }) => id === placeId);
  const moved = items[from];
  return !moved || to < 0 || from === to ? items : items.toSpliced(from, 1).toSpliced(to, 0, moved);
}
