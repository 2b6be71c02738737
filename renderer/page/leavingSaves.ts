const saves = new Set<() => Promise<void>>();

/** A screen with edits of its own says how they are saved before the user signs out or closes the window. */
export function saveBeforeLeaving(save: () => Promise<void>): () => void {
  saves.add(save);
  return () => void saves.delete(save);
}

/** Fails when one of the open screens can't save, once all of them have tried. */
export async function saveOpenScreens(): Promise<void> {
  const attempts = [...saves].map((save) => save());
  await Promise.allSettled(attempts);
  await Promise.all(attempts);
}
