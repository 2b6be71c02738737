/*
 * Runs the layer, text and adjustment commands of an open editor and checks what they leave in its
 * store. Each test gets its editor from `open`, sets the scene with `dispatch`, calls a command
 * and reads the layers back. The layer list runs from the bottom up: the original picture comes
 * first, and the three layers a picture starts with come before what a test adds on top.
 */
import { afterEach, expect, test } from 'vitest';
import {
  createImageLayer,
  createTextLayer,
} from '../../../renderer/personal-canvas/engine/document/personalCanvasLayers.ts';
import { openTestEditor } from '../../doubles/openTestEditor.ts';

/**
 * Does nothing until an editor is open, so the hook below can run even if the first opening fails.
 */
let close = (): void => undefined;
afterEach(() => close());

async function open() {
  const opened = await openTestEditor();
  close = opened.close;
  const { editor } = opened;
  // Asks the store at each call, so a test sees the layers as its last command left them.
  const listLayers = () => editor.store.get().document.layers;
  return { ...editor, listLayers, listNames: () => listLayers().map(({ name }) => name) };
}

test('a copy of the original picture lies right above it and can be edited', async () => {
  const { layers, listLayers, listNames, store } = await open();
  layers.duplicateLayer(listLayers()[0]!);
  expect(listNames()).toEqual(['原始图片', '原始图片 副本', '修复图层', '全局调整']);
  const [original, copy] = listLayers();
  expect(copy).toMatchObject({ role: 'merged', locked: false });
  const { rasterEngine, document } = store.get();
  expect(document.activeLayerId).toBe(copy!.id);
  const { data } = rasterEngine!.getRaster(original!.id)!;
  expect(rasterEngine!.getRaster(copy!.id)!.data.every((value, index) => value === data[index])).toBe(true);
});

test('copies stay inside the document, a warped one keeps its shape', async () => {
  const { dispatch, layers, listLayers } = await open();
  dispatch({ type: 'layer/add', layer: createTextLayer({ x: 290, y: 260, width: 100, height: 30 }) });
  layers.duplicateLayer(listLayers().at(-1)!);
  // A free copy moves by 24, as the warped one below does. Here that would give 314 and 284, so
  // the copy stops at 300 and 270, where 300 + 100 = 400 and 270 + 30 = 300 are the edges of the
  // picture.
  expect(listLayers().at(-1)).toMatchObject({ x: 300, y: 270 });
  const corner = { x: 10, y: 20 };
  const perspective = { topLeft: corner, topRight: corner, bottomRight: corner, bottomLeft: corner };
  dispatch({ type: 'layer/add', layer: createImageLayer('/logo.png', 50, 50, { perspective }) });
  layers.duplicateLayer(listLayers().at(-1)!);
  expect(listLayers().at(-1)).toMatchObject({ x: 24, y: 24, perspective: { bottomLeft: { x: 34, y: 44 } } });
});

test('a text that runs up the edge of the picture stays there while it is typed', async () => {
  const { dispatch, textLayers } = await open();
  const place = { x: 10, y: 290, width: 200, rotation: -90, fontSize: 20 };
  // The height stays out of `place`, so the check leaves it free to change with the text. Without
  // its rotation the box would end at 290 + 26 = 316, so a limit that ignored the angle would move
  // it.
  dispatch({ type: 'layer/add', layer: createTextLayer({ ...place, height: 26 }) });
  textLayers.updateTextLayer({ text: '新品' }, 'content');
  expect(textLayers.findActiveTextLayer()).toMatchObject({ ...place, text: '新品' });
});

test('what was cut is gone for a paste; the original picture cannot be cut', async () => {
  const { dispatch, layers, store, listLayers, listNames } = await open();
  dispatch({ type: 'layer/add', layer: createTextLayer() });
  layers.cutLayer(listLayers().at(-1)!);
  layers.cutLayer(listLayers()[0]!);
  layers.pasteLayer();
  expect(listNames()).toEqual(['原始图片', '修复图层', '全局调整']);
  expect(store.get()).toMatchObject({
    layerClipboard: null,
    editorToast: { text: '剪贴板中的图层已不存在，请重新复制。', tone: 'warning' },
  });
});

test('a press beside texts and pictures means the topmost layer that changes the picture', async () => {
  const { dispatch, layers, listLayers } = await open();
  // Index 1 puts the text under the repair and adjustment layers, and still the press at 20, 20
  // finds it before them.
  dispatch({ type: 'layer/add', layer: createTextLayer({ x: 0, y: 0, width: 50, height: 50 }), index: 1 });
  expect(layers.hitTestLayer({ x: 20, y: 20 })).toBe(listLayers()[1]);
  expect(layers.hitTestLayer({ x: 300, y: 200 })?.name).toBe('全局调整');
});

test('the sliders change what is selected now, not what was adjusted before', async () => {
  const { adjustments, dispatch, listLayers } = await open();
  const selection = { type: 'rectangle', x: 0, y: 0, width: 50, height: 50, feather: 0 } as const;
  dispatch({ type: 'selection/set', selection });
  adjustments.setAdjustmentValue('brightness', 10);
  dispatch({ type: 'selection/set-feather', feather: 8 });
  adjustments.setAdjustmentValue('brightness', 20);
  dispatch({ type: 'selection/invert' });
  adjustments.setAdjustmentValue('brightness', -30);
  // A new feather keeps the same selection: 20 replaces 10 in the first layer, which still records
  // feather 0. Inverting makes it another selection, so -30 goes to a second layer.
  expect(listLayers().slice(3)).toMatchObject([
    { selection, adjustments: { brightness: 20 } },
    { selection: { inverted: true }, adjustments: { brightness: -30 } },
  ]);
});
