/*
 * Checks how image layers and the view map points between the screen, the document and a layer. A
 * layer's x and y are where its own top left corner lies after turning, and its rotation is in
 * degrees, clockwise on a screen whose y points down. The resize, hit and view tests all rest on
 * converting a point into the right system and back.
 */
import { expect, test } from 'vitest';
import { imageLayerBounds } from '../../../../renderer/personal-canvas/editor/imageLayerBounds.ts';
import {
  artboardTransform,
  clientToRasterPoint,
  zoomAroundPoint,
} from '../../../../renderer/personal-canvas/engine/geometry/editorView.ts';
import {
  documentToLayerLocal,
  hitTestLayerCorner,
  layerLocalToDocument,
  pointInLayer,
  resizeRotatedLayerFromCorner,
  setLayerRotation,
} from '../../../../renderer/personal-canvas/engine/geometry/layerGeometry.ts';
import { createImageLayer } from '../../../../renderer/personal-canvas/engine/document/personalCanvasLayers.ts';

const box = { x: 100, y: 100, width: 200, height: 100, rotation: 0 };

test('a layer turns about its centre', () => {
  const turned = setLayerRotation({ x: 0, y: 0, width: 100, height: 50, rotation: 0 }, 90);
  // The centre stays at 50, 25. The corner 50 left of it and 25 above it turns to 25 right and 50
  // above, which is 75, -25.
  expect(turned.x).toBeCloseTo(75);
  expect(turned.y).toBeCloseTo(-25);
});

test('a picture that stands upright again takes no pixel more than before', () => {
  const layer = createImageLayer('cup.png', 400, 300, { width: 400, height: 300 });
  // The sine and cosine of such angles leave tiny remainders in floating point. Rounding those
  // outwards would make a side of 300 into 301.
  const sizes = [90, 180, -90].map((degrees) => {
    const { width, height } = imageLayerBounds(setLayerRotation(layer, degrees));
    return [width, height];
  });
  expect(sizes).toEqual([
    [300, 400],
    [400, 300],
    [300, 400],
  ]);
});

// The far corner is the anchor. For nw it is 300, 200, so a pointer at 0, 50 gives 300 × 150, one
// and a half times the box. A pointer on the wrong side stops at the least scale, 0.05 × 200 = 10.
test.each([
  ['se', { x: 500, y: 300 }, { x: 100, y: 100, width: 400, height: 200, scale: 2 }],
  ['nw', { x: 0, y: 50 }, { x: 0, y: 50, width: 300, height: 150, scale: 1.5 }],
  ['se', { x: 0, y: 0 }, { x: 100, y: 100, width: 10, height: 5, scale: 0.05 }],
] as const)('dragging %s keeps the opposite corner', (corner, point, expected) => {
  expect(resizeRotatedLayerFromCorner(box, corner, point)).toEqual({ ...expected, rotation: 0 });
});

test('a turned layer keeps its opposite corner too', () => {
  const turned = { ...box, rotation: 37 };
  const resized = resizeRotatedLayerFromCorner(turned, 'ne', { x: 700, y: 20 });
  // The corner opposite to ne is the lower left one, so its local y is the height, which differs
  // before and after.
  const before = layerLocalToDocument(turned, { x: 0, y: turned.height });
  const after = layerLocalToDocument(resized, { x: 0, y: resized.height });
  expect(after.x).toBeCloseTo(before.x);
  expect(after.y).toBeCloseTo(before.y);
});

test('hits follow the turned box', () => {
  const turned = { ...box, rotation: 90 };
  // Turned by 90 degrees, the box reaches from x = 0 to 100 and y = 100 to 300. The point is 150
  // along its own x axis, and the next one lies where the box was before turning.
  expect(pointInLayer({ x: 50, y: 250 }, turned)).toBe(true);
  expect(pointInLayer({ x: 150, y: 150 }, turned)).toBe(false);
  expect(documentToLayerLocal(turned, { x: 50, y: 250 }).x).toBeCloseTo(150);
  // The local corner 200, 0 ends up at 100, 300. In the tiny box below all corners are in reach
  // and the first one wins.
  expect(hitTestLayerCorner({ x: 100, y: 300 }, turned, 5)).toBe('ne');
  expect(hitTestLayerCorner({ x: 101, y: 101 }, { ...box, width: 4, height: 4 }, 12)).toBe('nw');
});

test('the view keeps the point under the pointer', () => {
  const viewport = { width: 800, height: 600 };
  expect(zoomAroundPoint({ x: 0, y: 0 }, 1, 2, { x: 400, y: 300 }, viewport)).toEqual({ x: 0, y: 0 });
  // The pointer is 100 right of the middle and the pan is 10, so it points 90 from the artboard's
  // centre. At twice the zoom that is 180, and 100 - 180 = -80.
  expect(zoomAroundPoint({ x: 10, y: 0 }, 1, 2, { x: 500, y: 300 }, viewport)).toEqual({ x: -80, y: 0 });
  // Half of the scaled size is taken off before the pan is added: 10 - 200 = -190 and 20 - 100 =
  // -80.
  expect(artboardTransform({ width: 200, height: 100 }, 2, { x: 10, y: 20 })).toBe('translate(-190px, -80px) scale(2)');
  const shown = { left: 100, top: 0, width: 200, height: 0 };
  // 50 of 200 shown pixels are a quarter of 1000. A height of 0 gives 0 rather than a division by
  // zero.
  expect(clientToRasterPoint({ x: 150, y: 0 }, shown, { width: 1000, height: 500 })).toEqual({ x: 250, y: 0 });
});
