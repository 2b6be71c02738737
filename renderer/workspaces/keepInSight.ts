/** A hand that slips out of the row is back before, in milliseconds. */
const pause = 1500;

/**
 * Called for the card of a row that becomes the chosen one; it stays in sight when the row changes its width too. While the
 * pointer is in the row the cards rest: the next press is meant for what lies there. Nor do they move once the user has
 * scrolled them.
 */
export function keepInSight(card: HTMLElement | null) {
  const row = card?.parentElement;
  if (!row) return undefined;
  /** Where the cards lay when this one was to be shown; undefined once it was. */
  let place: number | undefined;
  const show = (): void => {
    if (place !== row.scrollLeft || row.matches(':hover')) return;
    place = undefined;
    card.scrollIntoView({ block: 'nearest', inline: 'nearest', behavior: 'instant' });
  };
  const widths = new ResizeObserver(() => {
    place = row.scrollLeft;
    show();
  });
  widths.observe(row, { box: 'border-box' }); // the room that is left inside it is no other width
  const stopWaiting = onceLeft(row, pause, show);
  return () => {
    widths.disconnect();
    stopWaiting();
  };
}

/**
 * Called for a card that is about to be taken out of its row. At the end of a row that was scrolled the others would slide
 * back under the pointer; so as much room as they would fill stays until that has left.
 */
export function leaveRoom(card: HTMLElement): void {
  const row = card.parentElement!;
  const { paddingRight, columnGap } = getComputedStyle(row);
  const width = row.scrollWidth - card.offsetWidth - Number.parseFloat(columnGap);
  const missing = row.scrollLeft + row.clientWidth - width;
  if (missing <= 0 || !row.matches(':hover')) return;
  const isWaiting = Boolean(row.style.paddingRight);
  row.style.paddingRight = `${Number.parseFloat(paddingRight) + missing}px`;
  if (isWaiting) return;
  // A little later than the chosen card comes into sight, which begins from where the cards lie.
  const stopWaiting = onceLeft(row, pause + 50, () => {
    stopWaiting();
    row.style.paddingRight = '';
  });
}

/** Calls back whenever the pointer has been out of the row for so long at a stretch. */
function onceLeft(row: HTMLElement, duration: number, act: () => void): () => void {
  let timer: number | undefined;
  const wait = (): void => {
    window.clearTimeout(timer);
    timer = window.setTimeout(() => !row.matches(':hover') && act(), duration);
  };
  row.addEventListener('pointerleave', wait);
  return () => {
    window.clearTimeout(timer);
    row.removeEventListener('pointerleave', wait);
  };
}
