import { isPlainObject } from '../../shared/isPlainObject.ts';

const cloudFile = /(?<!\\)"cloud-asset:\/\/([^"\\]*)"/g;

/** The same text for the same content, in whatever order its members came. */
export function toPayloadText(payload: unknown): string {
  return JSON.stringify(payload, (_key, value: unknown) =>
    isPlainObject(value) ? Object.fromEntries(Object.entries(value).toSorted(([a], [b]) => (a < b ? -1 : 1))) : value,
  );
}

/** The roles of the files that the payload refers to. */
export function listFileRoles(payloadText: string): string[] {
  return Array.from(payloadText.matchAll(cloudFile), ([, role = '']) => role);
}

/** Leaves only the names of files that the library has no longer, as for files that never left their machine. */
export function dropFiles(payloadText: string, isGone: (role: string) => boolean): string {
  return payloadText.replace(cloudFile, (text, role: string) => (isGone(role) ? `"local-only://${role}"` : text));
}
