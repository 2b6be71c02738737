/** Begins the path of a file that stayed on the computer where its record was made. */
export const LOCAL_ONLY_PREFIX = 'local-only://';

export const isLocalOnlyPath = (path: string): boolean => path.startsWith(LOCAL_ONLY_PREFIX);

/** What the file is called there. */
export function readLocalOnlyName(path: string): string {
  const name = path.slice(LOCAL_ONLY_PREFIX.length);
  try {
    return decodeURIComponent(name);
  } catch {
    return name;
  }
}
