/*
 * Drives the picture inputs of a page whose file dialogs and imports are scripted, and reads the
 * outcome from the page's store. Most tests start from `openInputs`, which waits for the
 * catalogues and then selects a model; those about an open queue entry often use `openOrder`,
 * which first saves a draft and gives handles to reopen, change and save it. Pictures travel from
 * the scripted chooser through an import into the store, and from there into requests and queue
 * snapshots. The handlers share that one store, so the order of opening, adding, removing and
 * saving decides which photo an order ends up with.
 */
import { expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import type { AppState } from '../../../renderer/page/AppState.ts';
import {
  applyGenerationWorkspaceSnapshot,
  buildGenerationWorkspaceSnapshot,
} from '../../../renderer/page/generationWorkspaceSnapshot.ts';
import { PageReference, usePageState } from '../../../renderer/page/usePage.ts';
import {
  buildImageGenerationRequest,
  deriveImageWorkspace,
} from '../../../renderer/workspaces/deriveImageWorkspace.ts';
import { ImageConfigPane } from '../../../renderer/workspaces/image-page/ImageConfigPane.tsx';
import type { ImageQueueItem } from '../../../renderer/works/queueRecords.ts';
import { ratioAdaptationKey } from '../../../renderer/works/workspaceValues.ts';
import type { AiRatioAdaptationTask, ImportedImage } from '../../../shared/records/images.ts';
import { createGate } from '../../doubles/createGate.ts';
import { ben, createImage, createJob, openTestPage } from '../../doubles/openTestPage.ts';

/**
 * 1600 by 900 is exactly 16:9, the ratio that the extension test asks for.
 */
const wide = { width: 1600, height: 900 };

/** A page with a model that knows every mode. The next pictures to be chosen are in `picked`. */
async function openInputs(change: Partial<AppState> = {}) {
  // The scripted dialog returns this very array, and the caller gets it too. A test must therefore
  // change it in place with `splice`; another array would never reach the dialog.
  const picked = [createImage()];
  const opened = openTestPage({
    selectImages: async () => picked,
    // The path alone decides the result. `/data/source-images/cup.png` becomes
    // `createImage('copy-of-cup.png')`, whose own path ends in `copy-of-cup.png.png`, so a doubled
    // ending in an expectation marks a picture that went through an import. A path ending in
    // `gone.png` fails, and one containing `extension` yields a wide picture.
    importImage: async (path) => {
      if (path.endsWith('gone.png')) throw new Error('文件不存在。');
      return createImage(`copy-of-${path.split('/').at(-1)}`, path.includes('extension') ? wide : undefined);
    },
  });
  const { store } = opened.page;
  // The model is chosen only after the catalogues are there, so that what follows works with a
  // model the page knows.
  await vi.waitUntil(() => store.get().areImageCataloguesLoaded);
  // `change` is spread last, so a test can also replace the provider or the model.
  store.set({ imageProviderId: 'tovira-cloud', imageModelId: 'gpt-image-2', ...change });
  return { ...opened.page, picked };
}

test('a product picture ends the mode that sends only text', async () => {
  // The mode starts as a batch of three, because the switch must keep the batch:
  // `text_to_image_batch` turns into `image_to_image_batch`, not into the single mode.
  const { store, imageInputs } = await openInputs({ imageCapability: 'text_to_image_batch', imageOutputCount: 3 });
  await imageInputs.selectAndImportImages();
  expect(store.get()).toMatchObject({
    imageCapability: 'image_to_image_batch',
    toast: { text: '商品主图已添加，并已切换到商品图生图。' },
  });
});

test('a dropped file that cannot be read is named, and keeps no other out', async () => {
  const { store, imageInputs } = await openInputs();
  // The files are empty, since only their names matter here: the import sees a path such as
  // `/picked/gone.png`.
  const drop = (...names: string[]) => imageInputs.importDroppedImages(names.map((name) => new File([], name)));
  // The unreadable file stands in the middle, which shows that a failure neither stops the files
  // after it nor undoes the one before it. Two of three arrive, in the order of the drop.
  await drop('cup.png', 'gone.png', 'bag.png');
  expect(store.get()).toMatchObject({
    importedImages: [createImage('copy-of-cup.png'), createImage('copy-of-bag.png')],
    toast: { text: '图片已就绪' },
    exportNotice: {
      title: '1 个文件未能导入',
      message: '其余 2 张图片已导入。文件不存在。',
      detail: '/picked/gone.png',
    },
  });
  // With nothing imported there is no remainder to report, so the reason itself becomes a warning
  // toast. The two pictures of the first drop stay.
  await drop('gone.png');
  expect(store.get()).toMatchObject({ importedImages: { length: 2 }, toast: { text: '文件不存在。', tone: 'warn' } });
});

test('making a work again sends what it was made from', async () => {
  const { store, imageInputs } = await openInputs();
  const request = buildImageGenerationRequest(store.get(), createImage());
  // Without a recorded capability the mode has to be worked out from the rest of the request. This
  // one has a source picture, so `image_to_image_single` is expected, although the step before
  // left the page in a text mode.
  const { generationCapability: _none, ...pictureRequest } = request;
  const textRequest = { ...request, sourceImagePath: '', generationCapability: 'text_to_image_single' as const };

  store.set({ page: 'personal' });
  await imageInputs.regenerateFromHistory(createJob(textRequest));
  expect(store.get()).toMatchObject({ page: 'image', imageCapability: 'text_to_image_single' });

  // A picture that is already there must give way: the list afterwards holds just the one of the
  // work.
  store.set({ importedImages: [createImage('other')] });
  await imageInputs.regenerateFromHistory(createJob(pictureRequest));
  expect(store.get().imageCapability).toBe('image_to_image_single');
  // The imported copy has a file name of its own, but it must carry the name the product had
  // before, `cup.png`, and not that of the copy.
  expect(store.get().importedImages).toEqual([{ ...createImage('copy-of-cup.png'), originalName: 'cup.png' }]);
});

test('undo brings the own words back after a work has been opened to be made again', async () => {
  const page = await openInputs();
  const { store, imageInputs } = page;
  // The work is built before the own words are put into the store, and its brief differs from
  // them, so the field shows clearly which of the two texts it holds.
  const work = createJob({ ...buildImageGenerationRequest(store.get(), createImage()), productBrief: '杯子' });
  store.set({ page: 'personal', imagePrompt: '自己写的描述' });
  // The pane is mounted only once the page turns to `image`, which happens after the words were
  // replaced. The browser's own undo history of the field knows nothing of the earlier text, so it
  // has to come from the page's state.
  const Screen = () => usePageState((state) => state.page === 'image') && <ImageConfigPane />;
  const screen = await render(
    <PageReference value={page}>
      <Screen />
    </PageReference>,
  );
  await imageInputs.regenerateFromHistory(work);
  const field = screen.getByRole('textbox', { name: '输入描述（提示词）' });
  await expect.element(field).toHaveValue('杯子');
  await field.click();
  await userEvent.keyboard('{Control>}z{/Control}');
  await expect.element(field).toHaveValue('自己写的描述');
});

test('a work that becomes the source of another keeps the name of its product', async () => {
  const { store, imageInputs } = await openInputs();
  const job = createJob(buildImageGenerationRequest(store.get(), createImage()));
  // `reuseResultAsSource` is given nothing but a path. The job has to be in the history for the
  // product's name to be found through its result; the copied file is called after `image.png` and
  // could not supply `cup.png`.
  store.set({ historyJobs: [job] });
  await imageInputs.reuseResultAsSource(job.results[0]!.imagePath);
  expect(buildImageGenerationRequest(store.get())).toMatchObject({
    sourceImagePath: '/data/source-images/copy-of-image.png.png',
    productName: 'cup.png',
  });
});

test('a work made from an extension is made again from its photo, and the extension is not paid for again', async () => {
  const { store, imageInputs, ratioAdaptation } = await openInputs();
  // The ratio is set before the request is built, so that the request and the extension's target
  // ratio agree.
  store.set({ imageAspectRatio: '16:9' });
  const extension = {
    ...createImage('extension', wide),
    derivative: {
      kind: 'ai-outpaint' as const,
      sourceImagePath: '/data/source-images/cup.png',
      targetAspectRatio: '16:9',
      createdAt: '',
    },
  };
  const { sourceImagePath, derivative } = extension;
  // The order as it was sent: its source is the extended picture, while the derivative still names
  // the photo the extension was made from.
  const request = { ...buildImageGenerationRequest(store.get(), createImage()), sourceImagePath };
  await imageInputs.regenerateFromHistory(createJob({ ...request, sourceDerivative: derivative }));
  // The photo is brought back as the product picture, not the extension that was sent.
  const [photo] = store.get().importedImages;
  expect(photo?.sourceImagePath).toBe('/data/source-images/copy-of-cup.png.png');
  // Both pictures were imported anew, so their paths changed. The extension must be tied to the
  // photo's new path, or it would not be found and would have to be ordered a second time. No
  // confirmation is asked for, and the prepared picture is the copy of the old extension.
  expect(ratioAdaptation.needsAiOutpaintConfirmation(photo)).toBe(false);
  expect(await ratioAdaptation.prepareRatioAdaptation(photo)).toMatchObject({
    sourceImagePath: '/data/source-images/copy-of-extension.png.png',
    derivative: { sourceImagePath: photo!.sourceImagePath },
  });
});

test('another work ends the edit of a queue entry, and one whose picture is gone changes nothing', async () => {
  const { store, imageInputs, imageGeneration } = await openInputs({ importedImages: [createImage('bag')] });
  imageInputs.setImagePrompt('皮包');
  // Saves the own words as a draft and opens it again, so an edit is in progress when the other
  // work arrives.
  imageGeneration.enqueueImageConfiguration('draft');
  const entry = store.get().imageQueue[0]!;
  imageGeneration.editImageQueueItem(entry.id);
  const work = createJob({ ...buildImageGenerationRequest(store.get(), createImage()), productBrief: '杯子' });

  // The import of this path fails. Neither the words nor the state of the edit may have been
  // touched by then, so the entry still carries `editedFrom`.
  await imageInputs.regenerateFromHistory({ ...work, sourceImagePath: '/gone.png' });
  expect(store.get()).toMatchObject({ imagePrompt: '皮包', imageQueue: [{ id: entry.id, editedFrom: 'draft' }] });

  await imageInputs.regenerateFromHistory(work);
  // Saving during an edit writes to the opened entry. That the queue now has two entries, the old
  // one with its own words, proves that the work ended the edit.
  imageGeneration.enqueueImageConfiguration('draft');
  const prompts = store.get().imageQueue.map(({ snapshot }) => snapshot.request.productBrief);
  expect(prompts).toEqual(['皮包', '杯子']);
});

test('takes as many reference pictures as the model and the upload can hold', async () => {
  const { store, imageInputs, picked } = await openInputs({ importedImages: [createImage('main')] });
  const megabytes = (name: string, size: number) => ({ ...createImage(name), sizeBytes: size * 1024 * 1024 });
  // 60 and 41 together make 101 MB, over the limit of 100 even before the main picture is counted.
  // The choice is refused as a whole: the first one, which would fit alone, is not added either.
  picked.splice(0, 1, megabytes('big', 60), megabytes('bigger', 41));
  await imageInputs.addReferenceImages();
  expect(store.get().referenceImages).toEqual([]);
  expect(store.get().toast.text).toBe('商品主图与参考图总量不能超过 100MB，请减少图片后重试。');

  // These are small, so now the number decides. Here the choice is cut instead of refused: two of
  // three go in and the toast tells that the rest was left out.
  picked.splice(0, 2, ...['a', 'b', 'c'].map((name) => createImage(name)));
  await imageInputs.addReferenceImages();
  expect(store.get().referenceImages).toHaveLength(2);
  expect(store.get().toast.text).toBe('已添加 2 张参考图；超出当前模型数量上限的图片未加入。');
});

test('what the next model does not take is told, and neither sent nor promised', async () => {
  const referenceImages = ['a', 'b'].map((name) => createImage(name));
  const { store } = await openInputs({
    importedImages: [createImage('main')],
    referenceImages,
    imageCapability: 'multi_ref_to_image_single',
  });
  const [model] = store.get().managedImageModels;
  // The second model is a copy of the first that takes only one reference picture. It is put into
  // the list before it is selected, so that its limit is known at the switch.
  store.set({ managedImageModels: [model!, { ...model!, modelId: 'nano-banana', maxReferenceImages: 1 }] });
  store.set({ imageModelId: 'nano-banana' });
  expect(store.get().toast.text).toBe('1 张参考图超出当前模型的数量上限，不会发送。');
  // The first reference is the one that is kept, and the count of inputs is that one plus the main
  // picture, hence 2.
  expect(buildImageGenerationRequest(store.get()).referenceImagePaths).toEqual([referenceImages[0]!.sourceImagePath]);
  expect(deriveImageWorkspace(store.get())).toMatchObject({ sentReferenceCount: 1, inputImageCount: 2 });
  // The surplus picture was only held back, not removed from the store: going back to the larger
  // model sends both again.
  store.set({ imageModelId: model!.modelId });
  expect(buildImageGenerationRequest(store.get()).referenceImagePaths).toHaveLength(2);
});

test('the first picture left takes the place of the removed one', async () => {
  const images = ['a', 'b', 'c'].map((name) => createImage(name));
  const { store, imageInputs } = await openInputs({
    importedImages: images,
    activeImagePath: images[1]!.sourceImagePath,
  });
  // The middle one of three is active and is removed. The choice moves to `a`, the first of those
  // left, and not to its neighbour `c`.
  imageInputs.removeImportedImage(images[1]!.sourceImagePath);
  expect(store.get().activeImagePath).toBe(images[0]!.sourceImagePath);
});

/** The photos of one of the two pages, one of them in an order that waits. */
async function openOrder(media: 'image' | 'video', photos: ImportedImage[], ordered: ImportedImage) {
  // Fills the inputs of both pages with the same photos, saves the chosen one as a draft on the
  // page named by `media`, and returns handles that hide which page is meant. The returned `save`
  // later also stores the opened order.
  const page = await openInputs({
    importedImages: photos,
    activeImagePath: ordered.sourceImagePath,
    firstFrames: photos,
    activeFirstFramePath: ordered.sourceImagePath,
  });
  const { store, imageInputs, imageGeneration, videoGeneration, picked } = page;
  const isImage = media === 'image';
  const readQueue = () => store.get()[`${media}Queue`];
  const save = (): boolean =>
    isImage ? imageGeneration.enqueueImageConfiguration('draft') : videoGeneration.enqueueVideoConfiguration('draft');
  save();
  // The id is read once, so `open` finds the same entry again after it has been saved with another
  // photo.
  const { id } = readQueue()[0]!;
  return {
    ...page,
    save,
    open: () => (isImage ? imageGeneration.editImageQueueItem(id) : videoGeneration.editVideoQueueItem(id)),
    add: (...added: ImportedImage[]): Promise<void> => {
      // Removes whatever the dialog would have returned before and puts in the new photos, keeping
      // the array that the dialog reads.
      picked.splice(0, Infinity, ...added);
      return imageInputs.selectAndImportImages(media);
    },
    choose: ({ sourceImagePath: path }: ImportedImage) =>
      isImage ? imageInputs.selectActiveImage(path) : store.set({ activeFirstFramePath: path }),
    remove: ({ sourceImagePath: path }: ImportedImage) => imageInputs.removeImportedImage(path, media),
    listOrdered: () => readQueue().map(({ snapshot }) => snapshot.request.sourceImagePath),
  };
}

test.each(['image', 'video'] as const)(
  'one photo that is added while an order is open belongs to that order, and several are new products (%s)',
  async (media) => {
    const [other, refused, better] = ['other', 'refused', 'better'].map((name) => createImage(name));
    const { open, remove, add, save, listOrdered } = await openOrder(media, [other!, refused!], refused!);
    open();
    // The order loses its photo while it is open, so the single photo that comes next fills the
    // gap. `other` is still in the list but must not be taken.
    remove(refused!);
    await add(better!);
    save();
    expect(listOrdered()).toEqual([better!.sourceImagePath]);

    open();
    // Two at once cannot both be the photo of one order, so they join the list and the order keeps
    // `better`.
    await add(createImage('bag'), createImage('hat'));
    save();
    expect(listOrdered()).toEqual([better!.sourceImagePath]);
  },
);

// The last column names the photo that is chosen at the end. Only an order that was refused, or
// one whose photo has been taken off, takes a new one; a failed order marked as unpaid keeps its
// own, like a draft.
test.each<[order: string, entry: Partial<ImageQueueItem>, isTakenOff: boolean, chosen: string]>([
  ['a draft', { status: 'draft' }, false, 'own'],
  ['an order that lacked credits', { status: 'failed', order: { key: '1', price: 6, isUnpaid: true } }, false, 'own'],
  ['an order that was refused', { status: 'failed', order: { key: '1', price: 6 } }, false, 'next'],
  ['a draft without its photo', { status: 'draft' }, true, 'next'],
])(
  'while %s is open, other photos are added for later, but for one that it needs',
  async (_, entry, isTakenOff, chosen) => {
    const [other, own, next, third] = ['other', 'own', 'next', 'third'].map((name) => createImage(name));
    const { store, imageInputs, imageGeneration, picked } = await openInputs({
      importedImages: [other!, own!],
      activeImagePath: own!.sourceImagePath,
    });
    imageGeneration.enqueueImageConfiguration('draft');
    const [item] = store.get().imageQueue;
    // Status and order are written straight into the entry, so that the failed cases need no real
    // generation.
    store.set({ imageQueue: [{ ...item!, ...entry }] });
    imageGeneration.editImageQueueItem(item!.id);
    if (isTakenOff) imageInputs.removeImportedImage(own!.sourceImagePath);
    // The photos come one at a time, since several at once would not be taken by the order. Where
    // one is needed, `next` fills the place and `third` must not push it out again.
    for (const photo of [next!, third!]) {
      picked.splice(0, 1, photo);
      await imageInputs.selectAndImportImages();
    }
    expect(store.get().activeImagePath).toBe(createImage(chosen).sourceImagePath);
  },
);

test.each(['image', 'video'] as const)(
  'an open order has its own photo or the one that is chosen, and where neither is there the user is asked (%s)',
  async (media) => {
    const [first, own, better, next] = ['first', 'own', 'better', 'next'].map((name) => createImage(name));
    const { store, open, add, choose, remove, save, listOrdered } = await openOrder(media, [first!, own!], own!);
    open();
    await add(better!);
    // `first` is chosen for the open order and then removed. The order's own photo is still in the
    // list, so saving succeeds with that one and not with `better`.
    choose(first!);
    remove(first!);
    expect(save()).toBe(true);
    expect(listOrdered()).toEqual([own!.sourceImagePath]);

    open();
    await add(next!);
    // Now the own photo goes while others remain. The page must not quietly use one of them:
    // saving returns false and the user is asked to pick.
    remove(own!);
    expect(save()).toBe(false);
    expect(store.get().toast.text).toBe('请先点选一张缩略图，作为这个队列项要用的图片。');
    store.set(applyGenerationWorkspaceSnapshot(buildGenerationWorkspaceSnapshot(store.get()))); // the next start
    // The question outlives the round trip through the snapshot, and a further photo does not
    // answer it. Only an explicit choice makes the order ready to save.
    await add(first!);
    expect(save()).toBe(false);
    choose(better!);
    expect(save()).toBe(true);
    expect(listOrdered()).toEqual([better!.sourceImagePath]);
  },
);

test('no extension is ordered for a photo that nobody has chosen, and a text needs none', async () => {
  const [first, own] = ['first', 'own'].map((name) => createImage(name));
  const { store, open, remove, save, ratioAdaptation } = await openOrder('image', [first!, own!], own!);
  open();
  remove(own!);
  // The key belongs to the photo that is left after the removal. With a failed task under it, the
  // retry below would have something to start again if it used that photo unasked.
  const key = ratioAdaptationKey(first!.sourceImagePath, store.get().imageAspectRatio, 'ai-outpaint');
  store.set({ outpaintTasks: { [key]: { id: 'task', status: 'failed' } as AiRatioAdaptationTask } });
  ratioAdaptation.setRatioAdaptationMode('ai-outpaint');
  await ratioAdaptation.applyRatioAdaptation();
  await ratioAdaptation.retryAiOutpaintTask();
  expect(store.get().toast.text).toBe('请先点选一张缩略图，作为这个队列项要用的图片。');
  // A text order sends no product picture, so the missing choice no longer blocks saving.
  store.set({ imageCapability: 'text_to_image_single' });
  expect(save()).toBe(true);
});

test('an open order keeps its photo while the others are extended for a batch', async () => {
  const [first, own] = ['first', 'own'].map((name) => createImage(name));
  const { store, open, save, listOrdered, imageGeneration } = await openOrder('image', [first!, own!], own!);
  open();
  // The wide ratio together with `ai-outpaint` makes the batch prepare its photos one after
  // another, beginning before any picture is generated.
  store.set({ imagePrompt: '杯子', imageAspectRatio: '16:9', ratioAdaptationMode: 'ai-outpaint' });
  imageGeneration.requestMultiProductBatch();
  imageGeneration.confirmImageGeneration();
  expect(store.get().toast.text).toMatch('正在准备下一张');
  // Saved while the batch is still preparing: its progress through the photos must not change the
  // one that the open order uses.
  save();
  expect(listOrdered()).toEqual([own!.sourceImagePath]);
});

test('a photo that is still on its way when an order is opened does not become its photo', async () => {
  const gate = createGate();
  // The page is opened directly here, because the dialog must stay pending until the gate opens.
  const { page } = openTestPage({ selectImages: () => gate.opened.then(() => [createImage('next')]) });
  const { store, imageInputs, imageGeneration } = page;
  await vi.waitUntil(() => store.get().areImageCataloguesLoaded);
  const ordered = createImage('ordered');
  store.set({ importedImages: [ordered], activeImagePath: ordered.sourceImagePath });
  imageGeneration.enqueueImageConfiguration('draft');
  // The choice starts before the order is opened and ends after it. The late photo joins the list,
  // giving two, but the ordered one stays active.
  const adding = imageInputs.selectAndImportImages();
  imageGeneration.editImageQueueItem(store.get().imageQueue[0]!.id);
  gate.open();
  await adding;
  expect(store.get()).toMatchObject({ importedImages: { length: 2 }, activeImagePath: ordered.sourceImagePath });
});

test('pictures that one user has chosen do not come to the next', async () => {
  const gate = createGate();
  const { page } = openTestPage({ selectImages: () => gate.opened.then(() => [createImage()]) });
  const { store, session, imageInputs, imageGeneration, videoGeneration, gallery } = page;
  await vi.waitUntil(() => store.get().areImageCataloguesLoaded);
  // Five different ways to choose pictures are left waiting on the same gate. They are not
  // awaited, as none can finish before the user has changed.
  void imageInputs.selectAndImportImages();
  void imageInputs.addReferenceImages();
  void imageGeneration.addImageQueueDrafts();
  void videoGeneration.addVideoQueueDrafts();
  void gallery.importImagesToGallery();
  await session.logoutSession();
  await session.adoptSession(ben);
  gate.open();
  // Lets the released choices run to their end first. Without this turn of the event loop the
  // lists would be empty simply because nothing had arrived yet.
  await new Promise((resolve) => setTimeout(resolve));
  const nothing = { importedImages: [], referenceImages: [], imageQueue: [], videoQueue: [], galleryItems: [] };
  expect(store.get()).toMatchObject(nothing);
});
