/*
 * Checks how a picture is brought to another aspect ratio, either by a free local background or by
 * a paid AI extension. A test page with a scripted bridge supplies the cloud and the disk, and the
 * tests read the outcome from the page's store and from the list of bridge calls. Many of them
 * keep answers pending and release them late or in reverse order, because a quote, a model list or
 * an order may be overtaken by what the user does meanwhile. An answer may then change the page
 * only if it still fits the present state.
 */
import { expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { PageReference, usePageState } from '../../../renderer/page/usePage.ts';
import { keepFocus } from '../../../renderer/ui/keepFocus.ts';
import { ImageWorkspaceDialogs } from '../../../renderer/workspaces/image-page/ImageWorkspaceDialogs.tsx';
import { ratioAdaptationKey } from '../../../renderer/works/workspaceValues.ts';
import { computeRatioExtensionSize } from '../../../renderer/workspaces/ratio-adaptation/ratioExtension.ts';
import type {
  AiRatioAdaptationModelOption,
  AiRatioAdaptationQuote,
  AiRatioAdaptationTask,
} from '../../../shared/records/images.ts';
import { anna, createImage, openTestPage } from '../../doubles/openTestPage.ts';

/** A square product picture that is wanted in 16:9. */
async function openPage(script: Parameters<typeof openTestPage>[0]) {
  // The picture and the ratio go in only after the catalogues have loaded, so a test begins on a
  // page that has finished that part of its start. The script decides what the bridge answers.
  const opened = openTestPage(script);
  const { store } = opened.page;
  await vi.waitUntil(() => store.get().areImageCataloguesLoaded);
  store.set({ importedImages: [createImage()], imageAspectRatio: '16:9' });
  return { ...opened, store, adaptation: opened.page.ratioAdaptation };
}

// Both sides are whole multiples of the ratio: 800 high needs 89 × 9 = 801, which gives 89 × 16 =
// 1424, and the photo keeps its size. A 9000 square comes down to 5656, so the photo shrinks
// along. For 1:4 the height ends at 8192 and the width at 2048, which scales the 8192 wide photo
// by 2048 / 8192 = 0.25.
test.for([
  [{ width: 1000, height: 800 }, '16:9', { width: 1424, height: 801, foregroundScale: 1 }],
  [{ width: 9000, height: 9000 }, '1:1', { width: 5656, height: 5656, foregroundScale: 5656 / 9000 }],
  [{ width: 8192, height: 3906 }, '1:4', { width: 2048, height: 8192, foregroundScale: 0.25 }],
] as const)('%o becomes exactly %s', ([source, ratio, size]) => {
  expect(computeRatioExtensionSize(source, ratio)).toEqual(size);
});

test('the free extension keeps the whole photo, and is made anew after a clean-up', async () => {
  const photo = new OffscreenCanvas(900, 900);
  photo.getContext('2d')!.fillRect(0, 0, 900, 900);
  const bytes = new Uint8Array(await (await photo.convertToBlob()).arrayBuffer());
  const extensions: string[] = [];
  // Plays the disk: a path in this set resolves to a picture that loads, any other path to an
  // empty data URL that no image can be made from. That is how the page can notice that a stored
  // extension is gone.
  const files = new Set<string>();
  const { adaptation } = await openPage({
    readLocalImageForCanvas: async () => ({ bytes, mimeType: 'image/png' }),
    toFileUrl: (path) => (files.has(path) ? createImage().previewDataUrl : 'data:,'),
    // Each saved extension gets a name with a running number, so a remade one can be told from the
    // first by its path.
    persistLocalRatioAdaptation: async ({ dataUrl }) => {
      extensions.push(dataUrl);
      const extension = createImage(`extension-${extensions.length}`, { width: 1600, height: 900 });
      files.add(extension.sourceImagePath);
      return extension;
    },
  });
  const prepare = () => adaptation.prepareRatioAdaptation(createImage(), '16:9', 'local-background');
  const first = await prepare();
  // With the file still there, asking again returns the stored extension instead of drawing
  // another.
  expect((await prepare()).sourceImagePath).toBe(first.sourceImagePath);
  const drawn = new Image();
  // The saved data is decoded to measure what was really drawn. A 900 × 900 photo in 16:9 keeps
  // its height and becomes 100 × 16 = 1600 wide.
  drawn.src = extensions[0]!;
  await drawn.decode();
  expect([drawn.naturalWidth, drawn.naturalHeight]).toEqual([1600, 900]);

  // Emptying the set is the clean-up: the page still remembers the extension, but its file no
  // longer loads.
  files.clear();
  expect((await prepare()).sourceImagePath).not.toBe(first.sourceImagePath);
  // Three preparations made two extensions, so the second one was indeed served from what was
  // there.
  expect(extensions).toHaveLength(2);
});

test('a price that comes too late is not offered for what is set up by then', async () => {
  const model = { providerId: 'volcano', modelId: 'm', recommended: true } as AiRatioAdaptationModelOption;
  const quote = { quoteId: 'q', estimatedPoints: 4, targetAspectRatio: '16:9', model } as AiRatioAdaptationQuote;
  // Each quote request adds a function here that settles it: called without an argument it
  // delivers the quote, with an error it fails.
  const answers: ((failure?: Error) => void)[] = [];
  const { store, adaptation } = await openPage({
    listAiRatioAdaptationModels: async () => [model],
    quoteAiRatioAdaptation: () =>
      new Promise((resolve, reject) => answers.push((failure) => (failure ? reject(failure) : resolve(quote)))),
  });
  adaptation.setRatioAdaptationMode('ai-outpaint');
  const first = adaptation.requestAiOutpaintQuote();
  // The models are asked for before the price, so the quote request does not exist at once.
  // Changing the mode earlier would test another moment than the wait for the price.
  await vi.waitUntil(() => answers.length === 1);
  adaptation.setRatioAdaptationMode('none');
  answers[0]!();
  await first;
  // The late price is dropped without opening the dialog, yet the busy state must end, or the
  // button would stay locked.
  expect(store.get()).toMatchObject({ isOutpaintConfirmOpen: false, outpaintQuote: null, isOutpaintBusy: false });
  expect(store.get().outpaintModels.isLoading).toBe(false);

  adaptation.setRatioAdaptationMode('ai-outpaint');
  const second = adaptation.requestAiOutpaintQuote();
  await vi.waitUntil(() => answers.length === 2);
  answers[1]!();
  await second;
  // The same question in a mode that stays put does open the confirmation, so the dropped answer
  // has left nothing behind that blocks a later one.
  expect(store.get()).toMatchObject({ isOutpaintConfirmOpen: true, outpaintQuote: quote });

  const third = adaptation.requestAiOutpaintQuote();
  await vi.waitUntil(() => answers.length === 3);
  adaptation.setRatioAdaptationMode('none');
  // A late failure is treated like a late price: the mode was left, so its message must not
  // appear.
  answers[2]!(new Error('报价服务繁忙'));
  await third;
  expect(store.get().outpaintModels.error).toBe('');
});

// Each row holds the end of the test's name, what is changed on the task, and the bridge call that
// has to follow. A recoverable task is retried by its id; with an open stop the page asks for the
// models for 16:9 instead.
test.for([
  ['was cut off is taken up again, not ordered anew', {}, ['retryAiRatioAdaptation', 'task']],
  [
    'was stopped while the cloud was busy is not taken up again by asking for a price',
    { isStopOpen: true },
    ['listAiRatioAdaptationModels', '16:9'],
  ],
] as const)('an extension that %s', async ([, change, call]) => {
  // User, picture and ratio match what the page is set up with, so that this task counts as the
  // one for the present extension.
  const task = {
    id: 'task',
    userId: anna.userId,
    sourceImagePath: createImage().sourceImagePath,
    targetAspectRatio: '16:9',
    status: 'failed',
    recoverable: true,
    createdAt: '2026-12-22T10:00:00Z',
    updatedAt: '2026-12-22T10:00:00Z',
    ...change,
  } as AiRatioAdaptationTask;
  const { store, adaptation, bridge } = await openPage({
    listAiRatioAdaptationTasks: async () => [task],
    listAiRatioAdaptationModels: async () => [],
    retryAiRatioAdaptation: async () => ({ ...task, status: 'running' }),
  });
  // The tasks arrive on their own after opening. Asking for a price earlier would find no task to
  // take up.
  await vi.waitUntil(() => Object.keys(store.get().outpaintTasks).length === 1);
  adaptation.setRatioAdaptationMode('ai-outpaint');
  // Emptied in place, since the bridge keeps writing to this same array. What opening the page and
  // changing the mode had called before no longer counts.
  bridge.calls.length = 0;
  await adaptation.requestAiOutpaintQuote();
  expect(bridge.calls).toContainEqual(call);
  // A paid retry must happen in the first case and must not in the second, where the task carries
  // isStopOpen.
  expect(bridge.calls.some(([name]) => name === 'retryAiRatioAdaptation')).toBe(!task.isStopOpen);
  expect(store.get()).toMatchObject({ isOutpaintBusy: false, outpaintQuote: null });
});

// The mode decides whether a question comes first, and the task decides which discard is called:
// with a task in the store it is the AI one, without it the local one, even for a paid extension.
test.for([
  ['ai-outpaint', 'ai-outpaint', 'discardAiRatioAdaptation'],
  ['ai-outpaint', 'ai-outpaint', 'discardLocalRatioAdaptation'], // it came with a work that is made again
  ['local-background', 'ratio-background-extension', 'discardLocalRatioAdaptation'],
] as const)('only a paid extension is deleted after a question: %s', async ([mode, kind, discard]) => {
  const { store, adaptation, bridge } = await openPage({ [discard]: async () => true });
  const { sourceImagePath } = createImage();
  // The adapted picture and its task are stored under the same key, made from the source path, the
  // ratio and the mode. That shared key is what links them.
  const key = ratioAdaptationKey(sourceImagePath, '16:9', mode);
  const derivative = { kind, sourceImagePath, targetAspectRatio: '16:9', createdAt: '' } as const;
  store.set({
    ratioAdaptationMode: mode,
    ratioAdaptedImages: { [key]: { ...createImage('wide', { width: 1600, height: 900 }), derivative } },
    ...(discard === 'discardAiRatioAdaptation' && {
      outpaintTasks: { [key]: { id: 'task', status: 'completed' } as AiRatioAdaptationTask },
    }),
  });
  const isDiscarded = (): boolean => bridge.calls.some(([name]) => name === discard);
  await adaptation.revertRatioAdaptation();
  // Before anything is confirmed, only the free extension may be gone, as it can be made again at
  // no cost.
  expect(isDiscarded()).toBe(mode === 'local-background');
  // Answers the question if there is one; for the free extension this does nothing. By the next
  // line both kinds have been discarded.
  await store.get().confirmation?.onConfirm();
  expect(isDiscarded()).toBe(true);
  expect(store.get().ratioAdaptedImages).toEqual({});
});

test('a failure is forgotten when the price is asked for again', async () => {
  const model = { providerId: 'volcano', modelId: 'm' } as AiRatioAdaptationModelOption;
  const ask = vi.fn<() => Promise<AiRatioAdaptationQuote>>();
  // The first question fails and later ones succeed, so the second request can show that the old
  // error is cleared.
  ask.mockRejectedValueOnce(new Error('断网')).mockResolvedValue({ quoteId: 'q', model } as AiRatioAdaptationQuote);
  const { store, adaptation } = await openPage({
    listAiRatioAdaptationModels: async () => [model],
    quoteAiRatioAdaptation: ask,
  });
  adaptation.setRatioAdaptationMode('ai-outpaint');
  // Choosing the mode loads the models by itself. Waiting for them makes the failure below come
  // from the price and not from the list.
  await vi.waitUntil(() => store.get().outpaintModels.value.length > 0);
  await adaptation.requestAiOutpaintQuote();
  expect(store.get().outpaintModels.error).toBe('断网');
  await adaptation.requestAiOutpaintQuote();
  expect(store.get()).toMatchObject({ isOutpaintConfirmOpen: true, outpaintModels: { error: '' } });
});

test('a price that was overtaken does not free the button of an order under way', async () => {
  const model = { providerId: 'volcano', modelId: 'm', recommended: true } as AiRatioAdaptationModelOption;
  const quote = { quoteId: 'q', estimatedPoints: 4, targetAspectRatio: '16:9', model } as AiRatioAdaptationQuote;
  const answers: (() => void)[] = [];
  const { store, adaptation } = await openPage({
    listAiRatioAdaptationModels: async () => [model],
    quoteAiRatioAdaptation: () => new Promise((resolve) => answers.push(() => resolve(quote))),
    // The order never finishes, so the page has to stay busy until the end of the test.
    confirmAiRatioAdaptation: () => new Promise(() => {}),
  });
  const quotes = [adaptation.requestAiOutpaintQuote()];
  await vi.waitUntil(() => answers.length === 1);
  // The second question is put while the first is still open, and it is answered first. From then
  // on the first is out of date.
  quotes.push(adaptation.requestAiOutpaintQuote());
  await vi.waitUntil(() => answers.length === 2);
  answers[1]!();
  await quotes[1];
  // Not awaited, because this promise never settles. The older price then arrives while the order
  // is running, and its own clean-up must not clear the busy flag that now belongs to the order.
  void adaptation.confirmAiOutpaint();
  answers[0]!();
  await quotes[0];
  expect(store.get().isOutpaintBusy).toBe(true);
});

test('the models for a former ratio do not take the place of those for the present one', async () => {
  const answers: (() => void)[] = [];
  const { store, adaptation } = await openPage({
    // The argument is the ratio that is asked for. Handing it back as the model's id lets the last
    // line tell which list was kept.
    listAiRatioAdaptationModels: (modelId) =>
      new Promise((resolve) => answers.push(() => resolve([{ modelId } as AiRatioAdaptationModelOption]))),
  });
  adaptation.setRatioAdaptationMode('ai-outpaint');
  const quote = adaptation.requestAiOutpaintQuote();
  // The ratio changes while the models for 16:9 are still awaited. The page asks again for 4:5,
  // and the older list then arrives last, where it could overwrite the newer one.
  store.set({ imageAspectRatio: '4:5' });
  for (const answer of answers.toReversed()) answer(); // the latest question is answered first
  await quote;
  expect(store.get().outpaintModels.value).toMatchObject([{ modelId: '4:5' }]);
});

test('the button that asked for a price has the focus again when the price is declined', async () => {
  const model = { providerId: 'volcano', modelId: 'm', recommended: true } as AiRatioAdaptationModelOption;
  const expiresAt = new Date().toISOString();
  const quote = { quoteId: 'q', estimatedPoints: 4, targetAspectRatio: '16:9', model, expiresAt };
  const { page, store, adaptation } = await openPage({
    listAiRatioAdaptationModels: async () => [model],
    quoteAiRatioAdaptation: async () => quote as AiRatioAdaptationQuote,
  });
  // Has to run before the button is pressed, so that the place of the focus is known when it is
  // lost. It returns the function that ends it.
  const endFocus = keepFocus();
  const Trigger = () => (
    <section>
      <button
        type="button"
        disabled={usePageState((state) => state.isOutpaintBusy)}
        onClick={() => void adaptation.requestAiOutpaintQuote()}
      >
        适配
      </button>
    </section>
  );
  const screen = await render(
    <PageReference value={page}>
      <Trigger />
      <ImageWorkspaceDialogs />
    </PageReference>,
  );
  store.set({ ratioAdaptationMode: 'ai-outpaint' });
  await userEvent.click(screen.getByText('适配'));
  await userEvent.click(screen.getByText('暂不扩图'));
  await expect.element(screen.getByText('适配')).toHaveFocus();
  endFocus();
});
