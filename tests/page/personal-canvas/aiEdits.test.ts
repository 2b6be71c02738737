/*
 * Takes AI edits of the canvas editor through their whole course: asking the price, placing the
 * order, encoding the pictures, marking regions and putting results on the canvas. Most tests open
 * an editor with scripted callbacks through open(). prepareAiEditQuote leaves a pendingAiQuote in
 * the store, holding the encoded pictures, and runConfirmedAiEdit needs it, so the two must run in
 * that order. Tests about results skip both and hand a ready-made task to placeAiResultOnCanvas.
 * The editor starts with three layers, which the counts and positions below rely on.
 */
import { afterEach, describe, expect, test, vi } from 'vitest';
import { encodeAiEditPictures } from '../../../renderer/personal-canvas/editor/ai-edit/encodeAiEditPictures.ts';
import type { PersonalCanvasEditorProps } from '../../../renderer/personal-canvas/editor/editorProps.ts';
import { findAdjustmentTarget } from '../../../renderer/personal-canvas/editor/layers/createAdjustments.ts';
import { createImageLayer } from '../../../renderer/personal-canvas/engine/document/personalCanvasLayers.ts';
import { createRaster } from '../../../renderer/personal-canvas/engine/pixels/RasterImage.ts';
import type { CanvasAiEditQuoteRequest, CanvasAiEditResult, CanvasAiEditTask } from '../../../shared/records/canvas.ts';
import { createGate } from '../../doubles/createGate.ts';
import { openTestEditor } from '../../doubles/openTestEditor.ts';
import { createPicture, createRandom } from '../../unit/renderer/personal-canvas/createPicture.ts';

/**
 * Starts as a function that does nothing, for tests that open no editor. It is not reset
 * afterwards, so the close of the last editor may be called again after such a test and must bear
 * that.
 */
let close = (): void => undefined;
afterEach(() => close());

/**
 * Twice as wide and high as the usual 400 × 300 canvas, so a placed result has to be scaled down.
 * Its requestId equals the quoteId of answerQuote, which ties it to that price.
 */
const result: CanvasAiEditResult = {
  requestId: 'quote-1',
  localJobId: 'job-1',
  projectId: 'project-1',
  operation: 'retouch',
  imagePath: '/data/result.png',
  mimeType: 'image/png',
  dimensions: { width: 800, height: 600 },
  estimatedPoints: 12,
  chargedPoints: 12,
  pricingVersion: 'v1',
};

/**
 * Echoes the request, so a test can read from the pending quote what was asked, such as the
 * operation and the mask mode.
 */
const answerQuote = (request: CanvasAiEditQuoteRequest) => ({
  ...request,
  quoteId: 'quote-1',
  confirmationToken: 'token',
  expiresAt: '',
  estimatedPoints: 12,
  unitPoints: 12,
  pricingVersion: 'v1',
});

async function open(change: Partial<PersonalCanvasEditorProps> = {}, size = { width: 400, height: 300 }) {
  const onQuoteAiEdit = vi.fn<PersonalCanvasEditorProps['onQuoteAiEdit']>(async (request) => answerQuote(request));
  const onRunAiEdit = vi.fn<PersonalCanvasEditorProps['onRunAiEdit']>(async () => result);
  // The change comes last and wins over the two mocks. The returned onRunAiEdit is still the
  // default mock, so a test that passes its own has to watch that one.
  const opened = await openTestEditor({ onQuoteAiEdit, onRunAiEdit, ...change }, size);
  close = opened.close;
  const { store } = opened.editor;
  store.set({ overallPrompt: '更明亮' });
  return { ...opened, store, onQuoteAiEdit, onRunAiEdit, readToast: () => store.get().editorToast?.text };
}

describe('an order', () => {
  test('is priced once and placed once, however often the buttons are pressed', async () => {
    const { editor, store, onQuoteAiEdit, onRunAiEdit, readToast } = await open();
    const { prepareAiEditQuote, runConfirmedAiEdit } = editor.aiEdits;
    // The second call starts before the first has its answer, as with a double click. The 4:3
    // expected below follows from the 400 × 300 canvas.
    await Promise.all([prepareAiEditQuote(), prepareAiEditQuote()]);
    expect(onQuoteAiEdit.mock.calls).toEqual([
      [
        {
          projectId: 'project-1',
          operation: 'retouch',
          quality: 'high',
          aspectRatio: '4:3',
          maskMode: 'none',
          referenceImageCount: 0,
        },
      ],
    ]);
    // Two presses at once test the guard while an order runs. The third, after it has finished,
    // tests that the quote is used up and cannot be confirmed again.
    await Promise.all([runConfirmedAiEdit(), runConfirmedAiEdit()]);
    await runConfirmedAiEdit();
    expect(onRunAiEdit).toHaveBeenCalledOnce();
    expect(readToast()).toBe('生成完成，已加入右侧结果列表；实际扣除 12 积分。');
    expect(store.get().aiTasks).toMatchObject([{ requestId: 'quote-1', status: 'completed', result }]);
    expect(store.get().runningAiEdit).toBeNull();
  });

  test('is not placed for a picture that has changed since its price', async () => {
    const { editor, store, onRunAiEdit, readToast } = await open();
    await editor.aiEdits.prepareAiEditQuote();
    editor.textLayers.addTextLayer();
    // The undo brings the layers back to what was priced, and still the order is refused. So it
    // counts that something was changed since, not whether the picture looks different.
    editor.history.undoEditor();
    await editor.aiEdits.runConfirmedAiEdit();
    expect(onRunAiEdit).not.toHaveBeenCalled();
    expect([readToast(), store.get().pendingAiQuote]).toEqual(['报价后画布内容已变化，请重新获取报价。', null]);
  });

  test('that fails is not placed again by itself', async () => {
    // Kept in a constant of its own, because open() would return the default mock, which is not
    // called here.
    const onRunAiEdit = vi.fn<PersonalCanvasEditorProps['onRunAiEdit']>(async () => {
      throw new Error('画布 AI 价格已更新，请重新获取报价后确认。');
    });
    const { editor, readToast } = await open({ onRunAiEdit });
    await editor.aiEdits.prepareAiEditQuote();
    await editor.aiEdits.runConfirmedAiEdit();
    // A second press after the failure must not reach the callback: a new order needs a new price.
    await editor.aiEdits.runConfirmedAiEdit();
    expect(onRunAiEdit).toHaveBeenCalledOnce();
    expect(readToast()).toBe('画布 AI 价格已更新，请重新获取报价后确认。');
  });

  test('that was paid counts as done although the list of edits does not come', async () => {
    const onListAiEditTasks = () => Promise.reject(new Error('offline'));
    const { editor, store, readToast } = await open({ onListAiEditTasks });
    await editor.aiEdits.prepareAiEditQuote();
    await editor.aiEdits.runConfirmedAiEdit();
    // The first four characters of the message are enough to tell success. The single task must
    // come from the result of the order itself, since the list is rejected.
    expect([readToast()?.slice(0, 4), store.get().aiTasks.length]).toEqual(['生成完成', 1]);
  });

  test('leaves a picture alone that was opened meanwhile', async () => {
    // The gate keeps the order unanswered until finish() is called, so the picture can be
    // exchanged while the order is under way.
    const { opened: isMade, open: finish } = createGate();
    const { editor, store, props, readToast } = await open({ onRunAiEdit: () => isMade.then(() => result) });
    await editor.aiEdits.prepareAiEditQuote();
    const run = editor.aiEdits.runConfirmedAiEdit();
    store.set({ props: { ...props, source: { ...props.source, imagePath: '/data/other.png' } } });
    finish();
    await run;
    expect(readToast()).toMatch(/^AI 完成前画布源图已切换/);
    // Still the three layers of the start: the paid result is announced but not put on a picture
    // it was not made from.
    expect(store.get().document.layers).toHaveLength(3);
  });
});

// The columns are the title, the room in bytes, the expected format and the least width. As the
// room shrinks, the format changes first and the size only after that: the last row accepts 2500
// of 3072 pixels.
test.each([
  ['whole as PNG while that has room', 900_000, 'image/png', 3072],
  ['whole in a smaller format', 300_000, 'image/webp', 3072],
  ['with as many pixels as have room', 40_000, 'image/webp', 2500],
])('a photo is sent %s, with its mask', async (_, maxBytes, type, leastWidth) => {
  // The fixed seed gives the same picture on each run, so the encoded sizes stay on the same side
  // of the limits.
  const raster = createPicture(3072, 64, createRandom(1));
  const input = { raster, mask: createRaster(3072, 64), annotations: [] };
  const { sourceBlob, maskBlob, sentSize } = await encodeAiEditPictures(input, maxBytes);
  expect(sourceBlob.type).toBe(type);
  expect(sourceBlob.size).toBeLessThanOrEqual(maxBytes);
  expect(sentSize.width).toBeGreaterThanOrEqual(leastWidth);
  // Decodes both pictures, since the mask must shrink along with the photo. With different sizes
  // its clear areas would no longer lie over the same spots.
  for (const picture of await Promise.all([sourceBlob, maskBlob!].map((blob) => createImageBitmap(blob)))) {
    expect(picture).toMatchObject(sentSize);
  }
  // In 1000 bytes not even a reduced photo has room, so the promise is rejected instead of giving
  // back something over the limit.
  await expect(encodeAiEditPictures(input, 1000)).rejects.toThrow('超过 20MB');
});

test('the whole canvas is sent as large as it is exported', async () => {
  const { editor, store } = await open({}, { width: 2000, height: 1500 });
  editor.dispatch({ type: 'crop/set', cropRect: { x: 0, y: 0, width: 1800, height: 1200 } });
  store.set({ aiInputScope: 'canvas' });
  await editor.aiEdits.prepareAiEditQuote();
  // The pictures are encoded when the price is asked and wait in the quote, so they can be
  // examined without placing an order. The crop of 1800 × 1200 has to arrive pixel for pixel.
  const { sourceBlob, sentSize } = store.get().pendingAiQuote!;
  expect(sentSize).toEqual({ width: 1800, height: 1200 });
  expect(await createImageBitmap(sourceBlob)).toMatchObject(sentSize);
});

test('the price comes with the names of the layers that the sent picture lacks', async () => {
  const { editor, store, onRunAiEdit } = await open();
  editor.dispatch({ type: 'layer/add', layer: createImageLayer('/logo.png', 20, 20, { name: '标志' }) });
  // Neither of the two layers was given an image source, so neither can be drawn. The hidden one
  // would not be seen anyway and is therefore not named.
  editor.dispatch({ type: 'layer/add', layer: createImageLayer('/hidden.png', 20, 20, { visible: false }) });
  store.set({ aiInputScope: 'canvas' });
  await editor.aiEdits.prepareAiEditQuote();
  expect(store.get().pendingAiQuote?.missingLayers).toBe('“标志”');
  // The missing names are a notice, not an obstacle: the order can still be placed.
  await editor.aiEdits.runConfirmedAiEdit();
  expect(onRunAiEdit).toHaveBeenCalledOnce();
});

test('a picture is sent with what was painted over it', async () => {
  const { editor, drag, store } = await open();
  const { rasterEngine } = store.get();
  const picture = createImageLayer('/cup.png', 400, 300, { x: 50, y: 20 });
  rasterEngine!.setImageSource(picture.id, rasterEngine!.fullResolution as ImageBitmap);
  editor.dispatch({ type: 'layer/add', layer: picture });
  editor.tools.selectEditorTool('clone');
  // The clone tool takes its pixels from this point, so the one dab at (100, 100) brings a
  // different tone onto the picture.
  store.set({ cloneSampleAnchor: { x: 250, y: 170 } });
  drag([[100, 100]]);
  editor.dispatch({ type: 'layer/select', layerId: picture.id });
  await editor.aiEdits.prepareAiEditQuote();
  const sent = await createImageBitmap(store.get().pendingAiQuote!.sourceBlob);
  const context = new OffscreenCanvas(sent.width, sent.height).getContext('2d')!;
  context.drawImage(sent, 0, 0);
  // The picture lies at (50, 20), so the dab at canvas point (100, 100) falls on its pixel (50,
  // 80). The pixel at x = 150 in the same row was not painted and serves for comparison.
  const [painted, plain] = [50, 150].map((x) => context.getImageData(x, 80, 1, 1).data[0]);
  expect([sent.width, painted, plain]).toEqual([400, 32, 176]);
});

describe('regions', () => {
  // The blanks around the text are deliberate: the attachment must carry it trimmed. The square
  // covers 100 to 150 in both directions.
  const note = { id: 'a', text: ' 删除杯子 ', rect: { x: 100, y: 100, width: 50, height: 50 } };

  test('are sent with a mask that is clear there only', async () => {
    const { editor, store } = await open();
    // The note with a blank text has nothing to ask for and must be left out, so just one of the
    // two reaches the attachment.
    store.set({ regionAnnotations: [{ ...note, id: 'b', text: ' ' }, note] });
    await editor.aiEdits.prepareAiEditQuote();
    const { quote, attachment, maskBlob } = store.get().pendingAiQuote!;
    // The notes alone turn the order from a retouch into a repaint inside the mask; the test sets
    // no operation.
    expect(quote).toMatchObject({ operation: 'repaint', maskMode: 'inside' });
    expect(attachment.annotations).toEqual([{ text: '删除杯子', rect: note.rect }]);
    const mask = await createImageBitmap(maskBlob!);
    const context = new OffscreenCanvas(mask.width, mask.height).getContext('2d')!;
    context.drawImage(mask, 0, 0);
    const readAlpha = (x: number, y: number): number => context.getImageData(x, y, 1, 1).data[3]!;
    // (125, 125) is the middle of the note and has alpha 0; (50, 50) lies outside it and is
    // opaque. The mask has the size of the sent picture.
    expect([mask.width, mask.height, readAlpha(125, 125), readAlpha(50, 50)]).toEqual([400, 300, 0, 255]);
  });

  test('beside the crop keep the order from being priced', async () => {
    const { editor, store, onQuoteAiEdit, readToast } = await open();
    // The crop begins at x = 200 and the note ends at x = 150, so they share no pixel. The order
    // stops before the price is asked, not after.
    editor.dispatch({ type: 'crop/set', cropRect: { x: 200, y: 0, width: 200, height: 300 } });
    store.set({ regionAnnotations: [note], aiInputScope: 'canvas' });
    await editor.aiEdits.prepareAiEditQuote();
    expect(onQuoteAiEdit).not.toHaveBeenCalled();
    expect(readToast()).toBe('有注释不在当前画布裁剪范围内，请调整注释或切换输入范围。');
  });

  test('are framed on the picture, eight at most', async () => {
    const { editor, store, drag, readToast } = await open();
    editor.annotations.toggleAnnotationMode();
    drag([
      [100, 100],
      [120, 130],
    ]);
    // The drag from (100, 100) to (120, 130) gives a frame of 20 × 30. The tool is back at 'move'
    // right away, so a further drag does not frame another region.
    const { annotationDraft, activeTool } = store.get();
    expect([annotationDraft?.rect, activeTool]).toEqual([{ x: 100, y: 100, width: 20, height: 30 }, 'move']);
    // Refused for want of a text, but the draft is kept: the next call fills in the text of the
    // same draft by its id.
    editor.annotations.commitAnnotationDraft();
    expect(readToast()).toBe('请填写这个区域需要怎么修改。');
    editor.annotations.changeAnnotation(annotationDraft!.id, { text: ' 更亮 ' });
    editor.annotations.commitAnnotationDraft();
    expect(store.get().regionAnnotations).toMatchObject([{ text: '更亮' }]);
    // With eight notes the mode does not start, which shows in the tool staying at 'move'.
    store.set({ regionAnnotations: Array.from({ length: 8 }, () => note) });
    editor.annotations.toggleAnnotationMode();
    expect(store.get().activeTool).toBe('move');
  });

  test('leave the way back to what was selected before them', async () => {
    const { editor, store, drag } = await open();
    const { annotations, history, tools } = editor;
    // Reads the store afresh at each call. A selection kept in a variable, like painted below,
    // would not follow the undo steps.
    const read = () => store.get().document.selection;
    const frame = (): void =>
      drag([
        [100, 100],
        [120, 130],
      ]);
    editor.adjustments.setAdjustmentValue('exposure', 0.3);
    tools.selectEditorTool('selection-brush');
    drag([[50, 50]]);
    const painted = read();

    annotations.toggleAnnotationMode();
    history.undoEditor();
    expect(read()).toEqual(painted);
    // Switching the mode repeatedly, framing and committing must together leave one way back:
    // after the commit nothing is selected, and a single undo brings the painted selection.
    annotations.toggleAnnotationMode();
    annotations.toggleAnnotationMode();
    frame();
    annotations.changeAnnotation(store.get().annotationDraft!.id, { text: '更亮' });
    annotations.commitAnnotationDraft();
    expect(read()).toBeNull();
    history.undoEditor();
    expect(read()).toEqual(painted);
    // Showing a note selects its rectangle, and one undo leads back from there too.
    annotations.showAnnotation(store.get().regionAnnotations[0]!);
    expect(read()).toMatchObject({ type: 'rectangle', x: 100 });
    history.undoEditor();
    expect(read()).toEqual(painted);
    // A single step is left in the stack, so the detours through the annotations did not pile up
    // steps of their own.
    expect(store.get().undoStack).toHaveLength(1);
  });
});

describe('a result', () => {
  const task: CanvasAiEditTask = {
    requestId: 'quote-1',
    userId: 'local',
    projectId: 'project-1',
    operation: 'retouch',
    status: 'completed',
    result,
    prompt: '',
    quality: 'high',
    aspectRatio: '4:3',
    recoverable: false,
    createdAt: '2026-01-01',
    updatedAt: '2026-01-01',
  };
  // Adds what a task remembers about its order: the layer it was made from and the area it
  // covered, here the whole canvas. Placing a result relies on this.
  const attach = (targetLayerId: string): CanvasAiEditTask => ({
    ...task,
    attachment: {
      documentRevision: 0,
      sourceImagePath: '/data/cup.png',
      maskMode: 'none',
      crop: { x: 0, y: 0, width: 400, height: 300 },
      targetLayerId,
    },
  });

  test('takes the place of the picture it was made from, once', async () => {
    const { editor, store } = await open();
    const original = store.get().document.layers[0]!;
    const { placeAiResultOnCanvas } = editor.aiTaskActions;
    // Started together on purpose: the second call must not add the result again, so the three
    // layers become four and not five.
    await Promise.all([
      placeAiResultOnCanvas(attach(original.id), true),
      placeAiResultOnCanvas(attach(original.id), true),
    ]);
    const { layers } = store.get().document;
    expect(layers).toHaveLength(4);
    // The original at the bottom is hidden, not deleted. The result of 800 × 600 is fitted into
    // the remembered area of 400 × 300.
    expect(layers[0]).toMatchObject({ visible: false });
    expect(layers[3]).toMatchObject({ name: 'AI · 一键精修', x: 0, y: 0, width: 400, height: 300 });
    // Already stored by the time the call returns. The undo that follows must revert the adding
    // and the hiding in one step.
    expect(store.get().dirty).toBe(false);
    editor.history.undoEditor();
    expect(store.get().document.layers.map(({ visible }) => visible)).toEqual([true, true, true]);
  });

  test('that is smaller than its place says so', async () => {
    const { editor, readToast } = await open();
    // Half the width and height of its area, so it would be enlarged. It is placed all the same,
    // and the message gives its real size.
    const small = { ...attach(''), result: { ...result, dimensions: { width: 200, height: 150 } } };
    await editor.aiTaskActions.placeAiResultOnCanvas(small, false);
    expect(readToast()).toContain('只有 200 × 150');
  });

  test('leaves the texts over its picture readable', async () => {
    const { editor, store } = await open();
    const original = store.get().document.layers[0]!;
    editor.textLayers.addTextLayer();
    const made = attach(original.id);
    // With this input scope the picture went out alone, without the text above it. The result
    // therefore has to go below the text, or it would cover it.
    const fromPicture = { ...made, attachment: { ...made.attachment!, inputScope: 'selected-image' } };
    await editor.aiTaskActions.placeAiResultOnCanvas(fromPicture, true);
    expect(store.get().document.layers.slice(-2)).toMatchObject([{ name: 'AI · 一键精修' }, { kind: 'text' }]);
  });

  test('leaves the pictures over its own in sight, with what was painted over them, but covers a former one', async () => {
    const { editor, store } = await open();
    const frame = createImageLayer('/frame.png', 400, 300, { name: '相框' });
    const canvas = new OffscreenCanvas(400, 300);
    // Fills just the top 40 rows, so the frame is transparent elsewhere and what lies beneath it
    // stays visible.
    canvas.getContext('2d')!.fillRect(0, 0, 400, 40);
    store.get().rasterEngine!.setImageSource(frame.id, canvas);
    editor.dispatch({ type: 'layer/add', layer: frame });
    editor.layers.createStrokeTargetLayer('相框修复', 4);
    const made = attach(store.get().document.layers[0]!.id);
    const fromPicture = { ...made, attachment: { ...made.attachment!, inputScope: 'selected-image' } };
    // 1184 by 864 is about 1.37, a little off the 4:3 of the area. The second result must cover
    // this one although the two shapes differ slightly.
    const flatter = { ...fromPicture, result: { ...result, dimensions: { width: 1184, height: 864 } } };
    await editor.aiTaskActions.placeAiResultOnCanvas(flatter, false);
    await editor.aiTaskActions.placeAiResultOnCanvas({ ...fromPicture, operation: 'relight' }, false);
    const names = store.get().document.layers.map(({ name }) => name);
    // Bottom to top: the newer result lies over the former one, and both stay under the frame and
    // the repair layer that belongs to it.
    expect(names.slice(-4)).toEqual(['AI · 一键精修', 'AI · 重新布光', '相框', '相框修复']);
  });

  test('leaves what lies over its picture in sight although a former one has taken the place of that', async () => {
    const { editor, store } = await open();
    const { rasterEngine } = store.get();
    const crop = { x: 100, y: 80, width: 200, height: 150 };
    const shelf = createImageLayer('/shelf.png', 400, 300, { name: '货架' });
    const photo = createImageLayer('/cup.png', 200, 150, crop);
    for (const layer of [shelf, createImageLayer('/star.png', 20, 20, { name: '星星' }), photo]) {
      rasterEngine!.setImageSource(layer.id, rasterEngine!.fullResolution as ImageBitmap);
      editor.dispatch({ type: 'layer/add', layer });
    }
    editor.textLayers.addTextLayer();
    const made = attach(photo.id);
    const fromPhoto = { ...made, attachment: { ...made.attachment!, crop, inputScope: 'selected-image' } };
    const listTop = () =>
      store
        .get()
        .document.layers.slice(4)
        .map(({ name, kind }) => (kind === 'text' ? kind : name));
    store.set({ aiTasks: [fromPhoto] });
    await editor.aiTaskActions.placeAiResultOnCanvas(fromPhoto, true);
    rasterEngine!.setImageSource(store.get().document.activeLayerId, new OffscreenCanvas(400, 300)); // it is cut out
    await editor.aiTaskActions.placeAiResultOnCanvas({ ...fromPhoto, operation: 'relight' }, false);
    // The photo itself is no longer listed, as the first result took its place. That result now
    // marks where the second one belongs: above it, but below the text.
    expect(listTop()).toEqual(['星星', 'AI · 一键精修', 'AI · 重新布光', 'text']);
    store.set({ aiTasks: [] }); // the former ones were deleted from the list
    // Without the tasks the remaining result layers still have to show the place, so the new
    // result goes above them and not above the text.
    await editor.aiTaskActions.placeAiResultOnCanvas(fromPhoto, false);
    expect(listTop()).toEqual(['星星', 'AI · 一键精修', 'AI · 重新布光', 'AI · 一键精修', 'text']);

    for (const { id, name } of store.get().document.layers) {
      if (name.startsWith('AI')) editor.dispatch({ type: 'layer/delete', layerId: id });
    }
    await editor.aiTaskActions.placeAiResultOnCanvas(fromPhoto, false);
    // Photo and results are both gone, so there is no place left to find and the result goes on
    // top of the text.
    expect(listTop()).toEqual(['星星', 'text', 'AI · 一键精修']); // nothing tells any more where it was
  });

  test('keeps the adjustments of its picture, which were not sent', async () => {
    const { editor, store } = await open();
    const made = attach(store.get().document.layers[0]!.id);
    editor.adjustments.setAdjustmentValue('exposure', -2);
    const fromPicture = { ...made, attachment: { ...made.attachment!, inputScope: 'selected-image' } };
    await editor.aiTaskActions.placeAiResultOnCanvas(fromPicture, true);
    expect(store.get().document.layers.slice(-2)).toMatchObject([{ name: 'AI · 一键精修' }, { kind: 'adjustment' }]);
    // The adjustment lies above the result and is still the one the controls work on, so its -2
    // applies to the new picture as it did to the old.
    expect(findAdjustmentTarget(store.get())?.adjustments.exposure).toBe(-2);
  });

  test('can be adjusted, though it lies over what was adjusted before', async () => {
    const { editor, store } = await open();
    editor.adjustments.setAdjustmentValue('exposure', 1);
    await editor.aiTaskActions.placeAiResultOnCanvas(attach(''), false);
    // The earlier adjustment lies below the result and cannot affect it, so it must not be offered
    // as the one to change.
    expect(findAdjustmentTarget(store.get())).toBeNull();
    for (const exposure of [-2, -3]) editor.adjustments.setAdjustmentValue('exposure', exposure);
    const { document, rasterEngine } = store.get();
    // Three layers at the start and the result make four. All the exposure changes together
    // account for just one more, so -2 and -3 share a layer.
    expect(document.layers).toHaveLength(5);
    // A pixel of the finished picture is read because the layer count alone would not show that
    // the adjustment reaches the result.
    expect(rasterEngine!.renderComposite(document).data[0]).toBe(22);
  });

  test('stays on the picture and in the list when it can not be stored', async () => {
    const { editor, store, readToast } = await open({ onSave: () => Promise.reject(new Error('disk full')) });
    store.set({ aiTasks: [attach('')] });
    await editor.aiTaskActions.placeAiResultOnCanvas(attach(''), false);
    expect(readToast()).toBe('AI 结果已加入当前画布，但自动保存失败，请手动保存后再离开。');
    // A failed save takes nothing back: the result remains as the fourth layer, and its task stays
    // in the list.
    expect([store.get().document.layers.length, store.get().aiTasks.length]).toEqual([4, 1]);
  });

  test('can not take the place of a picture that is gone', async () => {
    const { editor, store, readToast } = await open();
    // This layer is never added to the document, so its id points to nothing, as after a deletion.
    const image = createImageLayer('/logo.png', 10, 10);
    await editor.aiTaskActions.placeAiResultOnCanvas(attach(image.id), true);
    expect(readToast()).toBe('原目标图片已经不存在，无法替换；可以改用“加入画布”。');
    expect(store.get().document.layers).toHaveLength(3);
  });

  test('stays with its project when the picture goes on in a copy', async () => {
    // Answers by project: the task belongs to 'project-1', and the copy has none.
    const onListAiEditTasks = async (projectId: string) => (projectId === 'project-1' ? [task] : []);
    const { store, props } = await open({ onListAiEditTasks });
    // The task has to be there first. Otherwise the empty list at the end could simply be one that
    // was never filled.
    await vi.waitUntil(() => store.get().aiTasks.length === 1);
    store.set({ props: { ...props, projectId: 'copy' } });
    await expect.poll(() => store.get().aiTasks).toEqual([]);
  });

  test('is followed by its news, and an older list does not take them back', async () => {
    const { opened: isListed, open: answer } = createGate();
    // Replaced when the editor subscribes. This has to happen during open(), since the test uses
    // it right afterwards.
    let tell = (_task: CanvasAiEditTask): void => undefined;
    const { store } = await open({
      onListAiEditTasks: () => isListed.then(() => []),
      onSubscribeAiEditTasks: (listener) => {
        tell = listener;
        return () => undefined;
      },
    });
    // News about another project must not enter this list; the check below expects the second task
    // alone.
    tell({ ...task, projectId: 'other' });
    tell(task);
    answer();
    // The gate opens after the news has come, so the empty list is the older knowledge. These two
    // waits let that answer arrive before the check.
    await isListed;
    await Promise.resolve();
    expect(store.get().aiTasks).toEqual([task]);
    // A claimed task leaves the list, so news can remove an entry as well as add one.
    tell({ ...task, status: 'claimed' });
    expect(store.get().aiTasks).toEqual([]);
  });
});
