// What a page and the main process tell each other, and how it is written. Both sides compile this file.

import type { Obstacle } from '../shared/obstacles.ts';

export type PageMessage =
  | { kind: 'request'; id: number; channel: string; args: unknown[] }
  /** Asks where the files lie that the page keeps under this id. */
  | { kind: 'locate-files'; id: number; count: number }
  | { kind: 'open'; url: string }
  | { kind: 'resized'; width: number; height: number };

export type ShellMessage =
  | { kind: 'answer'; id: number; value: unknown }
  | { kind: 'failure'; id: number; message: string; obstacle?: Obstacle }
  | { kind: 'event'; channel: string; args: unknown[] };

/** Longer texts travel beside the DevTools pipe, which is slow for them. */
export const longText = 50_000;

/** Stands for what JSON can't hold: byte arrays by their key, and undefined in a list by "". */
const mark = '$shell';

/** JSON in which each byte array is replaced by the key that `store` gives it. */
export function pack(value: unknown, store: (bytes: Uint8Array<ArrayBuffer>) => string): string {
  const replace = (part: unknown): unknown => {
    if (part instanceof ArrayBuffer) return { [mark]: store(new Uint8Array(part)) };
    if (ArrayBuffer.isView(part)) {
      return { [mark]: store(new Uint8Array(part.buffer as ArrayBuffer, part.byteOffset, part.byteLength)) };
    }
    if (Array.isArray(part)) return part.map((item) => (item === undefined ? { [mark]: '' } : replace(item)));
    if (typeof part !== 'object' || part === null || 'toJSON' in part) return part;
    return Object.fromEntries(Object.entries(part).map(([key, inner]) => [key, replace(inner)]));
  };
  return JSON.stringify(replace(value));
}

export function unpack(text: string, load: (key: string) => Uint8Array | undefined): unknown {
  if (!text.includes(`"${mark}"`)) return JSON.parse(text); // much faster without looking at each value
  return JSON.parse(text, (_name, value: unknown) => {
    const key = typeof value === 'object' && value !== null && mark in value ? value[mark] : null;
    return typeof key === 'string' ? load(key) : value;
  });
}

/** The keys of the byte arrays in a packed text. */
export function listKeys(text: string): string[] {
  return [...text.matchAll(/"\$shell":"(\w+)"/g)].map(([, key = '']) => key);
}
