const saves = new Set<() => Promise<void>>();

/** A screen with edits of its own says how they are saved before the user signs out or closes the window. */
export function saveBeforeLeaving(save: () => Promise<void>): () => void {
  saves.add(save);
  return () => void saves.delete(save);
}

/** Fails when one of the open screens can't save. */
export async function saveOpenScreens(): Promise<void> {
  await Promise.all([...saves].map((save) => save()));
}
