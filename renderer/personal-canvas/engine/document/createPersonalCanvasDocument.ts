/*
 * Builds the starting document: a locked original at the bottom, an active repair layer above it
 * and a global adjustment layer on top. Sizes outside the limits throw before any layer is made.
 */
import type { PersonalCanvasDocument, PersonalCanvasDocumentSource } from './PersonalCanvasDocument.ts';
import { createAdjustmentLayer, createRasterLayer, createRepairLayer } from './personalCanvasLayers.ts';
import { assertPersonalCanvasSize, fitProxySize } from './personalCanvasLimits.ts';

export function createPersonalCanvasDocument(
  projectId: string,
  width: number,
  height: number,
  source: PersonalCanvasDocumentSource | null = null,
): PersonalCanvasDocument {
  assertPersonalCanvasSize(width, height);
  // A picture of 4000 by 3000 gets a proxy of 1536 by 1152.
  const proxy = fitProxySize(width, height);
  const original = createRasterLayer('original', '原始图片', true);
  const repair = createRepairLayer();
  return {
    projectId,
    width,
    height,
    proxyWidth: proxy.width,
    proxyHeight: proxy.height,
    layers: [original, repair, createAdjustmentLayer()],
    activeLayerId: repair.id,
    selection: null,
    cropRect: null,
    source: source && { ...source },
    revision: 0,
  };
}
