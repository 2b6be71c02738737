/** The storage that outlives the page, or null where there is none. */
export function getPageStorage(): Storage | null {
  try {
    return globalThis.localStorage ?? null;
  } catch {
    return null;
  }
}
