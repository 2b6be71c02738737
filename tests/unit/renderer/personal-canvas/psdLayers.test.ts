import { expect, test } from 'vitest';
import { copyIntoPsdLayer, psdBlendModeName } from '../../../../renderer/personal-canvas/engine/layers/psdLayers.ts';

test('tiles go into a PSD layer only where they fit', () => {
  const layer = { width: 3, height: 2, data: new Uint8ClampedArray(24) };
  const tile = { width: 2, height: 1, data: new Uint8ClampedArray(8).fill(7) };
  copyIntoPsdLayer(layer, tile, 1, 1);
  expect([...layer.data]).toEqual([...Array<number>(16).fill(0), ...Array<number>(8).fill(7)]);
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
