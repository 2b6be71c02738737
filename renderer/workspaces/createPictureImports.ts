/*
 * Imports pictures from the file dialog, a drop or a generated result, and keeps the lists of
 * product photos, video first frames and reference images. Photos and first frames share their
 * handlers, and mediaType decides which store fields are read and written. Adding pictures also
 * settles which one is active and, on the image page, whether a text mode has to give way. While a
 * queue entry is being edited, the choice is held back so that a picture doesn't slip into that
 * order unasked. Since an import takes time, the state it depends on is read again once the
 * pictures are there.
 */
import type { DragEvent } from 'react';
import { importPictures, type PartialImport } from '../../shared/importPictures.ts';
import { findProductName } from '../../shared/productOrigins.ts';
import type { ImageGenerationResult } from '../../shared/records/generation.ts';
import type { ImportedImage } from '../../shared/records/images.ts';
import { errorMessage } from '../utils/errorMessage.ts';
import type { PageCore } from '../page/createPageCore.ts';
import { forSameUser } from '../page/forSameUser.ts';
import { uiTexts } from '../ui/uiTexts.ts';
import { deriveImageWorkspace, findActiveImage, findImageResultJob } from './deriveImageWorkspace.ts';
import { capabilityAfterProductImageAdded, generationCapabilityOrder } from '../works/generationModes.ts';
import { isEdited } from '../works/generationQueue.ts';
import type { AnyQueueItem } from '../works/queueRecords.ts';

/** Under it a result tile carries its path while it is dragged. */
export const generatedImageDragType = 'application/x-tovira-generated-image';

/**
 * 104,857,600 bytes, for the product photo and all reference images together. The message in
 * addReferenceImages names the same limit and has to change with it.
 */
const maxInputBytes = 100 * 1024 * 1024;
/**
 * These words are also part of store keys: image leads to imageQueue and video to videoQueue. A
 * further medium would need a queue field named the same way.
 */
type WorkspaceMedia = 'image' | 'video';

/** Brings the user's pictures onto the pages that make something of them, and takes them off again. */
export function createPictureImports(core: PageCore) {
  const { store, bridge } = core;
  const { showToast, tellPartialImport } = core.notices;

  const findOpenOrder = (mediaType: WorkspaceMedia): AnyQueueItem | undefined =>
    store.get()[`${mediaType}Queue`].find(isEdited);

  /** What is chosen as long as the user chooses nothing: for an open order its own photo, or none. */
  function findDefaultPath(images: readonly ImportedImage[], mediaType: WorkspaceMedia): string | null {
    const order = findOpenOrder(mediaType);
    const ownPath = order?.snapshot.sourceImage?.sourceImagePath;
    // Without an open order the first picture is taken. With an order whose photo is b, the list
    // a, b gives b, while a alone gives null; an order without a photo gives null as well, since
    // no path equals undefined.
    return images.find(({ sourceImagePath }) => !order || sourceImagePath === ownPath)?.sourceImagePath ?? null;
  }

  /** Answers whether a text mode gave way to the mode that uses the pictures. */
  function addImportedImages(images: ImportedImage[], mediaType: WorkspaceMedia = 'image'): boolean {
    if (mediaType === 'video') {
      // A first frame that is already chosen stays chosen; the default counts only while there is
      // none. The job and progress shown belong to the former input and are cleared.
      store.set(({ firstFrames, activeFirstFramePath }) => {
        const frames = [...firstFrames, ...images];
        return {
          firstFrames: frames,
          activeFirstFramePath: activeFirstFramePath ?? findDefaultPath(frames, mediaType),
          activeVideoJob: null,
          videoProgress: null,
        };
      });
      return false;
    }
    const state = store.get();
    const imported = [...state.importedImages, ...images];
    const { isCapabilityDriven } = deriveImageWorkspace(state);
    // Null both when the model has no modes to choose from and when no switch is called for; then
    // mode and panel are left out of the write below.
    const capability = isCapabilityDriven
      ? capabilityAfterProductImageAdded(state.imageCapability, state.imageOutputCount, generationCapabilityOrder)
      : null;
    store.set({
      importedImages: imported,
      activeImagePath: state.activeImagePath ?? findDefaultPath(imported, mediaType),
      activeImageJob: null,
      templateProgress: {},
      ...(capability && { imageCapability: capability, configPanel: null }),
    });
    return capability !== null;
  }

  /** The open order, while it has no photo and got no others to choose from, or has only the one that was refused. */
  function findOrderWithoutPhoto(mediaType: WorkspaceMedia): string | undefined {
    const chosen = store.get()[mediaType === 'video' ? 'activeFirstFramePath' : 'activeImagePath'];
    const item = findOpenOrder(mediaType);
    if (!item) return undefined;
    const { id, snapshot, editedFrom, order, hasOtherPhotos } = item;
    // An entry that failed counts as refused while its own photo is still the chosen one, so that
    // a new picture can take its place. An order marked isUnpaid is left out of this.
    const isRefused = editedFrom === 'failed' && !order?.isUnpaid && chosen === snapshot.sourceImage?.sourceImagePath;
    // hasOtherPhotos is set by importImages: once pictures were added that weren't meant for the
    // order alone, a later single one is no longer taken for its photo.
    return (chosen === null && !hasOtherPhotos) || isRefused ? id : undefined;
  }

  // Takes a function and not a promise, so that the order is noted and the notice shown before
  // loading starts, and so that a failure of any loader ends in the one catch here.
  async function importImages(
    load: () => Promise<{ images: ImportedImage[]; partialImport?: PartialImport }>,
    mediaType: WorkspaceMedia,
  ): Promise<void> {
    const orderId = findOrderWithoutPhoto(mediaType);
    showToast(uiTexts.importing);
    try {
      const { images, partialImport } = await forSameUser(core, load());
      const isAlone = images.length === 1 && !partialImport;
      // The user may have left the order, opened another or chosen a photo during the import. The
      // picture is given to the order only if the same one still lacks a photo, and only if it
      // came alone, since with several it is open which is meant.
      const isForOrder = isAlone && orderId !== undefined && orderId === findOrderWithoutPhoto(mediaType);
      // The second condition does the adding: addImportedImages runs here and its answer picks the
      // message. Moving or dropping that branch would lose the pictures.
      if (images.length === 0) showToast(uiTexts.imageCanceled);
      else if (addImportedImages(images, mediaType)) showToast('商品主图已添加，并已切换到商品图生图。', 'success');
      else showToast(isForOrder ? '正在编辑的队列项改用刚添加的图片。' : uiTexts.imageReady);
      if (isForOrder) {
        // Needed on top of the adding, which chooses nothing for an order without a photo and
        // leaves a refused photo active.
        store.set({ [mediaType === 'video' ? 'activeFirstFramePath' : 'activeImagePath']: images[0]!.sourceImagePath });
      } else if (images.length > 0) {
        const queue = `${mediaType}Queue` as const;
        // Marks the open order alone; other entries are passed on as the same objects.
        const note = (item: AnyQueueItem) => (isEdited(item) ? { ...item, hasOtherPhotos: true } : item);
        store.set((state) => ({ [queue]: state[queue].map(note) }));
      }
      if (partialImport) tellPartialImport(partialImport);
    } catch (error) {
      showToast(errorMessage(error, uiTexts.importFailed), 'warn');
    }
  }

  const selectAndImportImages = (mediaType: WorkspaceMedia = 'image'): Promise<void> =>
    importImages(async () => ({ images: await bridge.selectImages() }), mediaType);

  async function importDroppedImages(files: readonly File[], mediaType: WorkspaceMedia = 'image'): Promise<void> {
    if (files.length === 0) return;
    // Files for which the bridge knows no path are left out, and the rest are imported. Only when
    // none remains does the user get an error.
    const paths = files.map((file) => bridge.getFilePath(file)).filter(Boolean);
    if (paths.length === 0) return showToast(uiTexts.cannotReadPath, 'warn');
    await importImages(() => importPictures(paths, bridge.importImage), mediaType);
  }

  function removeImportedImage(path: string, mediaType: WorkspaceMedia = 'image'): void {
    const without = (images: ImportedImage[]): ImportedImage[] =>
      images.filter(({ sourceImagePath }) => sourceImagePath !== path);
    // Removing a picture that isn't active leaves the choice alone. If a is active in a, b and is
    // removed, b follows when no order is open; an open order whose own photo was a gets null.
    const nextActive = (active: string | null, images: ImportedImage[]): string | null =>
      active === path ? findDefaultPath(images, mediaType) : active;
    store.set((state) => {
      if (mediaType === 'video') {
        const firstFrames = without(state.firstFrames);
        return {
          firstFrames,
          activeFirstFramePath: nextActive(state.activeFirstFramePath, firstFrames),
          activeVideoJob: null,
        };
      }
      const importedImages = without(state.importedImages);
      return {
        importedImages,
        activeImagePath: nextActive(state.activeImagePath, importedImages),
        activeImageJob: null,
      };
    });
  }

  // Empties the one medium and its selection. Reference images are a list of their own and stay.
  function clearImportedImages(mediaType: WorkspaceMedia = 'image'): void {
    if (mediaType === 'video') {
      store.set({ firstFrames: [], activeFirstFramePath: null, activeVideoJob: null, videoProgress: null });
    } else {
      store.set({ importedImages: [], activeImagePath: null, activeImageJob: null, templateProgress: {} });
    }
    showToast(uiTexts.imagesCleared);
  }

  const selectActiveImage = (path: string): void => store.set({ activeImagePath: path });

  async function reuseResultAsSource(resultPath: string): Promise<void> {
    const path = resultPath.trim();
    if (!path) return;
    showToast('正在将生成结果加入输入图片区');
    try {
      const copy = await forSameUser(core, bridge.importImage(path));
      // The job is looked up by the result's own path, not by the copy's, to name the copy after
      // the product. If no job is found, the copy keeps the name it was imported with.
      const job = findImageResultJob(store.get(), { imagePath: path });
      addImportedImages([{ ...copy, ...(job && { originalName: findProductName(job) }) }]);
      // addImportedImages keeps a photo that is already active, so the copy is chosen explicitly,
      // by its own new path.
      store.set({ activeImagePath: copy.sourceImagePath, configPanel: null });
      showToast('生成结果已作为原画质输入图加入，可以继续二次生成。', 'success');
    } catch (error) {
      showToast(errorMessage(error, '生成结果导入失败。'), 'error');
    }
  }

  function startResultDrag({ dataTransfer }: DragEvent, { imagePath }: ImageGenerationResult): void {
    dataTransfer.effectAllowed = 'copy';
    // The private type lets dropOnSourcePane tell a result from other content; the plain text
    // serves targets that don't know that type.
    dataTransfer.setData(generatedImageDragType, imagePath);
    dataTransfer.setData('text/plain', imagePath);
  }

  function dropOnSourcePane({ dataTransfer }: DragEvent): Promise<void> {
    // getData answers with an empty string when the type is absent, and the drop is then treated
    // as files. They are copied into an array right away, because a drag's data is readable only
    // while its event is handled.
    const resultPath = dataTransfer.getData(generatedImageDragType);
    return resultPath ? reuseResultAsSource(resultPath) : importDroppedImages([...dataTransfer.files]);
  }

  async function addReferenceImages(): Promise<void> {
    const { isCapabilityDriven, maxReferenceImages: limit } = deriveImageWorkspace(store.get());
    if (!isCapabilityDriven || limit < 1) return showToast('当前模型暂不支持添加参考图。', 'warn');
    showToast('正在导入参考图');
    try {
      const images = await forSameUser(core, bridge.selectImages());
      if (images.length === 0) return showToast(uiTexts.imageCanceled);
      const { referenceImages } = store.get();
      // With a limit of 4 and 3 images present, one place is left: of two picked images the first
      // is added and a notice tells of the surplus.
      const places = limit - referenceImages.length;
      if (places <= 0) return showToast(`当前模型最多允许 ${limit} 张参考图。`, 'warn');
      const added = images.slice(0, places);
      const inputs = [findActiveImage(store.get()), ...referenceImages, ...added];
      // A missing product photo or an unknown size counts as 0 bytes. Exactly the limit still
      // passes; above it none of the new images is added, rather than as many as would fit.
      if (inputs.reduce((bytes, image) => bytes + (image?.sizeBytes ?? 0), 0) > maxInputBytes) {
        return showToast('商品主图与参考图总量不能超过 100MB，请减少图片后重试。', 'warn');
      }
      store.set({ referenceImages: [...referenceImages, ...added] });
      if (added.length < images.length) {
        showToast(`已添加 ${added.length} 张参考图；超出当前模型数量上限的图片未加入。`, 'warn');
      } else {
        showToast('参考图已添加，可按需切换到多参考图模式。');
      }
    } catch (error) {
      showToast(errorMessage(error, '参考图导入失败。'), 'warn');
    }
  }

  // Takes out every entry with this path. The generation mode stays, even when the last reference
  // image goes.
  function removeReferenceImage(path: string): void {
    store.set(({ referenceImages }) => ({
      referenceImages: referenceImages.filter(({ sourceImagePath }) => sourceImagePath !== path),
    }));
  }

  return {
    addImportedImages,
    selectAndImportImages,
    importDroppedImages,
    removeImportedImage,
    clearImportedImages,
    selectActiveImage,
    reuseResultAsSource,
    startResultDrag,
    dropOnSourcePane,
    addReferenceImages,
    removeReferenceImage,
  };
}
