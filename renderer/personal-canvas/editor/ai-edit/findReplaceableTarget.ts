import type { CanvasAiEditTask } from '../../../../shared/records/canvas.ts';
import { isOriginalLayer } from '../../engine/document/layerEdits.ts';
import type { PersonalCanvasDocument, PersonalCanvasLayer } from '../../engine/document/PersonalCanvasDocument.ts';

/** The layer that the picture was taken from, while the result can still take its place. */
export function findReplaceableTarget(
  { layers }: PersonalCanvasDocument,
  { attachment }: CanvasAiEditTask,
): PersonalCanvasLayer | null {
  const target = layers.find(({ id }) => id === attachment?.['targetLayerId']);
  if (!target) return null;
  const canReplace = target.kind === 'image' ? !target.locked : isOriginalLayer(target) && target.visible;
  return canReplace ? target : null;
}
