/*
 * Opens random documents from fixed seeds and checks that the engine's ways of producing pixels
 * agree: tiles with the whole picture, the proxy composite with the full-resolution render, and
 * layer pixels after undo and redo with those recorded earlier. Most checks compare digests, so a
 * single differing byte fails them; only the smaller proxy is held to a tolerance. The stroke
 * tests render a source first, then begin, continue and end a stroke on the layer behind repairId,
 * and apply the resulting history command in both directions. The last argument of
 * openRandomDocument bounds the proxy, so 75 makes it half of a 150 by 130 picture and 1536 leaves
 * it at full size.
 */
import { describe, expect, test } from 'vitest';
import { listGridTiles } from '../../../../renderer/personal-canvas/engine/geometry/listGridTiles.ts';
import { historyCommandCost } from '../../../../renderer/personal-canvas/engine/history/HistoryCommand.ts';
import { keepTouchedPixels } from '../../../../renderer/personal-canvas/engine/history/keepTouchedPixels.ts';
import { pasteRasterRegion, wholeRect } from '../../../../renderer/personal-canvas/engine/pixels/rasterRegions.ts';
import type { StrokeTool } from '../../../../renderer/personal-canvas/engine/brushes/strokeEffects.ts';
import { digest } from './digest.ts';
import { openRandomDocument } from './randomDocuments.ts';

const seeds = Array.from({ length: 12 }, (_, seed) => seed);

type Opened = ReturnType<typeof openRandomDocument>;

test('a picture drawn tile by tile is the picture drawn whole', () => {
  for (const seed of seeds) {
    const { engine, document } = openRandomDocument(seed, 150, 130, 75);
    const whole = engine.renderFullResolution(document);
    // The copy starts from zeroed bytes, so a pixel that no tile covers stays transparent black
    // and changes the digest wherever the picture has something else there.
    const tiled = { ...whole, data: new Uint8ClampedArray(whole.data.length) };
    // Neither 150 nor 130 is a multiple of 64, so the grid does not end flush with the right and
    // bottom borders.
    for (const tile of listGridTiles(wholeRect(whole), 64, whole.width, whole.height)) {
      pasteRasterRegion(tiled, wholeRect(whole), engine.renderFullResolutionRegion(document, tile), tile);
    }
    expect(digest(tiled), `seed ${seed}`).toBe(digest(whole));
  }
});

describe('what the screen shows is what the export gives', () => {
  test('byte by byte where the proxy is as large as the picture', () => {
    for (const seed of seeds) {
      const { engine, document } = openRandomDocument(seed, 110, 90, 1536);
      const exported = engine.renderFullResolution(document);
      expect(digest(engine.renderComposite(document)), `seed ${seed}`).toBe(digest(exported));
    }
  });

  test('also after each of many edits, on whichever layer', () => {
    for (const seed of seeds) {
      const { engine, document, random } = openRandomDocument(seed, 110, 90, 1536);
      for (let edit = 0; edit < 6; edit += 1) {
        const layer = document.layers[Math.floor(random() * document.layers.length)]!;
        // The layer is changed in place, on the same document object and without a history
        // command, so both renders have to notice a new value by themselves. The values 0 and 1
        // test the ends of the range, and 1 is what the layer keeps for the next edit.
        for (const value of [random(), random(), 0, 1]) {
          if (layer.kind === 'adjustment') layer.adjustments.exposure = value;
          else layer.opacity = value;
          const exported = engine.renderFullResolution(document);
          expect(digest(engine.renderComposite(document)), `seed ${seed}, edit ${edit}`).toBe(digest(exported));
        }
      }
    }
  });

  test('as closely as its size allows where it is smaller', () => {
    for (const seed of seeds) {
      const { engine, document } = openRandomDocument(seed, 150, 130, 75);
      // Sharpening depends on neighbouring pixels, which lie further apart in the picture when the
      // proxy is smaller, so it is switched off before two sizes are compared.
      for (const layer of document.layers) if (layer.kind === 'adjustment') layer.adjustments.sharpness = 0;
      const shown = engine.renderComposite(document);
      const exported = engine.renderFullResolution(document);
      let difference = 0;
      for (let y = 0; y < shown.height; y += 1) {
        for (let x = 0; x < shown.width * 4; x += 4) {
          // Here x counts bytes, not pixels, and the export is twice as large. For x = 12, the
          // proxy pixel in column 3, the offset 2 * x = 24 is column 6 of the export, on row 2 *
          // y. Only the red byte is compared.
          const near = exported.data[2 * y * exported.width * 4 + 2 * x]!;
          difference += Math.abs(shown.data[y * shown.width * 4 + x]! - near);
        }
      }
      expect(difference / (shown.width * shown.height), `seed ${seed}`).toBeLessThan(6);
    }
  });
});

const tools: StrokeTool[] = ['repair', 'clone', 'blur', 'sharpen', 'smart-eraser'];

/**
 * Paints one straight stroke between random proxy points and returns what endStroke gives, which
 * the caller allows to be missing. The source is rendered before the stroke begins, so the tool
 * reads the picture as it was. Random numbers are drawn in the order size, anchor, start, end;
 * changing that order changes the stroke a seed stands for.
 */
function drawStroke({ engine, document, random, repairId }: Opened, tool: StrokeTool) {
  const { width, height } = engine.proxy;
  const pickPoint = () => ({ x: random() * width, y: random() * height });
  const source = engine.renderComposite(document);
  const options = { tool, size: 3 + random() * 12, hardness: 60, opacity: 80, source, sampleAnchor: pickPoint() };
  engine.beginStroke(repairId, pickPoint(), options);
  engine.continueStroke(pickPoint());
  return engine.endStroke(document);
}

test.each([1536, 700])('a long stroke costs what it touches, and comes back whole (proxy of %i)', (proxySide) => {
  const opened = openRandomDocument(1, 1400, 1000, proxySide);
  const { engine, document, repairId } = opened;
  const { width, height } = engine.proxy;
  const options = {
    tool: 'clone',
    size: 8,
    hardness: 60,
    opacity: 80,
    source: engine.renderComposite(document),
  } as const;
  const before = readLayer(opened);
  engine.beginStroke(repairId, { x: 5, y: 5 }, { ...options, sampleAnchor: { x: 40, y: 9 } });
  // The two legs span nearly the whole proxy, while a stroke of size 8 touches only a narrow band
  // of it. That gap is what lets the trimmed command cost less than a third of the full one.
  engine.continueStroke({ x: width - 5, y: height / 2 });
  engine.continueStroke({ x: 5, y: height - 5 });
  const whole = engine.endStroke(document)!;
  const command = keepTouchedPixels(whole);
  // Read before the undo, because the redo below has to arrive at these same pixels.
  const after = readLayer(opened);
  expect(historyCommandCost(command)).toBeLessThan(historyCommandCost(whole) / 3);
  engine.applyHistoryCommand(command, 'undo');
  expect(readLayer(opened)).toEqual(before);
  engine.applyHistoryCommand(command, 'redo');
  expect(readLayer(opened)).toEqual(after);
});

/** The layer's pixels in both resolutions. */
const readLayer = ({ engine, repairId }: Opened) => ({
  proxy: digest(engine.getRaster(repairId)!),
  full: digest(engine.getFullResolutionLayerRegion(repairId, wholeRect(engine.fullResolution))),
});

test.each([
  ['smaller than the picture', 75],
  ['not an even part of the picture', 57],
  ['as large as the picture', 1536],
])('undo and redo bring back the same bytes when the proxy is %s', (_, proxySide) => {
  for (const seed of seeds.slice(0, 5)) {
    const opened = openRandomDocument(seed, 150, 130, proxySide);
    // Holds one state more than there are commands: states[i] is the layer before command i and
    // states[i + 1] the layer after it. Undoing command 2 therefore leads to states[2], and
    // redoing it to states[3].
    const states = [readLayer(opened)];
    const commands = tools.flatMap((tool) => {
      const command = drawStroke(opened, tool);
      states.push(readLayer(opened));
      return command ?? [];
    });
    // A stroke without a command is dropped by flatMap but still adds a state, which would shift
    // the indices below. This check rules that out.
    expect(commands).toHaveLength(tools.length);
    // The strokes may overlap, so they are undone from the newest to the oldest; another order
    // could put older pixels over newer ones.
    for (const [index, command] of [...commands.entries()].toReversed()) {
      opened.engine.applyHistoryCommand(command, 'undo');
      expect(readLayer(opened), `seed ${seed}, undo ${index}`).toEqual(states[index]);
    }
    for (const [index, command] of commands.entries()) {
      opened.engine.applyHistoryCommand(command, 'redo');
      expect(readLayer(opened), `seed ${seed}, redo ${index}`).toEqual(states[index + 1]);
    }
  }
});
