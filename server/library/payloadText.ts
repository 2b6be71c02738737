import { isPlainObject } from '../../shared/isPlainObject.ts';

const cloudFile = /(?<!\\)"cloud-asset:\/\/([^"\\]*)"/g;

/** The same text for the same content, in whatever order its members came. */
export const toPayloadText = (payload: unknown): string => JSON.stringify(sortMembers(payload));

/** Sorts before writing: with a function for each member, a large payload would take many times as long. */
function sortMembers(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(sortMembers);
  if (!isPlainObject(value)) return value;
  const names = Object.keys(value).toSorted();
  return Object.fromEntries(names.map((name) => [name, sortMembers(value[name])]));
}

/** The roles of the files that the payload refers to. */
export function listFileRoles(payloadText: string): string[] {
  return Array.from(payloadText.matchAll(cloudFile), ([, role = '']) => role);
}

/** Leaves only the names of files that the library has no longer, as for files that never left their machine. */
export function dropFiles(payloadText: string, isGone: (role: string) => boolean): string {
  return payloadText.replace(cloudFile, (text, role: string) => (isGone(role) ? `"local-only://${role}"` : text));
}
