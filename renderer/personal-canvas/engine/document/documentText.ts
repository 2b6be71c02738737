import { snapshotDocument } from './cloneDocument.ts';
import { toStoredCrop } from '../geometry/cropGeometry.ts';
import type { PersonalCanvasDocument } from './PersonalCanvasDocument.ts';
import { assertPersonalCanvasSize } from './personalCanvasLimits.ts';

/**
 * The JSON text of each run and point list. A list can take megabytes and is shared by many snapshots of a document,
 * so it is written once.
 */
const listTexts = new WeakMap<object, string>();

/** JSON text with a 0 in place of each run and point list, and the texts of these lists. */
export interface ContentText {
  outline: string;
  lists: string[];
  /** What the texts were written from. */
  sources: object[];
}

const isListKey = (key: string): boolean => key === 'runs' || key === 'points';

export function writeContent(content: object): ContentText {
  const lists: string[] = [];
  const sources: object[] = [];
  const outline = JSON.stringify(content, (key, value: unknown) => {
    if (!isListKey(key) || !Array.isArray(value)) return value;
    const text = listTexts.get(value) ?? JSON.stringify(value);
    listTexts.set(value, text);
    lists.push(text);
    sources.push(value);
    return 0;
  });
  return { outline, lists, sources };
}

export const isSameContent = (a: ContentText, b: ContentText): boolean =>
  a.outline === b.outline && a.lists.every((list, index) => list === b.lists[index]);

/** `writeList` gives what stands for a list: its text, or the number under which the reader finds that. */
export function serializeDocument(document: PersonalCanvasDocument, writeList = (text: string) => text): string {
  const { outline, lists } = writeContent(snapshotDocument(document));
  const [start = '', ...rest] = outline.split(/(?<="(?:runs|points)":)0/);
  return rest.reduce((text, part, index) => text + writeList(lists[index]!) + part, start);
}

/**
 * Documents that are read with the same `knownLists` share their run and point lists, as they did when written. The texts
 * of numbered lists are in `numberedLists`.
 */
export function parseDocument(
  text: string,
  knownLists = new Map<string, object>(),
  numberedLists: readonly string[] = [],
): PersonalCanvasDocument {
  const lists: object[] = [];
  const outline = text.replace(/("(?:runs|points)":)(\[[^\]]*\]|\d+)/g, (_, key: string, written: string) => {
    const listText = numberedLists[Number(written)] ?? written;
    const list = knownLists.get(listText) ?? (JSON.parse(listText) as object);
    knownLists.set(listText, list);
    listTexts.set(list, listText);
    return key + (lists.push(list) - 1);
  });
  const document = JSON.parse(outline, (key, value: unknown) =>
    isListKey(key) && typeof value === 'number' ? lists[value] : value,
  ) as PersonalCanvasDocument | null;
  if (!document) throw new TypeError('Invalid personal-canvas document payload.');
  const { width, height } = document;
  assertPersonalCanvasSize(width, height);
  if (!isFilledText(document.projectId) || !Array.isArray(document.layers) || !isFilledText(document.activeLayerId)) {
    throw new TypeError('Invalid personal-canvas document payload.');
  }
  return snapshotDocument({ ...document, cropRect: toStoredCrop(document.cropRect ?? null, width, height) });
}

const isFilledText = (value: unknown): boolean => typeof value === 'string' && value !== '';
