/*
 * Turns the generation workspace into text for storage and back again. On the way out, previews
 * are emptied and the snapshot is written as a list of string pieces, with the text of a record
 * cached under the record object itself. On the way in, the text is parsed, checked for version 1
 * and for both halves, and then revived: missing lists become empty, queue items settle into a
 * state that can hold after a restart, and previews point at the source files. Both directions
 * share one walk over the picture records, so a new picture field must be added there to be
 * stripped and restored.
 */
import { isPlainObject } from '../../shared/isPlainObject.ts';
import type { ImportedImage } from '../../shared/records/images.ts';
import { readItemPrice } from '../works/generationQueue.ts';
import type { AnyQueueItem } from '../works/queueRecords.ts';
import type { GenerationWorkspaceSnapshot } from './generationWorkspaceSnapshot.ts';

export type ToFileUrl = (path: string) => string;

const interruptedMessage = '软件关闭时本项仍在运行；请先在历史作品确认最终结果，再决定是否重试。';

/** Changes every picture record inside a snapshot; nothing else. */
function mapImages(
  { image, video, ...rest }: GenerationWorkspaceSnapshot,
  change: (image: ImportedImage) => ImportedImage,
): GenerationWorkspaceSnapshot {
  // A null source image passes through as null, without a call of `change`.
  const changeSource = <Snapshot extends { sourceImage: ImportedImage | null }>(snapshot: Snapshot): Snapshot => ({
    ...snapshot,
    sourceImage: snapshot.sourceImage && change(snapshot.sourceImage),
  });
  return {
    ...rest,
    image: {
      ...image,
      importedImages: image.importedImages.map(change),
      referenceImages: image.referenceImages.map(change),
      ratioAdaptedImages: Object.fromEntries(
        Object.entries(image.ratioAdaptedImages).map(([key, adapted]) => [key, change(adapted)]),
      ),
      queue: image.queue.map((item) => ({
        ...item,
        snapshot: { ...changeSource(item.snapshot), referenceImages: item.snapshot.referenceImages.map(change) },
      })),
    },
    video: {
      ...video,
      importedImages: video.importedImages.map(change),
      queue: video.queue.map((item) => ({ ...item, snapshot: changeSource(item.snapshot) })),
    },
  };
}

/** Previews are made anew from the files; as texts they would fill the record. */
export function stripWorkspacePreviews(snapshot: GenerationWorkspaceSnapshot): GenerationWorkspaceSnapshot {
  return mapImages(snapshot, (image) => ({ ...image, previewDataUrl: '' }));
}

/**
 * Stored JSON may lack a list, whatever the types say; anything that is no array becomes an empty
 * list, and a real array is copied.
 */
const listOf = <Item>(value: readonly Item[] | undefined): Item[] => (Array.isArray(value) ? [...value] : []);

/** What the user has ordered goes on. Where no order is on record, nobody knows what became of what was running. */
function settleItem<Item extends AnyQueueItem>(item: Item): Item {
  // Tested first, so that an item still being typed becomes a draft without an order whatever its
  // status was.
  if (item.isBeingTyped) return { ...item, status: 'draft', order: undefined, isBeingTyped: undefined };
  // The item's own id becomes the order key. An order already on record is left alone, with its
  // key and price.
  if (item.status === 'queued' && !item.order) return { ...item, order: { key: item.id, price: readItemPrice(item) } };
  if (item.status !== 'running') return item;
  // Only running items get this far. With an order they return to the queue under the same key;
  // without one they fail and carry the message.
  return item.order ? { ...item, status: 'queued' } : { ...item, status: 'failed', errorMessage: interruptedMessage };
}

/** Makes a stored snapshot fit for the page: lists are lists, previews show, and nothing claims to be running. */
export function reviveGenerationWorkspace(
  snapshot: GenerationWorkspaceSnapshot,
  toFileUrl: ToFileUrl,
): GenerationWorkspaceSnapshot {
  const { image, video } = snapshot;
  // The lists are completed before `mapImages` runs, because it calls `map` and `Object.entries`
  // on them and would throw on a missing one.
  const complete: GenerationWorkspaceSnapshot = {
    ...snapshot,
    image: {
      ...image,
      selectedPresets: listOf(image.selectedPresets),
      importedImages: listOf(image.importedImages),
      referenceImages: listOf(image.referenceImages),
      ratioAdaptedImages: image.ratioAdaptedImages ?? {},
      sessionResults: listOf(image.sessionResults),
      sessionFailures: listOf(image.sessionFailures),
      dismissedResultPaths: listOf(image.dismissedResultPaths),
      dismissedErrorKeys: listOf(image.dismissedErrorKeys),
      queue: listOf(image.queue).map(({ snapshot: frozen, ...item }) =>
        settleItem({ ...item, snapshot: { ...frozen, referenceImages: listOf(frozen.referenceImages) } }),
      ),
    },
    video: {
      ...video,
      importedImages: listOf(video.importedImages),
      sessionResults: listOf(video.sessionResults),
      dismissedResultPaths: listOf(video.dismissedResultPaths),
      queue: listOf(video.queue).map(({ requestId: _requestId, ...item }) => settleItem(item)),
    },
  };
  // A picture without a source path has no file to show and keeps the preview it was stored with.
  return mapImages(complete, (picture) =>
    picture.sourceImagePath ? { ...picture, previewDataUrl: toFileUrl(picture.sourceImagePath) } : picture,
  );
}

/** Records are never changed in place, and nearly all are the same at the next save: each is written once. */
const writtenRecords = new WeakMap<object, string>();

function writeRecord(record: unknown): string {
  // Primitives cannot be keys of a WeakMap, so they are written directly. `undefined` has no JSON
  // text and becomes `null`.
  if (typeof record !== 'object' || record === null) return JSON.stringify(record) ?? 'null';
  // The lookup goes by object identity: a record changed in place would go on being written with
  // its old text.
  const text = writtenRecords.get(record) ?? JSON.stringify(record);
  writtenRecords.set(record, text);
  return text;
}

/** The text of a snapshot in its pieces: a record that has not changed is the very same piece at the next save. */
export function writeGenerationWorkspace(snapshot: GenerationWorkspaceSnapshot): string[] {
  const pieces: string[] = [];
  const writeFields = (fields: object, write: (value: unknown) => void): void => {
    pieces.push('{');
    // Undefined fields are dropped before the counting, so index 0 is the first field written and
    // no comma strays: `{ a: undefined, b: 1 }` gives `{`, `"b":`, `1`, `}`.
    Object.entries(fields)
      .filter(([, value]) => value !== undefined)
      .forEach(([name, value], index) => {
        pieces.push(`${index ? ',' : ''}${JSON.stringify(name)}:`);
        write(value);
      });
    pieces.push('}');
  };
  const writeValue = (value: unknown): void => {
    // A value that is no array makes one piece; an array of two records makes `[`, an empty piece,
    // the first record, a comma, the second record and `]`.
    if (!Array.isArray(value)) return void pieces.push(writeRecord(value));
    pieces.push('[');
    value.forEach((record, index) => pieces.push(index ? ',' : '', writeRecord(record)));
    pieces.push(']');
  };
  // Two levels are opened field by field: the snapshot, then its plain objects such as `image` and
  // `video`. Objects below that, such as `ratioAdaptedImages`, are written whole.
  writeFields(stripWorkspacePreviews(snapshot), (part) =>
    isPlainObject(part) ? writeFields(part, writeValue) : writeValue(part),
  );
  return pieces;
}

export function serializeGenerationWorkspace(snapshot: GenerationWorkspaceSnapshot): string {
  return writeGenerationWorkspace(snapshot).join('');
}

export function parseGenerationWorkspace(
  text: string | null,
  toFileUrl: ToFileUrl,
): GenerationWorkspaceSnapshot | undefined {
  try {
    // A null text is read as the JSON `null`, which then fails the version check.
    const snapshot = JSON.parse(text ?? 'null') as GenerationWorkspaceSnapshot | null;
    if (snapshot?.version !== 1 || !snapshot.image || !snapshot.video) return undefined;
    return reviveGenerationWorkspace(snapshot, toFileUrl);
  } catch {
    // Broken JSON, or a record that the revival cannot walk through, counts as no snapshot.
    return undefined;
  }
}
