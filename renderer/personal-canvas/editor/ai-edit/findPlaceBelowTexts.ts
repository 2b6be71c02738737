import type { CanvasAiEditAttachment, CanvasAiEditTask } from '../../../../shared/records/canvas.ts';
import type {
  ImageLayer,
  PersonalCanvasDocument,
  PersonalCanvasLayer,
} from '../../engine/document/PersonalCanvasDocument.ts';
import type { DocumentRenderer } from '../../engine/DocumentRenderer.ts';
import { pictureCorners, sameCorners } from '../../engine/geometry/perspective.ts';
import { hasCustomAdjustments } from '../../engine/layers/psdLayers.ts';
import { listStrokeLayers } from '../listStrokeLayers.ts';

/**
 * Where a result goes that was made from one picture alone: the texts and pictures laid over that one, and how it was
 * adjusted, are not in it, and would vanish behind it. What would hide the whole result, as a former one does, is
 * covered. Once the picture has been replaced, a former result stands for it, or else what lies in the very same place.
 * Undefined for the top.
 */
export function findPlaceBelowTexts(
  document: PersonalCanvasDocument,
  { inputScope, targetLayerId }: CanvasAiEditAttachment,
  result: ImageLayer,
  engine: DocumentRenderer,
  tasks: readonly CanvasAiEditTask[],
): number | undefined {
  const { layers } = document;
  if (inputScope !== 'selected-image') return undefined;
  const formerPaths = tasks
    .filter(({ attachment }) => attachment?.targetLayerId === targetLayerId)
    .map((task) => task.result?.imagePath);
  const isFormer = (layer: PersonalCanvasLayer): layer is ImageLayer =>
    layer.kind === 'image' && formerPaths.includes(layer.sourcePath);
  const liesThere = (layer: PersonalCanvasLayer): boolean =>
    layer.kind === 'image' && sameCorners(pictureCorners(layer), pictureCorners(result));
  const target = layers.find(({ id }) => id === targetLayerId) ?? layers.find(isFormer) ?? layers.findLast(liesThere);
  if (!target) return undefined;
  const covered = Math.max(
    layers.indexOf(listStrokeLayers(document, target.id).at(-1) ?? target),
    layers.findLastIndex(
      (layer) => hides(layer, result, document, engine) || (isFormer(layer) && liesThere(layer)), // a cut-out hides less
    ),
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
