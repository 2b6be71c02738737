import { createHash } from 'node:crypto';

/** An id in the form of a UUID that the same names have on every computer. */
export function createStableId(...names: string[]): string {
  const digest = createHash('sha256').update(names.join('\0')).digest('hex');
  return digest.replace(/^(.{8})(.{4}).(.{3}).(.{3})(.{12}).*$/, '$1-$2-5$3-a$4-$5');
}
