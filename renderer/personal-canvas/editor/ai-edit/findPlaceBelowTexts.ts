import type { CanvasAiEditAttachment } from '../../../../shared/records/canvas.ts';
import type { PersonalCanvasDocument, PersonalCanvasLayer } from '../../engine/document/PersonalCanvasDocument.ts';
import { hasCustomAdjustments } from '../../engine/layers/psdLayers.ts';

/**
 * Where a result goes that was made from one picture alone: the texts and pictures laid over that one, and how it was
 * adjusted, are not in it, and would vanish behind it. Undefined for the top.
 */
export function findPlaceBelowTexts(
  { layers }: PersonalCanvasDocument,
  { inputScope, targetLayerId }: CanvasAiEditAttachment,
): number | undefined {
  const target = layers.findIndex(({ id }) => id === targetLayerId);
  if (inputScope !== 'selected-image' || target === -1) return undefined;
  const nextPicture = layers.findIndex(({ kind }, index) => index > target && kind === 'image');
  const own = layers.slice(0, nextPicture === -1 ? undefined : nextPicture);
  const covered = own.findLastIndex(({ kind }, index) => index === target || kind === 'raster');
  const place = layers.findIndex((layer, index) => index > covered && isMissingInResult(layer));
  return place === -1 ? undefined : place;
}

const isMissingInResult = (layer: PersonalCanvasLayer): boolean =>
  layer.kind === 'adjustment' ? hasCustomAdjustments(layer.adjustments) : layer.kind !== 'raster';
