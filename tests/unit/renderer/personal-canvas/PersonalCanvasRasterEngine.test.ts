/*
 * Exercises the raster engine of the personal canvas: layer pixels, brush strokes and smart fills.
 * The engine holds a picture in full size and a proxy that may be smaller; strokes are given in
 * proxy pixels, while results are often checked in the full size. A stroke goes through begin,
 * optional continuing and an end, and the engine takes no second one until the first has ended or
 * been cancelled.
 */
import { describe, expect, test, vi } from 'vitest';
import type { StrokeOptions } from '../../../../renderer/personal-canvas/engine/brushes/ActiveStroke.ts';
import { createPersonalCanvasDocument } from '../../../../renderer/personal-canvas/engine/document/createPersonalCanvasDocument.ts';
import { createAdjustmentLayer } from '../../../../renderer/personal-canvas/engine/document/personalCanvasLayers.ts';
import { PersonalCanvasRasterEngine } from '../../../../renderer/personal-canvas/engine/PersonalCanvasRasterEngine.ts';
import type { RasterImage } from '../../../../renderer/personal-canvas/engine/pixels/RasterImage.ts';
import { createPicture, createRandom } from './createPicture.ts';
import { digest } from './digest.ts';

/** A document whose layers have the ids "original" and "repair". */
function open(width: number, height: number, proxySide?: number) {
  const picture = createPicture(width, height, createRandom(3));
  const engine = new PersonalCanvasRasterEngine(picture, proxySide);
  const document = createPersonalCanvasDocument('project', width, height);
  const [original, repair] = document.layers;
  Object.assign(original!, { id: 'original' });
  Object.assign(repair!, { id: 'repair' });
  // The pixels are registered under the ids set just above, so the two must agree. The original
  // shows the proxy, and the repair layer starts out transparent.
  engine.setRaster('original', engine.proxy);
  engine.createEmptyRaster('repair');
  const begin = (options: Partial<StrokeOptions> = {}) =>
    engine.beginStroke(
      'repair',
      { x: 20, y: 20 },
      { tool: 'repair', size: 12, hardness: 100, opacity: 100, ...options },
    );
  return { engine, document, picture, begin };
}

const firstTile = { x: 0, y: 0, width: 64, height: 64 };

describe('layer pixels', () => {
  test('a copy of the picture keeps its full size', () => {
    const { engine, picture } = open(150, 130, 75);
    engine.duplicateRaster('original', 'copy');
    // The proxy has only half the side length, so a copy made from it alone could not match the
    // digest of the picture.
    const copy = engine.getFullResolutionLayerRegion('copy', { x: 0, y: 0, width: 150, height: 130 });
    expect(digest(copy)).toBe(digest(picture));
    expect(() => engine.duplicateRaster('none', 'copy')).toThrow('Raster layer none has not been registered.');
  });

  test('a patch across tiles rewrites each of them whole', () => {
    const { engine } = open(150, 130, 75);
    const patch = createPicture(10, 10, createRandom(4));
    // The patch covers 59 to 68 in both directions and so crosses the tile border at 64 twice,
    // touching four tiles. Their keys are made of x, y, width and height.
    engine.writeFullResolutionLayerRegion('repair', { x: 59, y: 59, width: 10, height: 10 }, patch, 10);
    expect([...engine.fullResolutionTiles.get('repair')!.keys()]).toEqual([
      '0:0:64:64',
      '64:0:64:64',
      '0:64:64:64',
      '64:64:64:64',
    ]);
    expect(engine.getFullResolutionLayerRegion('repair', { x: 59, y: 59, width: 10, height: 10 })).toEqual(patch);
  });

  test('the proxy shows a hard edge without a dark outline', () => {
    const { engine } = open(400, 300, 200);
    // With a scale of 2, the left edge at 51 covers only half of proxy pixel 25, which spans 50
    // and 51.
    const rect = { x: 51, y: 51, width: 40, height: 30 }; // ends in the middle of proxy pixels
    const white = new Uint8ClampedArray(rect.width * rect.height * 4).fill(255);
    engine.writeFullResolutionLayerRegion('repair', rect, { ...rect, data: white });
    engine.syncProxyFromFullResolutionRegion('repair', rect);
    const { data } = engine.getRaster('repair')!;
    // Setting the two lowest bits of an index gives the alpha byte of the same pixel. Only colours
    // of visible pixels are kept; mixing white with transparent black would put darker values
    // among them.
    const colours = data.filter((_, index) => index % 4 < 3 && data[index | 3]! > 0);
    expect([...new Set(colours)]).toEqual([255]);
  });

  test('only tiles with content are saved, cut to the picture', () => {
    const { engine } = open(1000, 700, 500);
    expect(engine.getFullResolutionLayerTiles('repair')).toEqual([]);
    // Makes the last proxy pixel opaque, at 499 and 349. It belongs to the tile starting at 512
    // and 512, which is cut to 1000 - 512 = 488 by 700 - 512 = 188.
    engine.getRaster('repair')!.data[(349 * 500 + 499) * 4 + 3] = 255;
    const tiles = engine.getFullResolutionLayerTiles('repair');
    expect(tiles.map(({ x, y, width, height }) => [x, y, width, height])).toEqual([[512, 512, 488, 188]]);
    // The opaque original needs all of its two by two tiles.
    expect(engine.getFullResolutionLayerTiles('original')).toHaveLength(4);
  });

  test('a tile stored again lies over the others', () => {
    const { engine } = open(150, 130, 75);
    const [red, blue] = [1, 2].map((value) => ({ ...firstTile, data: new Uint8ClampedArray(64 * 64 * 4).fill(value) }));
    const shifted = { ...firstTile, x: 10 };
    engine.setFullResolutionTile('repair', firstTile, red!);
    engine.setFullResolutionTile('repair', shifted, blue!);
    // Storing red again must bring it to the top. Setting an existing key of a Map leaves it in
    // its old place, which would keep blue above it.
    engine.setFullResolutionTile('repair', firstTile, red!);
    // The region starts at x = 60. Red reaches to 63, which gives four pixels or 16 bytes of 1,
    // and the fifth pixel comes from the blue tile.
    expect(
      engine.getFullResolutionLayerRegion('repair', { ...firstTile, x: 60, width: 10 }).data.subarray(0, 20),
    ).toEqual(Uint8ClampedArray.from([...Array<number>(16).fill(1), ...Array<number>(4).fill(2)]));
  });

  test('a stroke on a small picture reaches the tiles that were loaded with it', () => {
    const { engine, document, begin } = open(100, 80);
    // An empty tile stands for one loaded with the document. If the stroke changed only the
    // raster, this tile would still be read and hide the stroke.
    engine.setFullResolutionTile('repair', firstTile, { ...firstTile, data: new Uint8ClampedArray(64 * 64 * 4) });
    begin();
    const command = engine.endStroke(document);
    expect(command?.patch).not.toHaveProperty('resolution');
    const saved = engine.getFullResolutionLayerRegion('repair', { x: 0, y: 0, width: 100, height: 80 });
    expect(saved).toEqual(engine.getRaster('repair'));
  });
});

describe('strokes', () => {
  test('one at a time, on a known layer, from a source of its size', () => {
    const { engine, document, begin } = open(100, 80);
    expect(engine.endStroke(document)).toBeNull();
    // The refused stroke must not occupy the engine, as the next begin has to succeed.
    expect(() => begin({ source: createPicture(5, 5, createRandom(1)) })).toThrow(
      'Stroke source dimensions must match the target layer.',
    );
    begin();
    expect(() => begin()).toThrow('A personal-canvas stroke is already active or being processed.');
    engine.cancelStroke();
    // A missing anchor is noticed only when the stroke ends, and the layer must then still be
    // empty.
    begin({ tool: 'clone' });
    expect(() => engine.endStroke(document)).toThrow('Clone stamp requires a sample anchor.');
    expect(engine.getRaster('repair')?.data.some(Boolean)).toBe(false);
  });

  test('are measured in document pixels where the picture is larger', () => {
    const { engine, document, begin } = open(400, 300, 153.6);
    begin({ size: 40 });
    const repair = engine.prepareFullResolutionStroke(engine.activeStroke!, document)!;
    // 40 × 400 / 153.6 is 104.17. With 0 digits, toBeCloseTo allows a deviation of less than half
    // a pixel, which leaves room for a proxy side in whole pixels.
    expect(repair.size).toBeCloseTo(104.17, 0);
    engine.cancelStroke();
    begin({ tool: 'smart-eraser', size: 4, patchRadius: 3 });
    const eraser = engine.prepareFullResolutionStroke(engine.activeStroke!, document)!;
    // The patch radius grows with the same scale, 3 × 2.6 = 7.8, rounded to 8. The context keeps a
    // wide margin around the target although the brush is only about 10 pixels wide.
    expect(eraser.patchRadius).toBe(8);
    expect(eraser.contextRect.width - eraser.targetRect.width).toBeGreaterThan(63);
  });

  test('leave out what lies above them, so that it does not count twice', () => {
    const { engine, document, picture, begin } = open(100, 80);
    document.layers.push(createAdjustmentLayer());
    const [adjustment] = document.layers.filter((layer) => layer.kind === 'adjustment');
    adjustment!.adjustments.exposure = 1;
    // The anchor equals the starting point, so the stamp copies each pixel onto itself. The result
    // must be the plain picture; a source already brightened by the adjustment layer would be
    // brightened again when that layer is applied.
    begin({ tool: 'clone', sampleAnchor: { x: 20, y: 20 } });
    engine.endStroke(document);
    const offset = (20 * 100 + 20) * 4;
    expect(engine.getRaster('repair')?.data.subarray(offset, offset + 4)).toEqual(
      picture.data.subarray(offset, offset + 4),
    );
  });

  test.each(['repair', 'smart-eraser', 'blur'] as const)(
    'with the tool "%s" add nothing beside a cut-out',
    async (tool) => {
      const { engine, document, begin } = open(100, 80);
      const { data } = engine.fullResolution as RasterImage;
      // Clears every column from 20 on, so the brush centred at x = 20 lies half on the cut-out
      // and half beside it.
      for (let pixel = 0; pixel < 8000; pixel += 1) if (pixel % 100 >= 20) data.fill(0, pixel * 4, pixel * 4 + 4);
      begin({ tool });
      await engine.endStrokeAsync(document);
      const painted = engine.getRaster('repair')!.data;
      const columns = [...new Uint8Array(8000).keys()]
        .filter((pixel) => painted[pixel * 4 + 3])
        .map((pixel) => pixel % 100);
      // Column 19 is the last one with content. The check also fails if nothing was painted, since
      // the maximum of no values is -Infinity.
      expect(Math.max(...columns)).toBe(19);
    },
  );

  test('the clone stamp looks only at its two places', () => {
    const { engine, document, picture, begin } = open(600, 400, 300);
    // At a scale of 2 the stroke lies at 40, 40 and the anchor at 560, 360 of the picture.
    begin({ tool: 'clone', size: 10, sampleAnchor: { x: 280, y: 180 } });
    const stroke = engine.prepareFullResolutionStroke(engine.activeStroke!, document)!;
    // The brush is 20 pixels wide there. A source spanning both places would be more than 500
    // wide, so this limit shows that only the surroundings of the anchor are read.
    expect(stroke.source.width).toBeLessThan(50);
    engine.endStroke(document);
    const copied = engine.getFullResolutionLayerRegion('repair', { x: 40, y: 40, width: 1, height: 1 });
    expect([...copied.data]).toEqual([...picture.data.subarray((360 * 600 + 560) * 4, (360 * 600 + 561) * 4)]);
  });
});

test('nothing is cloned from outside the picture', () => {
  const { engine, document, begin } = open(600, 400, 300);
  // The proxy is 300 wide, so this anchor lies far beyond the right edge and there are no pixels
  // to copy.
  begin({ tool: 'clone', sampleAnchor: { x: 900, y: 20 } });
  engine.endStroke(document);
  expect(engine.getFullResolutionLayerTiles('repair')).toEqual([]);
});

describe('a smart fill', () => {
  test('may take a small object that fills most of its surroundings', () => {
    const { engine, document, begin } = open(600, 400, 300);
    begin({ tool: 'smart-eraser', size: 8 });
    // Zigzags between x = 20 and x = 100 in steps smaller than the brush, which covers a solid
    // block. It fills most of its own surroundings but only about an eighth of the picture.
    for (let y = 20; y < 100; y += 4) engine.continueStroke({ x: y % 8 === 0 ? 20 : 100, y });
    expect(engine.endStroke(document)?.label).toBe('智能橡皮');
  });

  test('is thrown away when it is cancelled, and frees the engine', async () => {
    const { engine, document, begin } = open(100, 80);
    begin({ tool: 'smart-eraser' });
    // Not awaited, so that the engine is still busy when the next stroke is tried and the cancel
    // arrives.
    const fill = engine.endStrokeAsync(document);
    expect(() => begin()).toThrow('A personal-canvas stroke is already active or being processed.');
    engine.cancelPendingStroke();
    await expect(fill).rejects.toMatchObject({ name: 'PersonalCanvasOperationCancelledError' });
    expect(engine.isProcessingStroke()).toBe(false);
    expect(engine.getRaster('repair')?.data.some(Boolean)).toBe(false);
  });

  test('writes over the layer as it is when the fill returns', async () => {
    const { engine, document, begin } = open(150, 130, 75);
    // The stroke is centred at 40, 40 of the picture and about 24 wide, so it stays inside the
    // first tile, which is replaced below.
    begin({ tool: 'smart-eraser', opacity: 50 });
    const fill = engine.endStrokeAsync(document);
    const later = { ...firstTile, data: new Uint8ClampedArray(64 * 64 * 4).fill(255) };
    engine.setFullResolutionTile('repair', firstTile, later);
    const command = await fill;
    // The state to undo to must be the white tile written during the fill. Taken at the start of
    // the fill, it would be transparent, and undoing would wipe out the later change.
    expect(command?.patch.before.every((value) => value === 255)).toBe(true);
  });

  test('in the worker may take a quarter of the picture, and is cancelled once', async () => {
    // Must be in place before the fill starts, so that timers set by the engine run only when the
    // test advances them.
    vi.useFakeTimers();
    const { engine, document, begin } = open(150, 130, 75);
    // Stands in for a worker with just messages in and out; it answers nothing until the test
    // dispatches an event.
    const worker = Object.assign(new EventTarget(), {
      postMessage: vi.fn<(message: Record<string, unknown>) => void>(),
    });
    begin({ tool: 'smart-eraser', smartFillMode: 'texture' });
    const fill = engine.endStrokeAsync(document, { worker: worker as unknown as Worker });
    engine.cancelPendingStroke();
    // Gives a repeated cancel the time to show up among the posted messages.
    vi.advanceTimersByTime(100);
    vi.useRealTimers();
    const [request] = worker.postMessage.mock.calls[0]!;
    // A quarter of the picture is 150 × 130 / 4 = 4875 pixels.
    expect(request).toMatchObject({
      type: 'smart-fill',
      mode: 'texture',
      options: { maxPixels: 4875, maxImageFraction: 1 },
    });
    expect(worker.postMessage.mock.calls.slice(1)).toEqual([
      [expect.objectContaining({ type: 'cancel', targetId: request['id'] })],
    ]);
    // The answer carries the id of the request, by which the engine matches it to the waiting
    // fill.
    worker.dispatchEvent(new MessageEvent('message', { data: { id: request['id'], type: 'cancelled' } }));
    await expect(fill).rejects.toMatchObject({ name: 'PersonalCanvasOperationCancelledError' });
  });
});
