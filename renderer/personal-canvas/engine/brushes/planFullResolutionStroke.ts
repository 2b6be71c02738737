import type { ActiveStroke } from './ActiveStroke.ts';
import type { CanvasPoint, CanvasRect, CanvasSize } from '../document/PersonalCanvasDocument.ts';
import { growRect, isEmptyRect, scaleRect } from '../geometry/rects.ts';

/** Where a stroke drawn on the proxy lies in the document, and how large its measures are there. */
interface FullResolutionStrokePlan {
  /** What the stroke may change. */
  targetRect: CanvasRect;
  /** What is painted on: the target and the surroundings that the effect needs. */
  contextRect: CanvasRect;
  /** What the effect is computed from; for the clone stamp the sampled place, otherwise the context. */
  sourceRect: CanvasRect;
  points: CanvasPoint[];
  size: number;
  radius?: number;
  patchRadius?: number;
  sampleAnchor?: CanvasPoint;
}

export function planFullResolutionStroke(
  { dirtyRect, points, options }: ActiveStroke,
  document: CanvasSize,
  proxy: CanvasSize,
): FullResolutionStrokePlan | null {
  if (!dirtyRect) return null;
  const scaleX = document.width / proxy.width;
  const scaleY = document.height / proxy.height;
  const scale = Math.max(scaleX, scaleY);
  const toDocument = ({ x, y }: CanvasPoint): CanvasPoint => ({ x: x * scaleX, y: y * scaleY });
  const grow = (rect: CanvasRect, margin: number): CanvasRect =>
    growRect(rect, margin, document.width, document.height);

  const targetRect = grow(scaleRect(dirtyRect, scaleX, scaleY), 1);
  if (isEmptyRect(targetRect)) return null;
  const size = Math.max(1, options.size * scale);
  const radius = options.radius === undefined ? undefined : Math.max(0.5, options.radius * scale);
  const measures = {
    targetRect,
    points: points.map(toDocument),
    size,
    radius,
    patchRadius: options.patchRadius === undefined ? undefined : Math.max(2, Math.round(options.patchRadius * scale)),
  };

  if (options.tool === 'clone' && options.sampleAnchor) {
    // Both places are kept apart: one rect around them could be the whole picture.
    const sampleAnchor = toDocument(options.sampleAnchor);
    const sampled = {
      ...targetRect,
      x: targetRect.x + sampleAnchor.x - measures.points[0]!.x,
      y: targetRect.y + sampleAnchor.y - measures.points[0]!.y,
    };
    const sourceRect = grow(sampled, 1);
    return {
      ...measures,
      contextRect: targetRect,
      sourceRect: isEmptyRect(sourceRect) ? { x: 0, y: 0, width: 1, height: 1 } : sourceRect,
      sampleAnchor,
    };
  }
  const reach = size * (options.tool === 'smart-eraser' ? 2.5 : 1.6);
  const margin = Math.ceil(Math.max(12, reach, (radius ?? 0) * 4, (options.patchRadius ?? 0) * scale * 8));
  const contextRect = grow(targetRect, margin);
  return { ...measures, contextRect, sourceRect: contextRect };
}
