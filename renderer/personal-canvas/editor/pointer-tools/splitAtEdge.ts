import type { ImageLayer, PersonalCanvasDocument } from '../../engine/document/PersonalCanvasDocument.ts';
import {
  listPatches,
  type RasterPatch,
  type RasterPatchCommand,
  withPatches,
} from '../../engine/history/HistoryCommand.ts';
import type { PersonalCanvasRasterEngine } from '../../engine/PersonalCanvasRasterEngine.ts';
import { compositeLayers } from '../../engine/pixels/compositeLayers.ts';
import { createRaster, type RasterImage } from '../../engine/pixels/RasterImage.ts';
import { rasterHasContent } from '../../engine/pixels/rasterRegions.ts';

/** Up to here a soft shadow hardly darkens what is repaired through it. */
export const faintAlpha = 26;

/**
 * Puts what a stroke over a picture has painted beside it into a layer below the picture, which may be moved or deleted
 * later. The layer is only asked for when there is anything for it.
 */
export function splitAtEdge(
  stroke: RasterPatchCommand,
  picture: ImageLayer,
  document: PersonalCanvasDocument,
  engine: PersonalCanvasRasterEngine,
  findLayerBelow: () => string | null,
): RasterPatch[] {
  const parts = listPatches(stroke).map((patch) => {
    const outline = engine.renderLayerRegion(document, picture, patch.rect);
    return { patch, ...splitPixels(patch, outline) };
  });
  const layerId = parts.some(({ beside }) => rasterHasContent(beside)) ? findLayerBelow() : null;
  if (!layerId) return listPatches(stroke);
  const patches = parts.flatMap(({ patch, onPicture, beside }): RasterPatch[] => {
    const own = { ...patch, after: onPicture };
    if (!rasterHasContent(beside)) return [own];
    const below = engine.getFullResolutionLayerRegion(layerId, patch.rect);
    const after = compositeLayers([{ image: below }, { image: beside }]).data;
    return [own, { ...patch, layerId, before: below.data, after }];
  });
  engine.applyRasterPatch(withPatches(stroke, patches), 'redo');
  return patches;
}

/** The picture's faint edge belongs to both sides. */
function splitPixels({ rect: { width, height }, before, after }: RasterPatch, outline: RasterImage | null) {
  const readPixels = (bytes: Uint8ClampedArray) => new Uint32Array(bytes.buffer, bytes.byteOffset, width * height);
  const [old, painted] = [readPixels(before), readPixels(after)];
  const onPicture = after.slice();
  const beside = createRaster(width, height, after.slice());
  const [kept, left] = [readPixels(onPicture), readPixels(beside.data)];
  for (let pixel = 0; pixel < old.length; pixel += 1) {
    const alpha = outline?.data[pixel * 4 + 3] ?? 0;
    if (alpha >= faintAlpha || painted[pixel] === old[pixel]) left[pixel] = 0;
    else if (alpha === 0 && old[pixel] === 0) kept[pixel] = 0;
  }
  return { onPicture, beside };
}
