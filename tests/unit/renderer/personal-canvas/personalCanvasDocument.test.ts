/*
 * Checks the life of a document outside the editor: the limits on a picture's size, the layers a
 * new document starts with, and the trip to JSON text and back. Sizes are judged before a document
 * exists, so those tests use bare numbers. The text tests build a document, change it in place and
 * compare the parsed result with a clone rather than with the document itself.
 */
import { expect, test } from 'vitest';
import { cloneDocument } from '../../../../renderer/personal-canvas/engine/document/cloneDocument.ts';
import { createPersonalCanvasDocument } from '../../../../renderer/personal-canvas/engine/document/createPersonalCanvasDocument.ts';
import { parseDocument, serializeDocument } from '../../../../renderer/personal-canvas/engine/document/documentText.ts';
import {
  createAdjustmentLayer,
  createImageLayer,
  createTextLayer,
} from '../../../../renderer/personal-canvas/engine/document/personalCanvasLayers.ts';
import {
  assertPersonalCanvasSize,
  fitProxySize,
} from '../../../../renderer/personal-canvas/engine/document/personalCanvasLimits.ts';

// The first row isolates the area: 8192 × 3907 is 32,006,144 pixels, while 8192 × 3906 is
// 31,997,952 and passes. The second has a tiny area, so its long side alone refuses it.
test.each([
  [8192, 3907, '个人画布图片不能超过 32000000 像素。'],
  [8193, 1, '个人画布图片最长边不能超过 8192px。'],
  [0, 10, 'AI修图图片尺寸必须是正整数。'],
  [10.5, 10, 'AI修图图片尺寸必须是正整数。'],
])('refuses a picture of %d × %d', (width, height, message) => {
  expect(() => assertPersonalCanvasSize(width, height)).toThrow(new RangeError(message));
  expect(() => assertPersonalCanvasSize(8192, 3906)).not.toThrow();
});

// The longer side is brought down to 1536 and a smaller picture is not enlarged. For 8192 × 1 the
// scale is 1536 / 8192 = 0.1875, which would round the height to 0, so it is held at 1.
test.each([
  [3072, 2048, { width: 1536, height: 1024, scale: 0.5 }],
  [8192, 1, { width: 1536, height: 1, scale: 0.1875 }],
  [1200, 900, { width: 1200, height: 900, scale: 1 }],
])('the proxy of %d × %d', (width, height, proxy) => {
  expect(fitProxySize(width, height)).toEqual(proxy);
});

test('a new document has the picture, a layer to paint on and an adjustment', () => {
  const document = createPersonalCanvasDocument('project', 4000, 3000, { nodeId: 'node' });
  expect(document.layers.map(({ kind, role, locked }) => [kind, role, locked])).toEqual([
    ['raster', 'original', true],
    ['raster', 'repair', false],
    ['adjustment', 'global', false],
  ]);
  expect(document).toMatchObject({ activeLayerId: document.layers[1]?.id, revision: 0, selection: null });
  // The part of an id after its last hyphen is a base 36 number, and layers made one after another
  // count up by one.
  const numbers = document.layers.map(({ id }) => Number.parseInt(id.split('-').at(-1) ?? '', 36));
  expect(numbers).toEqual([numbers[0], numbers[0]! + 1, numbers[0]! + 2]);
});

test('overrides of new layers leave their kind and the size of their picture alone', () => {
  expect(createTextLayer({ fontSize: 200, kind: 'image' as 'text' })).toMatchObject({ kind: 'text', height: 93 });
  // Natural sizes are whole and at least 1: 0.4 becomes 1 and 300.6 becomes 301, whatever the
  // override says. The displayed height keeps its fraction.
  expect(createImageLayer('a.png', 0.4, 300.6, { naturalWidth: 9 })).toMatchObject({
    width: 1,
    height: 300.6,
    naturalWidth: 1,
    naturalHeight: 301,
  });
});

test('a document survives its JSON text, selections included', () => {
  const document = createPersonalCanvasDocument('project', 400, 300);
  const runs = [
    { x: 0, y: 0, width: 5 },
    { x: 2, y: 1, width: 5 },
  ];
  document.selection = { type: 'pixels', runs, feather: 2 };
  // The text imitates the keys of selection lists, so a parser that searches the raw JSON for them
  // must not mistake a layer's words for a list.
  document.layers.push(
    createAdjustmentLayer('局部调整', { type: 'lasso', points: [{ x: 0, y: 0 }], feather: 0 }),
    createTextLayer({ text: '"runs":0, "points":[1]', mask: document.selection }),
  );
  document.cropRect = { x: 10, y: 10, width: 100, height: 100 };
  const text = serializeDocument(document);
  expect(text).toBe(JSON.stringify(cloneDocument(document)));
  expect(parseDocument(text)).toEqual(cloneDocument(document));
  // Both parses share this map, so the second must hand back the very list the first one made;
  // equal contents would not satisfy toBe.
  const knownLists = new Map<string, object>();
  const [before, after] = [text, text].map((stored) => parseDocument(stored, knownLists).selection as { runs: object });
  expect(before!.runs).toBe(after!.runs);
});

test('a stored document is checked, and gains what older ones lack', () => {
  const { layers, ...rest } = createPersonalCanvasDocument('project', 400, 300);
  const [{ blendMode: _blendMode, mask: _mask, maskEnabled: _maskEnabled, ...layer }] = layers as [(typeof layers)[0]];
  // A crop that covers the whole 400 × 300 picture is read as no crop.
  const stored = { ...rest, layers: [layer], cropRect: { x: 0, y: 0, width: 400, height: 300 } };
  expect(parseDocument(JSON.stringify(stored))).toMatchObject({
    cropRect: null,
    layers: [{ blendMode: 'normal', mask: null, maskEnabled: true }],
  });
  // JSON.stringify drops undefined values, so the last fault is a missing project id.
  for (const fault of [{ activeLayerId: '' }, { layers: {} }, { projectId: undefined }]) {
    expect(() => parseDocument(JSON.stringify({ ...stored, ...fault }))).toThrow(
      new TypeError('Invalid personal-canvas document payload.'),
    );
  }
});
