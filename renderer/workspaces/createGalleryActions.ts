/*
 * Keeps the gallery in the store in step with the library behind the bridge. Additions, imports
 * and removals wait for the library before the store changes, while a reordering is shown first
 * and stored afterwards. Works become requests through toImageItem or toVideoItem, and both single
 * additions and imports end in insertItems. The previews are built from the same galleryItems
 * together with the history jobs, so removing a previewed picture reads the store both before and
 * after the item goes.
 */
import { mapWithLimit, requireAll } from '../../shared/mapWithLimit.ts';
import type { GenerationJob, ImageGenerationResult, VideoGenerationResult } from '../../shared/records/generation.ts';
import type { GalleryItem, GalleryItemRequest } from '../../shared/records/library.ts';
import { errorMessage } from '../utils/errorMessage.ts';
import type { PageCore } from '../page/createPageCore.ts';
import { forSameUser } from '../page/forSameUser.ts';
import { uiTexts } from '../ui/uiTexts.ts';
import {
  addFilmFacts,
  galleryItemToPreview,
  galleryVideoToPreview,
  keepEachVideoOnce,
  listVideoPreviews,
} from './createPreviewRecords.ts';
import { listVisibleVideos } from './deriveVideoWorkspace.ts';
import { presetName, videoModelDisplayName } from '../works/displayNames.ts';
import { importedImageName } from '../works/pictureNames.ts';
import {
  galleryItemMediaType,
  imageGalleryItems,
  isVideoJob,
  nextGalleryImageAfterRemoval,
} from '../works/jobRecords.ts';
import type { ImagePreviewRecord, VideoPreviewRecord } from '../works/previewRecords.ts';

/** Each addition is a write of the library. */
const additionsAtOnce = 4;

const bySortOrder = (a: GalleryItem, b: GalleryItem): number => a.sortOrder - b.sortOrder;

function toImageItem(result: ImageGenerationResult, jobId?: string): GalleryItemRequest {
  const { imagePath, providerId, modelId, presetId } = result;
  return { imagePath, mediaType: 'image', title: presetName(presetId), providerId, modelId, jobId, presetId };
}

/**
 * The path of the film travels in imagePath, so the check for known works in addItem compares
 * films and pictures alike; mediaType tells them apart.
 */
function toVideoItem({ videoPath, providerId, modelId }: VideoGenerationResult, jobId?: string): GalleryItemRequest {
  const title = videoModelDisplayName(providerId, modelId);
  return { imagePath: videoPath, mediaType: 'video', title, providerId, modelId, jobId };
}

/** Puts works into the user's gallery and takes them out. */
export function createGalleryActions(core: PageCore) {
  const { store, bridge } = core;
  const { showToast } = core.notices;
  const { requestAppConfirmation } = core.questions;
  // Counts the reorderings begun, so that a late answer can tell whether a newer one has followed.
  let reorderings = 0;

  // An added item replaces a listed one with the same id instead of doubling it. The list is then
  // sorted into a new array; where two items share a sortOrder, the added one comes after the one
  // that was there.
  function insertItems(added: readonly GalleryItem[]): void {
    const ids = new Set(added.map(({ id }) => id));
    store.set(({ galleryItems }) => ({
      galleryItems: [...galleryItems.filter(({ id }) => !ids.has(id)), ...added].toSorted(bySortOrder),
    }));
  }

  async function addItem(request: GalleryItemRequest, texts: { known: string; added: string }): Promise<void> {
    // Compared by path, since a request has no id until the library has stored it.
    if (store.get().galleryItems.some(({ imagePath }) => imagePath === request.imagePath)) {
      showToast(texts.known);
      return;
    }
    try {
      insertItems([await bridge.addGalleryItem(request)]);
      showToast(texts.added);
    } catch (error) {
      showToast(errorMessage(error, '加入个人图库失败。'), 'warn');
    }
  }

  function addImageResultToGallery(result: ImageGenerationResult, jobId?: string): Promise<void> {
    const texts = { known: '这张图片已经在个人图库中。', added: '已加入个人图库。' };
    return addItem(toImageItem(result, jobId), texts);
  }

  function addVideoResultToGallery(video: VideoGenerationResult, jobId?: string): Promise<void> {
    const texts = { known: '这个视频已经在个人图库中。', added: '视频已加入个人图库。' };
    return addItem(toVideoItem(video, jobId), texts);
  }

  /** Everything that a job has made. What is there already stays as it is. */
  async function addJobResultsToGallery(job: GenerationJob): Promise<void> {
    const requests = isVideoJob(job)
      ? job.results.map((result) => toVideoItem(result, job.id))
      : job.results.map((result) => toImageItem(result, job.id));
    if (requests.length === 0) return showToast('该历史任务没有可加入图库的作品。', 'warn');
    try {
      const additions = await mapWithLimit(requests, additionsAtOnce, bridge.addGalleryItem);
      // The list is read again before requireAll looks at the outcomes. The other way round, a
      // throw there would skip this line, and works that did get in would stay unseen.
      store.set({ galleryItems: await bridge.listGalleryItems() });
      requireAll(additions);
      showToast(`已将 ${requests.length} ${isVideoJob(job) ? '个历史视频' : '张历史图片'}加入个人图库。`);
    } catch (error) {
      showToast(errorMessage(error, '加入个人图库失败。'), 'warn');
    }
  }

  /** Answers whether the item is gone. */
  async function removeGalleryItemById(itemId: string): Promise<boolean> {
    try {
      await bridge.removeGalleryItem(itemId);
    } catch (error) {
      showToast(errorMessage(error, '移除图片失败。'), 'warn');
      return false;
    }
    // Numbering again from 0 closes the gap: of the items 0, 1 and 2 without the middle one, the
    // last becomes 1. The id leaves the selection too, or a later action on it would name an item
    // that is gone.
    store.set(({ galleryItems, selectedGalleryIds }) => ({
      galleryItems: galleryItems.filter(({ id }) => id !== itemId).map((item, sortOrder) => ({ ...item, sortOrder })),
      selectedGalleryIds: selectedGalleryIds.filter((id) => id !== itemId),
    }));
    showToast('已从个人图库移除。');
    return true;
  }

  function confirmGalleryRemoval(itemId: string): void {
    const item = store.get().galleryItems.find(({ id }) => id === itemId);
    if (!item) return;
    requestAppConfirmation({
      title: '将该作品移出个人图库？',
      message: item.title,
      detailLines: ['只会移除图库收藏记录，不会删除历史作品或电脑中的原始文件。'],
      confirmLabel: '移出图库',
      tone: 'danger',
      onConfirm: async () => {
        // A failed removal is answered with false, not thrown. It becomes an error here, so that
        // onConfirm rejects instead of ending as if the item were gone.
        if (!(await removeGalleryItemById(itemId))) throw new Error('未能移出个人图库，请稍后重试。');
      },
    });
  }

  /** Shown at once, and taken back when it can't be kept. An answer says nothing about what was moved since. */
  async function reorderGallery(items: readonly GalleryItem[]): Promise<void> {
    // Taken before the store changes, because this is the order that is put back on failure.
    const { galleryItems: former } = store.get();
    const order = (reorderings += 1);
    store.set({ galleryItems: items.map((item, sortOrder) => ({ ...item, sortOrder })) });
    try {
      const galleryItems = await bridge.reorderGalleryItems(items.map(({ id }) => id));
      // With two quick moves, the first answer finds order 1 against reorderings 2 and is dropped
      // with its toast; its list would undo the second move on the screen.
      if (order !== reorderings) return;
      store.set({ galleryItems });
      showToast('个人图库顺序已保存。');
    } catch (error) {
      // Only the latest reordering may put the former order back. An older failure is still told,
      // but leaves the newer order standing.
      if (order === reorderings) store.set({ galleryItems: former });
      showToast(errorMessage(error, '保存图库顺序失败。'), 'warn');
    }
  }

  async function importImagesToGallery(): Promise<void> {
    showToast(uiTexts.importing);
    try {
      const images = await forSameUser(core, bridge.selectImages());
      if (images.length === 0) return showToast(uiTexts.imageCanceled);
      // Read only now, as the gallery may have changed while the images were being chosen.
      const known = new Set(store.get().galleryItems.map(({ imagePath }) => imagePath));
      const fresh = images.filter(({ sourceImagePath }) => !known.has(sourceImagePath));
      if (fresh.length === 0) return showToast('选择的图片已经在个人图库中。');
      const additions = await mapWithLimit(fresh, additionsAtOnce, (image) => {
        const title = importedImageName(image, '导入图片');
        return bridge.addGalleryItem({ imagePath: image.sourceImagePath, mediaType: 'image', title });
      });
      // What was stored is shown even if other images failed: flatMap drops the failed ones, and
      // only then does requireAll decide whether the success toast is reached.
      insertItems(additions.flatMap((addition) => (addition.status === 'fulfilled' ? [addition.value] : [])));
      requireAll(additions);
      showToast(`已导入 ${fresh.length} 张图片到个人图库。`);
    } catch (error) {
      showToast(errorMessage(error, '导入个人图库失败。'), 'warn');
    }
  }

  /** The first of the pictures, with the others beside it. */
  function compareGalleryItems(items: readonly GalleryItem[]): void {
    const { galleryItems, historyJobs, trashedJobs } = store.get();
    const toRecord = (item: GalleryItem): ImagePreviewRecord => galleryItemToPreview(item, historyJobs, trashedJobs);
    // With no picture among the items, record is undefined and the open preview stays as it is.
    const [record, ...comparison] = imageGalleryItems(items).map(toRecord);
    if (!record) return;
    // Browsing covers the whole gallery, not just the items that are compared.
    const records = imageGalleryItems(galleryItems).map(toRecord);
    // The comparison key is set only if there is a second picture: one item gives none, three
    // items give a comparison of two.
    store.set({ imagePreview: { record, records, ...(comparison.length > 0 && { comparison }) } });
  }

  function listVideos(): VideoPreviewRecord[] {
    const state = store.get();
    return listVideoPreviews(listVisibleVideos(state), state.historyJobs, state.galleryItems);
  }

  function previewGalleryItem(item: GalleryItem): void {
    if (galleryItemMediaType(item) === 'image') return compareGalleryItems([item]);
    const records = listVideos();
    store.set({ videoPreview: { record: addFilmFacts(galleryVideoToPreview(item), records), records } });
  }

  function previewCanvasVideo(record: VideoPreviewRecord, canvasVideos: readonly VideoPreviewRecord[]): void {
    const known = listVideos();
    // The record goes first, so that records[0] below is its completed form and is there even if
    // canvasVideos is empty.
    const records = [record, ...canvasVideos].map((video) => addFilmFacts(video, known));
    store.set({ videoPreview: { record: records[0]!, records: keepEachVideoOnce([...records, ...known]) } });
  }

  /** Removes the picture that the preview shows and moves on to the next one. */
  async function removePreviewedGalleryItem({ galleryItemId }: ImagePreviewRecord): Promise<boolean> {
    // A previewed picture without a gallery id has nothing to remove here.
    if (!galleryItemId) return false;
    // Worked out before the removal, since afterwards the item has no place in the list from which
    // to find its neighbour.
    const next = nextGalleryImageAfterRemoval(store.get().galleryItems, galleryItemId);
    if (!(await removeGalleryItemById(galleryItemId))) return false;
    store.set(({ imagePreview, galleryItems, historyJobs, trashedJobs }) => {
      // The preview may have been closed while the library was answering; it must not open again.
      if (!imagePreview) return {};
      const toRecord = (item: GalleryItem): ImagePreviewRecord => galleryItemToPreview(item, historyJobs, trashedJobs);
      const records = imageGalleryItems(galleryItems).map(toRecord);
      const others = (imagePreview.comparison ?? []).filter((record) => record.galleryItemId !== galleryItemId);
      // Another picture may have been opened during the wait. It stays in view, and only the lists
      // around it are renewed.
      if (imagePreview.record.galleryItemId !== galleryItemId) {
        return { imagePreview: { ...imagePreview, records, comparison: others } };
      }
      // A picture that stood beside the removed one takes its place before the next of the gallery
      // does: with B and C in the comparison, B is shown and C stays beside it. With neither at
      // hand, record is empty and the preview closes.
      const [promoted, ...comparison] = others;
      const record = promoted ?? (next && toRecord(next));
      return { imagePreview: record && { record, records, comparison } };
    });
    return true;
  }

  return {
    /** A canvas has stored the item itself. */
    showGalleryItem: (item: GalleryItem): void => insertItems([item]),
    addImageResultToGallery,
    addVideoResultToGallery,
    addJobResultsToGallery,
    removeGalleryItemById,
    confirmGalleryRemoval,
    removePreviewedGalleryItem,
    reorderGallery,
    importImagesToGallery,
    compareGalleryItems,
    previewGalleryItem,
    previewCanvasVideo,
  };
}
