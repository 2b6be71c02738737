const receivedWorksEvent = 'lensmora:works-received';

/** Tells the open screens which records the user's other computers have changed. */
export function announceReceivedWorks(ids: readonly string[]): void {
  window.dispatchEvent(new CustomEvent(receivedWorksEvent, { detail: ids }));
}

/** Answers the function that ends it. */
export function onReceivedWorks(listener: (ids: readonly string[]) => void): () => void {
  const handle = (event: Event): void => listener((event as CustomEvent<readonly string[]>).detail);
  window.addEventListener(receivedWorksEvent, handle);
  return () => window.removeEventListener(receivedWorksEvent, handle);
}
