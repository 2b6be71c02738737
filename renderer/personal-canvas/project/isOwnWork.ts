import { sameAssetPath } from '../../../shared/assetPathIdentity.ts';
import type { PersonalCanvasLayer } from '../engine/document/PersonalCanvasDocument.ts';

/** Whether the layer holds something that was laid over the project's picture, and is worth opening without it. */
export function isOwnWork(layer: PersonalCanvasLayer, picturePath = ''): boolean {
  if (layer.kind === 'raster') return Boolean(layer.tiles?.length);
  return layer.kind === 'text' || (layer.kind === 'image' && !sameAssetPath(layer.sourcePath, picturePath));
}
