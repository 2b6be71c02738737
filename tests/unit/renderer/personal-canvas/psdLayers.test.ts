/*
 * Checks the two steps that turn a document into PSD layers: copying tiles into a layer's pixels,
 * and choosing which layers go into the file. The first works on tiny arrays, the second on a full
 * engine with a picture of 12 million pixels, where the total allowed for a file matters.
 */
import { expect, test } from 'vitest';
import { createPsdLayers } from '../../../../renderer/personal-canvas/editor/export/createPsdLayers.ts';
import { createPersonalCanvasDocument } from '../../../../renderer/personal-canvas/engine/document/createPersonalCanvasDocument.ts';
import { createImageLayer } from '../../../../renderer/personal-canvas/engine/document/personalCanvasLayers.ts';
import { PersonalCanvasRasterEngine } from '../../../../renderer/personal-canvas/engine/PersonalCanvasRasterEngine.ts';
import { createRaster } from '../../../../renderer/personal-canvas/engine/pixels/RasterImage.ts';
import { copyIntoPsdLayer, psdBlendModeName } from '../../../../renderer/personal-canvas/engine/layers/psdLayers.ts';

test('tiles go into a PSD layer only where they fit', () => {
  const layer = { width: 3, height: 2, data: new Uint8ClampedArray(24) };
  const tile = { width: 2, height: 1, data: new Uint8ClampedArray(8).fill(7) };
  copyIntoPsdLayer(layer, tile, 1, 1);
  // The tile starts at byte (1 × 3 + 1) × 4 = 16, so it fills the last 8 of the 24.
  expect([...layer.data]).toEqual([...Array<number>(16).fill(0), ...Array<number>(8).fill(7)]);
  // In turn: left of the layer, one pixel too far right (2 + 2 > 3), below it, and between two
  // pixels.
  for (const [x, y] of [
    [-1, 0],
    [2, 0],
    [0, 2],
    [0.5, 0],
  ] as const) {
    expect(() => copyIntoPsdLayer(layer, tile, x, y)).toThrow('PSD 图层分块超出画布范围。');
  }
  expect(psdBlendModeName('hard-light')).toBe('hard light');
});

test("a phone's photo becomes a layered file, without the hidden original if it must be", () => {
  const size = { width: 4000, height: 3000 };
  const document = createPersonalCanvasDocument('p', size.width, size.height);
  const [original, repair, adjustment] = document.layers;
  original!.visible = false;
  document.layers.splice(1, 0, createImageLayer('/photo.jpg', size.width, size.height, { name: '照片' }));
  if (adjustment?.kind === 'adjustment') adjustment.adjustments.exposure = 0.4;
  const engine = new PersonalCanvasRasterEngine(createRaster(size.width, size.height));
  const { data } = engine.createEmptyRaster(repair!.id);
  const listNames = () => createPsdLayers(engine, document, size, true).map(({ name }) => name);

  const names = ['原始图片', '照片', '修复图层', '全局调整（栅格快照）'];
  expect(listNames()).toEqual(names);
  // With paint on the repair layer the total grows too large, and the hidden original is given up
  // first.
  data.fill(255);
  expect(listNames()).toEqual(names.slice(1));
  // Even a small logo is too much now, as leaving out the original no longer makes enough room.
  document.layers.push(createImageLayer('/logo.png', 90, 90));
  expect(listNames).toThrow('PSD 图层总像素过多');
});
