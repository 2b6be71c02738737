/*
 * Foretells the size of an AI result and what to warn about before the edit runs. The quote's
 * ratio is fitted twice: into the sent size, for the pixels that come back, and into the crop, for
 * the part of the document they can cover.
 */
import type { CanvasSize } from '../../engine/document/PersonalCanvasDocument.ts';
import { fitRectToAspect } from './fitRectToAspect.ts';
import type { PendingAiEditQuote } from './PendingAiEditQuote.ts';

/** What will come back: the picture that is sent, cut to the ratio. The warnings say where it falls short of its place. */
export function foreseeAiResult({
  quote,
  sentSize,
  attachment: { crop },
}: Pick<PendingAiEditQuote, 'quote' | 'sentSize' | 'attachment'>): { size: CanvasSize; warnings: string[] } {
  const [width, height] = quote.aspectRatio.split(':').map(Number) as [number, number];
  const cut = fitRectToAspect({ x: 0, y: 0, ...sentSize }, width, height);
  const size = { width: Math.round(cut.width), height: Math.round(cut.height) };
  const warnings: string[] = [];
  if (sentSize.width < crop.width) {
    warnings.push(`图片太大，只能缩小后发送；结果会比原来的 ${crop.width} × ${crop.height} 模糊。`);
  }
  const place = fitRectToAspect(crop, width, height);
  const [beside, above] = [place.x - crop.x, place.y - crop.y].map(Math.round) as [number, number];
  // If the fit is 800 wide and centred in a crop of 1000 × 800, beside is 100 and above 0, so the
  // sum is the strip lost at each side.
  if (beside + above > 0) {
    const edges = `${beside > 0 ? '左右' : '上下'}两边各约 ${beside + above}px`;
    warnings.push(`结果是 ${quote.aspectRatio}，不含图片${edges}：加入画布时那里仍是旧内容，替换后留空。`);
  }
  return { size, warnings };
}
