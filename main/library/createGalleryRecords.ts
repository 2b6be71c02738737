/*
 * Stores pinned works as rows of one table and keeps each user's items in order by a position
 * number. The synchronous functions change rows and leave writing the file to the caller, while
 * the async ones wrap them and persist at the end. New items go to the end; removing and
 * reordering number the positions from 0 again. A removal is also noted as a deletion, so that the
 * missing item is not taken for a lost one.
 */
import { randomUUID } from 'node:crypto';
import { basename } from 'node:path';
import type { GalleryItem, GalleryItemRequest } from '../../shared/records/library.ts';
import { optionalText, withoutAbsentFields } from './columnValues.ts';
import { createDeletions } from './createDeletions.ts';
import { findMaker } from './jobRows.ts';
import type { LibraryStore } from './LibraryStore.ts';
import { insertRow } from './rowWrites.ts';
import type { Row } from '../../shared/node/sqliteEngine.ts';

/** The works that users pinned to their galleries, each in its order. */
export function createGalleryRecords(store: LibraryStore) {
  const deletions = createDeletions(store);

  // Items that share a position are ordered by the time they were pinned.
  const listGalleryItems = (userId: string): GalleryItem[] =>
    store
      .rows('SELECT * FROM personal_gallery WHERE user_id = ? ORDER BY sort_order, created_at', [userId])
      .map(mapGalleryRow);

  function getGalleryItemByPath(userId: string, imagePath: string): GalleryItem | null {
    const [row] = store.rows('SELECT * FROM personal_gallery WHERE user_id = ? AND image_path = ?', [
      userId,
      imagePath,
    ]);
    return row ? mapGalleryRow(row) : null;
  }

  // One past the highest position: 0, 1 and 4 give 5. Without rows the maximum is null, and the
  // first item gets 0.
  function findEnd(userId: string): number {
    const [row] = store.rows('SELECT max(sort_order) + 1 AS end FROM personal_gallery WHERE user_id = ?', [userId]);
    return Number(row?.end ?? 0);
  }

  /** Answers the item that is there when the path is pinned already. The caller writes the file. */
  function insertGalleryItem(userId: string, request: GalleryItemRequest): GalleryItem {
    const { imagePath, mediaType = 'image', title, providerId, modelId, jobId, presetId } = request;
    // The path is compared exactly as given, so callers that bypass addGalleryItem must trim it
    // themselves. An item found keeps its old title and links; the request changes nothing in it.
    const existing = getGalleryItemByPath(userId, imagePath);
    if (existing) return existing;
    const item = withoutAbsentFields<GalleryItem>({
      id: randomUUID(),
      userId,
      imagePath,
      mediaType,
      title: title.trim() || basename(imagePath),
      providerId,
      modelId,
      jobId,
      presetId,
      sortOrder: findEnd(userId),
      createdAt: new Date().toISOString(),
    });
    insertRow(store, 'personal_gallery', toGalleryRow(item));
    return item;
  }

  // The index in the list becomes the position, and only rows that differ are written: 0, 2, 3
  // leaves the first alone and sets the others to 1 and 2. The update goes by id alone, so the
  // items must come from the user's own list.
  function storeOrder(items: GalleryItem[]): void {
    for (const [position, { id, sortOrder }] of items.entries()) {
      if (sortOrder !== position) store.run('UPDATE personal_gallery SET sort_order = ? WHERE id = ?', [position, id]);
    }
  }

  /** The caller writes the file. */
  function deleteGalleryItem(userId: string, itemId: string): void {
    const removed = store.run('DELETE FROM personal_gallery WHERE id = ? AND user_id = ?', [itemId, userId]);
    // Noted only if a row went, so an unknown id or another user's item leaves no deletion on
    // record.
    if (removed > 0) deletions.noteDeletion(userId, 'gallery_item', itemId);
    compactGalleryOrder(userId);
  }

  /** Closes the gaps that removed items leave. The caller writes the file. */
  const compactGalleryOrder = (userId: string): void => storeOrder(listGalleryItems(userId));

  return {
    listGalleryItems,
    /** Of all users. */
    listGalleryPaths: (): string[] =>
      store.rows('SELECT image_path FROM personal_gallery').map((row) => String(row.image_path)),
    getGalleryItemByPath,
    insertGalleryItem,
    deleteGalleryItem,
    compactGalleryOrder,

    async addGalleryItem(userId: string, request: GalleryItemRequest): Promise<GalleryItem> {
      const imagePath = request.imagePath.trim();
      if (!imagePath) throw new Error('图片路径不能为空。');
      // Of what a workflow has made, the canvas doesn't know the job, which knows the prompt and the size.
      const jobId = findMaker(store, imagePath, userId)?.id ?? request.jobId;
      // The trimmed path and the job found must come after the spread, or the request's own values
      // would replace them.
      const item = insertGalleryItem(userId, { ...request, imagePath, jobId });
      await store.persist();
      return item;
    },

    async removeGalleryItem(userId: string, itemId: string): Promise<void> {
      deleteGalleryItem(userId, itemId);
      await store.persist();
    },

    /** The named items first, in that order; the others follow in theirs. */
    async reorderGalleryItems(userId: string, itemIds: string[]): Promise<GalleryItem[]> {
      const items = new Map(listGalleryItems(userId).map((item) => [item.id, item]));
      // Unknown ids drop out, and the set keeps the first place of a repeated one. With a, b, c
      // stored, a request for c, x, c gives c, a, b.
      const order = new Set([...itemIds.filter((id) => items.has(id)), ...items.keys()]);
      storeOrder([...order].flatMap((id) => items.get(id) ?? []));
      await store.persist();
      // Read anew, because the items in the map still carry their old positions.
      return listGalleryItems(userId);
    },
  };
}

/**
 * The counterpart of mapGalleryRow: a field added to one has to be added to the other, or it is
 * lost between writing and reading.
 */
export function toGalleryRow(item: GalleryItem) {
  return {
    id: item.id,
    user_id: item.userId,
    image_path: item.imagePath,
    media_type: item.mediaType,
    title: item.title,
    provider_id: item.providerId,
    model_id: item.modelId,
    job_id: item.jobId,
    preset_id: item.presetId,
    sort_order: item.sortOrder,
    created_at: item.createdAt,
  };
}

export function mapGalleryRow(row: Row): GalleryItem {
  // Any media type other than video is read as an image. Empty optional columns are meant to end
  // as absent fields, as in a newly pinned item.
  return withoutAbsentFields({
    id: String(row.id),
    userId: String(row.user_id),
    imagePath: String(row.image_path),
    mediaType: row.media_type === 'video' ? 'video' : 'image',
    title: String(row.title),
    providerId: optionalText(row.provider_id),
    modelId: optionalText(row.model_id),
    jobId: optionalText(row.job_id),
    presetId: optionalText(row.preset_id),
    sortOrder: Number(row.sort_order),
    createdAt: String(row.created_at),
  });
}
