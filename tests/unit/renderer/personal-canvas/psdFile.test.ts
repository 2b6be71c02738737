/*
 * Writes layered PSD files and reads them back with ag-psd, comparing layers, pixels and the
 * merged picture. The limits on size and layer count are tested on numbers alone, since files that
 * large would be slow to build. Pictures come from a seeded generator, so expected and stored
 * pixels can be compared exactly.
 */
import { initializeCanvas, type Layer, readPsd } from 'ag-psd';
import { describe, expect, test } from 'vitest';
import { assertPsdLimits } from '../../../../renderer/personal-canvas/editor/export/assertPsdLimits.ts';
import {
  type PsdLayer,
  writePersonalCanvasPsd,
} from '../../../../renderer/personal-canvas/editor/export/writePersonalCanvasPsd.ts';
import { createPicture, createRandom } from './createPicture.ts';

// The reader asks the page for room for its pictures.
initializeCanvas(
  () => {
    // Reading with useImageData needs plain pixel arrays, so a request for a canvas is an error
    // here.
    throw new Error('No canvas is needed.');
  },
  (width, height) => ({ width, height, data: new Uint8ClampedArray(width * height * 4) }) as ImageData,
);

const total = 'PSD 图层总像素过多，请缩小裁剪范围或减少图层后重试。';
const size = 'PSD 文档尺寸无效。';

test('a file of 16 million pixels holds three layers', () => {
  expect(() => assertPsdLimits(4000, 4000, 3)).not.toThrow();
});

// A preview counts as one more layer: three layers of 16 million pixels pass, but three with a
// preview fail just as four do. 4001 × 4000 is 16,004,000 pixels and is refused even without
// layers.
test.each([
  [4000, 4000, 4, false, total],
  [4000, 4000, 3, true, total],
  [4001, 4000, 0, false, 'PSD 分层导出最多支持 1600 万像素，请先裁剪画布后重试。'],
  [10, 10, -1, false, total],
  [10, 10, 1.5, false, total],
  [0, 10, 1, false, size],
  [10.5, 10, 1, false, size],
])('%d × %d with %d layers, preview %s, is refused', (width, height, layers, preview, refusal) => {
  expect(() => assertPsdLimits(width, height, layers, preview)).toThrow(refusal);
});

/**
 * A new generator with the same seed for each call makes pictures of equal size and alpha
 * identical.
 */
const draw = (width: number, height: number, alpha = 200) => createPicture(width, height, createRandom(7), alpha);

const createLayer = (name: string, width: number, height: number, change: Partial<PsdLayer> = {}): PsdLayer => ({
  name,
  raster: draw(width, height),
  visible: true,
  opacity: 1,
  ...change,
});

/**
 * Groups are described by their children, so their own opacity and blend mode are not compared.
 */
const describeLayer = ({ name, hidden, opacity, blendMode, children }: Layer): unknown =>
  children ? [name, hidden, children.map(describeLayer)] : [name, hidden, opacity, blendMode];

describe('a layered file', () => {
  const layers = [
    createLayer('原始图片', 20, 10),
    createLayer('', 20, 10, { visible: false, opacity: 0.5, blendMode: 'soft-light' }),
  ];
  const content = { width: 20, height: 10, composite: draw(20, 10, 255), layers };
  const stored = [
    ['原始图片', false, 1, 'normal'],
    ['未命名图层', true, 128 / 255, 'soft light'],
  ];

  test('holds the layers from the bottom up, each as large as the picture, and the merged picture', async () => {
    const psd = readPsd(await writePersonalCanvasPsd(content), { useImageData: true });
    expect(psd.children!.map(describeLayer)).toEqual(stored);
    expect(psd.children![0]!.imageData!.data).toEqual(layers[0]!.raster.data);
    expect(psd.imageData!.data).toEqual(content.composite.data);
  });

  test('shows what adjustments do in a layer above the hidden others', async () => {
    const psd = readPsd(await writePersonalCanvasPsd({ ...content, useCompositePreview: true }), {
      useImageData: true,
    });
    expect(psd.children!.map(describeLayer)).toEqual([
      ['原始独立图层（含调整快照）', true, stored],
      ['合成预览（含调整效果）', false, 1, 'normal'],
    ]);
  });

  test('refuses a layer of another size', async () => {
    const wrong = { ...content, layers: [createLayer('小', 10, 10)] };
    await expect(writePersonalCanvasPsd(wrong)).rejects.toThrow('PSD 图层尺寸与文档尺寸不一致。');
  });

  test.each([1, 2, 3])('of %d px in width keeps its merged picture, unpacked when it is narrow', async (width) => {
    const composite = draw(width, 5, 255);
    const bytes = await writePersonalCanvasPsd({ width, height: 5, composite, layers: [createLayer('线', width, 5)] });
    expect(readPsd(bytes, { useImageData: true }).imageData!.data).toEqual(composite.data);
    // The header holds the channel count at byte 12. Unpacked, the merged picture is the end of
    // the file with channels × width × 5 bytes, and the two bytes before it are the compression
    // code, 0 for raw data. Reading from the buffer's start relies on the bytes starting there
    // too.
    const channels = new DataView(bytes.buffer).getUint16(12);
    const isUnpacked = bytes.at(-(channels * width * 5) - 1) === 0 && bytes.at(-(channels * width * 5) - 2) === 0;
    expect(isUnpacked).toBe(width < 3);
  });
});
