/*
 * Runs export actions in an editor and checks the files and messages that come out. `open`
 * collects the requests of both export callbacks, and `readPixels` decodes their blobs so that
 * they can be compared byte by byte with the engine's own full-resolution render. Further tests
 * cover what can happen on the way: edits during the export, a deleted layer, a closed editor and
 * a failing save.
 */
import { afterEach, expect, test, vi } from 'vitest';
import type {
  PersonalCanvasEditorProps,
  PersonalCanvasExportRequest,
} from '../../../renderer/personal-canvas/editor/editorProps.ts';
import { renderTiledExport } from '../../../renderer/personal-canvas/editor/export/renderTiledExport.ts';
import { toFileTitle } from '../../../renderer/personal-canvas/editor/export/toFileTitle.ts';
import {
  createImageLayer,
  createTextLayer,
} from '../../../renderer/personal-canvas/engine/document/personalCanvasLayers.ts';
import { openTestEditor } from '../../doubles/openTestEditor.ts';

let close = (): void => undefined;
afterEach(() => close());

/**
 * Exporting and saving as a new image feed the same list, so `exported[0]` is the first file
 * whichever action made it. `change` is spread last and can replace either callback. `read`
 * fetches the current state, so it has to be called again after each change.
 */
async function open(change: Partial<PersonalCanvasEditorProps> = {}, size = { width: 1300, height: 700 }) {
  const exported: PersonalCanvasExportRequest[] = [];
  const keep = async (request: PersonalCanvasExportRequest): Promise<void> => void exported.push(request);
  const opened = await openTestEditor({ onExport: keep, onSaveAsNewImage: keep, ...change }, size);
  close = opened.close;
  return { ...opened, ...opened.editor, exported, read: opened.editor.store.get };
}

async function readPixels(blob: Blob) {
  const bitmap = await createImageBitmap(blob);
  const { width, height } = bitmap;
  const context = new OffscreenCanvas(width, height).getContext('2d')!;
  context.drawImage(bitmap, 0, 0);
  return { width, height, data: context.getImageData(0, 0, width, height).data };
}

test('the exported file is the cropped picture at full size, without a trace of its tiles', async () => {
  const { dispatch, adjustments, exporting, exported, read } = await open();
  dispatch({
    type: 'layer/add',
    layer: createTextLayer({ x: 400, y: 450, width: 800, fontSize: 90, text: '新品上市' }),
  });
  // Sharpening works from neighbouring pixels, so a tile computed without its surroundings would
  // differ along its edges.
  adjustments.setAdjustmentValue('sharpness', 80);
  dispatch({ type: 'crop/set', cropRect: { x: 37, y: 21, width: 1111, height: 640 } });
  expect(await exporting.runExportAction('export')).toBe(true);
  const { width, height, data } = await readPixels(exported[0]!.blob);
  expect([width, height]).toEqual([1111, 640]);
  const expected = read().rasterEngine!.renderFullResolution(read().document).data;
  // `findIndex` yields -1 only if no byte differs; otherwise the failure shows the offset of the
  // first one that does.
  expect(data.findIndex((value, offset) => value !== expected[offset])).toBe(-1);
  expect(read()).toMatchObject({ processingState: null, exportPopover: { open: false, workingAction: null } });
});

test.each([
  ['as large as it is drawn', { width: 1300, height: 700 }],
  ['drawn smaller', { width: 2400, height: 1800 }],
])('what is edited while a picture %s is written stays out of its file', async (_, size) => {
  const { tools, drag, store, history, exporting, exported, read } = await open({}, size);
  const render = () => read().rasterEngine!.renderFullResolution(read().document).data;
  tools.selectEditorTool('clone');
  const { proxyWidth, proxyHeight } = read().document;
  // Strokes and the anchor are given in the coordinates of the proxy, which is smaller than the
  // picture in the second case.
  store.set({ cloneSampleAnchor: { x: proxyWidth / 2, y: proxyHeight / 2 } });
  drag([[20, 20]]);
  drag([[500, 500]]);
  // Rendered before the export starts, because `render` shows whatever the document holds when it
  // is called.
  const expected = render();
  const ending = exporting.runExportAction('export');
  // Waits until the export is under way, so that the undo and the new stroke fall into the middle
  // of it.
  await vi.waitUntil(() => read().processingState!.progress > 2);
  history.undoEditor();
  drag([[900, 400]]);
  await ending;
  const { data } = await readPixels(exported[0]!.blob);
  const same = (other: Uint8ClampedArray) => data.findIndex((value, offset) => value !== other[offset]) < 0;
  // The second comparison guards the first: if the later edits had changed nothing, matching the
  // earlier state would prove nothing.
  expect([same(expected), same(render())]).toEqual([true, false]);
});

test('a text is exported with letters that the page has not shown before', async () => {
  const { dispatch, read } = await open();
  dispatch({ type: 'layer/add', layer: createTextLayer({ width: 800, fontSize: 90, text: '鬱籲鳌罍' }) });
  // Renamed because `document.fonts` below needs the page's own document.
  const { rasterEngine, document: edited } = read();
  const draw = async () => (await readPixels(await renderTiledExport(rasterEngine!, edited, 'png'))).data;
  const first = await draw();
  // The second drawing has its fonts for certain. If the first had gone out with a substitute
  // font, the two would differ.
  await document.fonts.ready;
  const second = await draw();
  expect(first.findIndex((value, offset) => value !== second[offset])).toBe(-1);
});

test('one picture is exported alone, as large as it lies there', async () => {
  const { dispatch, store, exporting, exported, read } = await open({}, { width: 400, height: 300 });
  const layer = createImageLayer('/data/logo.png', 400, 300, {
    name: 'a/b:c',
    x: 350,
    y: -20,
    width: 100,
    height: 50,
    rotation: 90,
  });
  read().rasterEngine!.setImageSource(layer.id, new OffscreenCanvas(400, 300));
  dispatch({ type: 'layer/add', layer });
  exporting.openExportPopover({ kind: 'image', layerId: layer.id });
  store.set(({ exportPopover }) => ({ exportPopover: { ...exportPopover, format: 'webp' } }));
  await exporting.runExportAction('new');
  // Saving as a new image gives a PNG although webp was chosen in the popover, and the characters
  // a file name can't hold become dashes.
  expect(exported[0]).toMatchObject({ format: 'png', fileName: 'a-b-c-单独导出.png' });
  // A quarter turn swaps 100 by 50 into 50 by 100. The part hanging over the top of the canvas is
  // exported too, and the size is that of the layer, not of its 400 by 300 source.
  expect(await readPixels(exported[0]!.blob)).toMatchObject({ width: 50, height: 100 });

  exporting.openExportPopover({ kind: 'image', layerId: layer.id });
  // The popover still names the layer when it is deleted, so the export has to look for it when it
  // runs and end with `false` and a message.
  dispatch({ type: 'layer/delete', layerId: layer.id });
  expect(await exporting.runExportAction('export')).toBe(false);
  expect(read().editorToast?.text).toBe('要单独导出的图片元素已经不存在。');
});

test('what is transparent becomes white in a JPEG', async () => {
  const { dispatch, store, exporting, exported, read } = await open({}, { width: 400, height: 300 });
  const layer = createImageLayer('/data/logo.png', 40, 30, { width: 40, height: 30 });
  // A new canvas is fully transparent, so any white in the file must come from the export.
  read().rasterEngine!.setImageSource(layer.id, new OffscreenCanvas(40, 30));
  dispatch({ type: 'layer/add', layer });
  exporting.openExportPopover({ kind: 'image', layerId: layer.id });
  store.set(({ exportPopover }) => ({ exportPopover: { ...exportPopover, format: 'jpg' } }));
  await exporting.runExportAction('export');
  const { data } = await readPixels(exported[0]!.blob);
  expect(data.every((value) => value === 255)).toBe(true);
});

test('who leaves while the picture is drawn still gets it, and hears of it', async () => {
  const onLateOutcome = vi.fn<NonNullable<PersonalCanvasEditorProps['onLateOutcome']>>();
  const { exporting, exported } = await open({ onLateOutcome });
  const ending = exporting.runExportAction('new');
  // Called while the export is still running. The outcome then goes to `onLateOutcome`, since the
  // editor that would have shown it is gone. `afterEach` calls the same function a second time.
  close();
  expect(await ending).toBe(true);
  expect(await readPixels(exported[0]!.blob)).toMatchObject({ width: 1300, height: 700 });
  expect(onLateOutcome).toHaveBeenCalledWith('已保存为新图片并加入个人图库。', 'success');
});

test('nothing is exported that could not be saved first', async () => {
  const onSave = () => Promise.reject(new Error('磁盘已满'));
  const { exporting, exported, read } = await open({ onSave });
  // Nothing was edited here, yet the failing save still stops the export before `onExport` is
  // reached, and the message is about the export, not the error thrown by `onSave`.
  expect(await exporting.runExportAction('export')).toBe(false);
  expect(exported).toEqual([]);
  expect(read().editorToast?.text).toBe('请先成功保存修复内容，再进行导出或节点替换。');
});

// Each unsuitable character becomes one dash, a line break included, so "\n<" and ">?" turn into
// two dashes each. A title of blanks alone gets a fallback name.
test.each([
  ['a/b:c', 'a-b-c'],
  ['  ', '修复图片'],
  ['杯子\n<1>?', '杯子--1--'],
])('%j is filed as %s', (title, name) => {
  expect(toFileTitle(title)).toBe(name);
});
