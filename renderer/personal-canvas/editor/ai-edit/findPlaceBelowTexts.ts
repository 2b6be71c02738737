import type { CanvasAiEditAttachment } from '../../../../shared/records/canvas.ts';
import type { PersonalCanvasDocument, PersonalCanvasLayer } from '../../engine/document/PersonalCanvasDocument.ts';
import { hasCustomAdjustments } from '../../engine/layers/psdLayers.ts';
import { listStrokeLayers } from '../listStrokeLayers.ts';

/**
 * Where a result goes that was made from one picture alone: the texts and pictures laid over that one, and how it was
 * adjusted, are not in it, and would vanish behind it. Undefined for the top.
 */
export function findPlaceBelowTexts(
  document: PersonalCanvasDocument,
  { inputScope, targetLayerId }: CanvasAiEditAttachment,
): number | undefined {
  const { layers } = document;
  const target = layers.find(({ id }) => id === targetLayerId);
  if (inputScope !== 'selected-image' || !target) return undefined;
  const covered = layers.indexOf(listStrokeLayers(document, target.id).at(-1) ?? target);
  const place = layers.findIndex((layer, index) => index > covered && isMissingInResult(layer));
  return place === -1 ? undefined : place;
}

const isMissingInResult = (layer: PersonalCanvasLayer): boolean =>
  layer.kind === 'adjustment' ? hasCustomAdjustments(layer.adjustments) : layer.kind !== 'raster';
