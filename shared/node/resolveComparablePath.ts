import { resolve } from 'node:path';

/** An absolute path that equals that of the same file, however it was written. Windows pays no heed to case. */
export function resolveComparablePath(path: string): string {
  return process.platform === 'win32' ? resolve(path).toLowerCase() : resolve(path);
}
