import { isLocalOnlyPath, readLocalOnlyName } from './localOnlyPaths.ts';
import { withoutImportTime } from './withoutImportTime.ts';

const unnamedPaths = ['/api/library/assets', '/api/generation/', 'browser-input://'];

/** The last part of a path; the fallback for paths that carry no name of their own. */
export function fileNameFromPath(path: string | undefined, fallback: string): string {
  const trimmed = path?.trim() ?? '';
  if (!trimmed || unnamedPaths.some((prefix) => trimmed.startsWith(prefix))) return fallback;
  if (isLocalOnlyPath(trimmed)) return readLocalOnlyName(trimmed) || fallback;
  return trimmed.split(/[/\\]/).findLast(Boolean) ?? fallback;
}

export const stripExtension = (fileName: string): string => fileName.replace(/\.[^.]+$/, '');

/** A digest, as queued pictures and works are called, or an id, as files from other computers are. */
const nameless = /^(?:[\da-f]{64}|(?:image|video)-[\da-f]{16,24}|[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12})$/;

export const isNameless = (stem: string): boolean => nameless.test(stem);

/** The name that somebody has given a file; the fallback for one that is called after what it holds. */
export function givenFileName(path: string | undefined, fallback: string): string {
  const name = withoutImportTime(fileNameFromPath(path, fallback));
  return isNameless(stripExtension(name)) ? fallback : name;
}
