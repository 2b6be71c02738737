/*
 * Builds documents from a seed for tests that need varied but repeatable input. One generator
 * feeds the picture, the selections and the layers, so the order of the draws is part of the
 * result: an added or removed draw changes everything after it. The engine and the document are
 * filled side by side and joined by layer ids.
 */
import { createPersonalCanvasDocument } from '../../../../renderer/personal-canvas/engine/document/createPersonalCanvasDocument.ts';
import type {
  PersonalCanvasBlendMode,
  PersonalCanvasDocument,
  PersonalCanvasLayer,
} from '../../../../renderer/personal-canvas/engine/document/PersonalCanvasDocument.ts';
import {
  createAdjustmentLayer,
  createRepairLayer,
} from '../../../../renderer/personal-canvas/engine/document/personalCanvasLayers.ts';
import { PersonalCanvasRasterEngine } from '../../../../renderer/personal-canvas/engine/PersonalCanvasRasterEngine.ts';
import type { PersonalCanvasSelection } from '../../../../renderer/personal-canvas/engine/selections/PersonalCanvasSelection.ts';
import { createPicture, createRandom } from './createPicture.ts';

const blendModes: PersonalCanvasBlendMode[] = ['normal', 'multiply', 'screen', 'overlay', 'soft-light', 'difference'];

export function createSelection(width: number, height: number, random: () => number): PersonalCanvasSelection {
  // The box starts within the first 60% of each side and takes 40%, so it ends inside the picture.
  const box = { x: random() * width * 0.6, y: random() * height * 0.6, width: width * 0.4, height: height * 0.4 };
  const edge = { feather: random() < 0.3 ? 0 : random() * 12, inverted: random() < 0.3 };
  const kind = Math.floor(random() * 4);
  if (kind === 0) return { type: 'rectangle', ...box, ...edge };
  if (kind === 1) return { type: 'ellipse', ...box, ...edge };
  if (kind === 2) {
    const points = Array.from({ length: 6 }, () => ({ x: random() * width, y: random() * height }));
    return { type: 'lasso', points, ...edge };
  }
  // One run for each row of the box, with at least one pixel, which gives a ragged right edge.
  const runs = Array.from({ length: Math.floor(box.height) }, (_, row) => ({
    x: Math.floor(box.x),
    y: Math.floor(box.y) + row,
    width: 1 + Math.floor(random() * box.width),
  }));
  return { type: 'pixels', runs, ...edge };
}

/** An open document with painted layers, masks, blend modes and adjustments. */
export function openRandomDocument(seed: number, width: number, height: number, proxySide: number) {
  const random = createRandom(seed);
  const engine = new PersonalCanvasRasterEngine(createPicture(width, height, random), proxySide);
  const document: PersonalCanvasDocument = createPersonalCanvasDocument('project', width, height);
  const [original, repair] = document.layers as [PersonalCanvasLayer, PersonalCanvasLayer];
  // The original shows the engine's reduced picture, while the repair layer starts empty.
  engine.setRaster(original.id, engine.proxy);
  engine.createEmptyRaster(repair.id);

  for (let count = 0; count < 4; count += 1) {
    // The same selection limits an adjustment or serves as the mask of a painted layer; null
    // leaves the layer unlimited.
    const selection = random() < 0.7 ? createSelection(width, height, random) : null;
    const opacity = random() < 0.5 ? 1 : random();
    if (random() < 0.5) {
      const layer = createAdjustmentLayer('', selection);
      layer.adjustments.exposure = random() - 0.5;
      layer.adjustments.contrast = random() * 40 - 20;
      layer.adjustments.saturation = random() * 100 - 50;
      layer.adjustments.sharpness = random() < 0.5 ? 0 : random() * 100;
      document.layers.push({ ...layer, opacity });
    } else {
      const layer = createRepairLayer();
      engine.createEmptyRaster(layer.id);
      // For 200 × 100 this is 100 × 50 at 20, 30. Pictures need at least 39 × 59 for it to lie
      // inside.
      const rect = { x: 20, y: 30, width: Math.floor(width / 2), height: Math.floor(height / 2) };
      // The pixels go in at full resolution first; the proxy is then brought up to date from that
      // region, or it would still show the empty layer.
      engine.writeFullResolutionLayerRegion(layer.id, rect, createPicture(rect.width, rect.height, random, 180), 64);
      engine.syncProxyFromFullResolutionRegion(layer.id, rect);
      const blendMode = blendModes[Math.floor(random() * blendModes.length)];
      document.layers.push({ ...layer, opacity, blendMode, mask: selection });
    }
  }
  // The generator is returned in its current state, so a caller's further draws continue the same
  // repeatable sequence.
  return { engine, document, random, repairId: repair.id };
}
