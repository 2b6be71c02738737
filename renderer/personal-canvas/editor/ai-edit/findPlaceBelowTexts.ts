import type { CanvasAiEditAttachment } from '../../../../shared/records/canvas.ts';
import type {
  ImageLayer,
  PersonalCanvasDocument,
  PersonalCanvasLayer,
} from '../../engine/document/PersonalCanvasDocument.ts';
import type { DocumentRenderer } from '../../engine/DocumentRenderer.ts';
import { hasCustomAdjustments } from '../../engine/layers/psdLayers.ts';
import { listStrokeLayers } from '../listStrokeLayers.ts';

/**
 * Where a result goes that was made from one picture alone: the texts and pictures laid over that one, and how it was
 * adjusted, are not in it, and would vanish behind it. What would hide the whole result, as a former one does, is
 * covered. Undefined for the top.
 */
export function findPlaceBelowTexts(
  document: PersonalCanvasDocument,
  { inputScope, targetLayerId }: CanvasAiEditAttachment,
  result: ImageLayer,
  engine: DocumentRenderer,
): number | undefined {
  const { layers } = document;
  const target = layers.find(({ id }) => id === targetLayerId);
  if (inputScope !== 'selected-image' || !target) return undefined;
  const covered = Math.max(
    layers.indexOf(listStrokeLayers(document, target.id).at(-1) ?? target),
    layers.findLastIndex((layer) => hides(layer, result, document, engine)),
  );
  const place = layers.findIndex((layer, index) => index > covered && isMissingInResult(layer));
  return place === -1 ? undefined : place;
}

const isMissingInResult = (layer: PersonalCanvasLayer): boolean =>
  layer.kind === 'adjustment' ? hasCustomAdjustments(layer.adjustments) : layer.kind !== 'raster';

/** But for a narrow edge: models answer in slightly different proportions. */
function hides(
  layer: PersonalCanvasLayer,
  result: ImageLayer,
  document: PersonalCanvasDocument,
  engine: DocumentRenderer,
): boolean {
  if (layer.kind !== 'image' || !layer.visible || layer.opacity < 1 || layer.blendMode !== 'normal') return false;
  const [above, below] = [layer, result].map((picture) => engine.renderLayer(document, picture)?.data);
  if (!above || !below) return false;
  let [hidden, seen] = [0, 0];
  for (let alpha = 3; alpha < below.length; alpha += 4) {
    if (below[alpha] !== 255) continue;
    if (above[alpha] === 255) hidden += 1;
    else seen += 1;
  }
  return seen < hidden / 20;
}
