import type { CanvasAiEditAttachment } from '../../../../shared/records/canvas.ts';
import type { PersonalCanvasDocument } from '../../engine/document/PersonalCanvasDocument.ts';

/**
 * Where a result goes that was made from one picture alone: the texts and pictures laid over that one are not in it, and
 * would vanish behind it. Undefined for the top.
 */
export function findPlaceBelowTexts(
  { layers }: PersonalCanvasDocument,
  { inputScope, targetLayerId }: CanvasAiEditAttachment,
): number | undefined {
  if (inputScope !== 'selected-image' || !layers.some(({ id }) => id === targetLayerId)) return undefined;
  const covered = layers.findLastIndex(({ id, kind }) => id === targetLayerId || kind === 'raster');
  const place = layers.findIndex(({ kind }, index) => index > covered && (kind === 'text' || kind === 'image'));
  return place === -1 ? undefined : place;
}
