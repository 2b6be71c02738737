/*
 * Finds the queue item that belongs to each imported image, by content hash or by path, and
 * returns the source paths of those items. Three indexes over the queue are built first, so the
 * queue is not searched again for each image.
 */
import { assetPathIdentity } from '../assetPathIdentity.ts';
import type { ImportedImage } from '../records/images.ts';
import type { CanvasQueueItem } from '../records/workflow.ts';
import { uniqueValues } from '../uniqueValues.ts';

/** The queue works on copies of its own; this finds those of freshly imported images. */
export function resolveImportedQueueImagePaths(
  images: readonly ImportedImage[],
  queueItems: readonly CanvasQueueItem[],
): string[] {
  // Items without a hash share one key, but an image without a hash skips this lookup, so two
  // missing hashes never match.
  const byHash = indexFirst(queueItems, (item) => item.contentHash?.toLowerCase() ?? '');
  const byOriginal = indexFirst(queueItems, (item) => assetPathIdentity(item.originalPath));
  const bySource = indexFirst(queueItems, (item) => assetPathIdentity(item.sourcePath));
  const copies = images.flatMap((image) => {
    const source = assetPathIdentity(image.sourceImagePath);
    const matches = [
      image.contentHash ? byHash.get(image.contentHash.toLowerCase()) : undefined,
      byOriginal.get(source),
      byOriginal.get(assetPathIdentity(image.originalPath)),
      bySource.get(source),
    ].filter((index) => index !== undefined);
    // The earliest queue item wins, whichever way it matched: a hash match at 5 and a path match
    // at 2 give item 2. Images without a match add nothing.
    return matches.length > 0 ? [queueItems[Math.min(...matches)]!.sourcePath] : [];
  });
  return uniqueValues(copies);
}

/** The position of the first item under each key. */
function indexFirst<Item>(items: readonly Item[], readKey: (item: Item) => string): Map<string, number> {
  const positions = new Map<string, number>();
  for (const [index, item] of items.entries()) {
    const key = readKey(item);
    if (!positions.has(key)) positions.set(key, index);
  }
  return positions;
}
