const receivedWorksEvent = 'lensmora:works-received';

/** The ids of copies that hold what was changed here at the same time, by the ids that it had. */
type CopyIds = Readonly<Record<string, string>>;

/** Tells the open screens which records the user's other computers have changed. */
export function announceReceivedWorks(ids: readonly string[], copyIds: CopyIds = {}): void {
  window.dispatchEvent(new CustomEvent(receivedWorksEvent, { detail: [ids, copyIds] }));
}

/** Answers the function that ends it. */
export function onReceivedWorks(listener: (ids: readonly string[], copyIds: CopyIds) => void): () => void {
  const handle = (event: Event): void => listener(...(event as CustomEvent<[readonly string[], CopyIds]>).detail);
  window.addEventListener(receivedWorksEvent, handle);
  return () => window.removeEventListener(receivedWorksEvent, handle);
}
