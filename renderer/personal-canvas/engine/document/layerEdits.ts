/*
 * Edits the layer stack of a document in place: adding, deleting, reordering and merging layers,
 * and updating text and images. Layers are found by id, and an unknown id changes nothing. The
 * original layer is kept from being deleted, moved or merged. Both update functions send their new
 * box through placeLayer, which settles rotation, size and position together before anything is
 * written to the layer.
 */
import { clamp } from '../../../../shared/clamp.ts';
import { setLayerRotation } from '../geometry/layerGeometry.ts';
import { findOutline, pictureCorners, sameCorners } from '../geometry/perspective.ts';
import type {
  ImageLayer,
  PersonalCanvasDocument,
  PersonalCanvasLayer,
  RasterLayer,
  TextLayer,
} from './PersonalCanvasDocument.ts';

// Each edit changes the document in place, and leaves it as it is when the layer does not allow the edit.

export const isOriginalLayer = (layer: PersonalCanvasLayer): layer is RasterLayer & { role: 'original' } =>
  layer.kind === 'raster' && layer.role === 'original';

/**
 * Without an index, Infinity is clamped to the length and the layer lands on top.
 */
export function addLayer(document: PersonalCanvasDocument, layer: PersonalCanvasLayer, index = Infinity): void {
  document.layers.splice(clamp(index, 0, document.layers.length), 0, layer);
  document.activeLayerId = layer.id;
}

export function deleteLayer(document: PersonalCanvasDocument, layerId: string): void {
  const index = document.layers.findIndex((layer) => layer.id === layerId);
  const layer = document.layers[index];
  if (!layer || layer.locked || isOriginalLayer(layer)) return;
  document.layers.splice(index, 1);
  // The layer below becomes active. When the bottom one goes, the layer that slid into index 0
  // does, and an emptied stack leaves an empty id.
  if (document.activeLayerId === layerId) document.activeLayerId = document.layers[Math.max(0, index - 1)]?.id ?? '';
}

/** Deletes the layer, or hides the original, which can't be deleted. */
export function putAside(document: PersonalCanvasDocument, layerId: string): void {
  const layer = document.layers.find(({ id }) => id === layerId);
  if (layer && isOriginalLayer(layer)) layer.visible = false;
  else deleteLayer(document, layerId);
}

export function reorderLayer(document: PersonalCanvasDocument, layerId: string, toIndex: number): void {
  const index = document.layers.findIndex((layer) => layer.id === layerId);
  const layer = document.layers[index];
  if (!layer || isOriginalLayer(layer)) return;
  document.layers.splice(index, 1);
  // Counted after the removal, so both this and toIndex refer to the list without the moved layer.
  // With the original at 0, a toIndex of 0 becomes 1; with no original, findIndex gives -1 and the
  // lowest place is 0.
  const lowest = document.layers.findIndex(isOriginalLayer) + 1;
  document.layers.splice(clamp(toIndex, lowest, document.layers.length), 0, layer);
}

/** Puts one layer in the place of the visible ones, or of those among them that are listed. */
export function mergeVisibleLayers(
  document: PersonalCanvasDocument,
  replacement: PersonalCanvasLayer,
  layerIds?: readonly string[],
): void {
  const isChosen = (layer: PersonalCanvasLayer): boolean =>
    layer.visible && !isOriginalLayer(layer) && (layerIds?.includes(layer.id) ?? true);
  // No layer below this index is filtered out, so it still marks the right place afterwards.
  const lowest = document.layers.findIndex(isChosen);
  if (lowest < 0) return;
  document.layers = document.layers.filter((layer) => !isChosen(layer));
  addLayer(document, replacement, lowest);
}

export function updateTextLayer(document: PersonalCanvasDocument, layerId: string, updates: Partial<TextLayer>): void {
  const layer = document.layers.find(({ id }) => id === layerId);
  if (layer?.kind !== 'text' || layer.locked) return;
  const fontSize = clamp(pickFinite(updates.fontSize, layer.fontSize), 12, 400);
  // The order counts: the placed box overrides the raw numbers in the updates, and the last object
  // keeps them from changing kind and role or passing the font size bounds.
  Object.assign(layer, updates, placeLayer(document, layer, updates), { fontSize, kind: 'text', role: 'text' });
}

/** The picture takes the given painted layers along. */
export function updateImageLayer(
  document: PersonalCanvasDocument,
  layerId: string,
  updates: Partial<ImageLayer>,
  strokeIds: readonly string[] = [],
): void {
  const layer = document.layers.find(({ id }) => id === layerId);
  if (layer?.kind !== 'image' || layer.locked) return;
  // Must be read before the assignment below, which overwrites the layer's box.
  const before = pictureCorners(layer);
  Object.assign(layer, updates, placeLayer(document, layer, updates), { kind: 'image', role: 'overlay' });
  if (!layer.perspective) delete layer.perspective;
  const to = pictureCorners(layer);
  for (const strokes of document.layers) {
    if (strokes.kind !== 'raster' || !strokeIds.includes(strokes.id)) continue;
    // An earlier `from` is kept, so repeated moves stay one mapping from where the strokes were
    // painted to where the picture is now. Once the two match, the entry is dropped.
    const from = strokes.carried?.from ?? before;
    if (sameCorners(from, to)) delete strokes.carried;
    else strokes.carried = { from, to };
  }
}

const reachableMargin = 24;

/** Turns about the centre, and keeps a part of the layer over the document so that it can be caught again. */
function placeLayer(
  document: PersonalCanvasDocument,
  layer: TextLayer | ImageLayer,
  updates: Partial<TextLayer | ImageLayer>,
) {
  const rotation = Number.isFinite(updates.rotation) ? normalizeRotation(updates.rotation!) : layer.rotation;
  // Turning about the centre shifts the top left corner, so x and y come from the turned box
  // unless the updates set them.
  const pivot = rotation === layer.rotation ? layer : setLayerRotation(layer, rotation);
  const width = clamp(pickFinite(updates.width, layer.width), 1, document.width * 8);
  const height = clamp(pickFinite(updates.height, layer.height), 1, document.height * 8);
  const box = { x: pickFinite(updates.x, pivot.x), y: pickFinite(updates.y, pivot.y), width, height, rotation };
  const outline = findOutline(box);
  // Gives the shift, not the new position, because the outline of a turned box starts elsewhere
  // than its corner. In a document 1000 wide, an outline 200 wide at -300 may go no lower than
  // -176, so it shifts by 124.
  const findWayBack = (position: number, size: number, documentSize: number): number => {
    const kept = Math.min(reachableMargin, size);
    return clamp(position, kept - size, Math.max(0, documentSize - kept)) - position;
  };
  return {
    ...box,
    x: box.x + findWayBack(outline.x, outline.width, document.width),
    y: box.y + findWayBack(outline.y, outline.height, document.height),
  };
}

/** The same turn as an angle from -180 up to, but not including, 180. */
const normalizeRotation = (degrees: number): number => ((((degrees + 180) % 360) + 360) % 360) - 180;

const pickFinite = (value: number | undefined, otherwise: number): number =>
  Number.isFinite(value) ? value! : otherwise;
