import { clamp } from '../../../../shared/clamp.ts';
import { maskToPixelSelection } from '../../engine/maskToPixelSelection.ts';
import type { CanvasRect, PersonalCanvasDocument } from '../../engine/PersonalCanvasDocument.ts';
import { transformSelection, type PersonalCanvasSelection } from '../../engine/PersonalCanvasSelection.ts';
import { createRaster, type RasterImage } from '../../engine/RasterImage.ts';
import { rasterizeSelection } from '../../engine/rasterizeSelection.ts';
import { clampRect, intersectRects, isEmptyRect, scaleRect } from '../../engine/rects.ts';
import { rasterizeSelectionRegion } from '../../engine/selectionRegions.ts';

type Frame = Pick<PersonalCanvasDocument, 'width' | 'height' | 'proxyWidth' | 'proxyHeight'>;

/** A little of the surroundings, so that what is painted anew can blend into them. */
export function growAnnotationRect(
  rect: CanvasRect,
  frame: { width: number; height: number },
  fraction = 0.08,
): CanvasRect {
  const margin = clamp(Math.round(Math.min(rect.width, rect.height) * fraction), 6, 32);
  const x = Math.max(0, Math.floor(rect.x - margin));
  const y = Math.max(0, Math.floor(rect.y - margin));
  return {
    x,
    y,
    width: Math.max(1, Math.min(frame.width, Math.ceil(rect.x + rect.width + margin)) - x),
    height: Math.max(1, Math.min(frame.height, Math.ceil(rect.y + rect.height + margin)) - y),
  };
}

/** What of each region lies inside the rect, counted from its corner; regions beside it are left out. */
export const clipAnnotationsToRect = <Annotation extends { rect: CanvasRect }>(
  annotations: readonly Annotation[],
  rect: CanvasRect,
): Annotation[] =>
  annotations.flatMap((annotation) => {
    const common = intersectRects(annotation.rect, rect);
    const clipped = { ...common, x: common.x - rect.x, y: common.y - rect.y };
    return isEmptyRect(common) ? [] : [{ ...annotation, rect: clipped }];
  });

/** All regions with their margins as one soft selection. */
export function annotationsToSelection(
  annotations: readonly { rect: CanvasRect }[],
  frame: Frame,
  feather = 6,
): PersonalCanvasSelection | null {
  const { width, height, proxyWidth, proxyHeight } = frame;
  const mask = new Uint8Array(proxyWidth * proxyHeight);
  for (const { rect } of annotations) {
    const scaled = scaleRect(growAnnotationRect(rect, frame), proxyWidth / width, proxyHeight / height);
    const area = clampRect(scaled, proxyWidth, proxyHeight);
    const shape = { type: 'rectangle', ...scaled, feather: 0 } as const;
    rasterizeSelectionRegion(shape, area, proxyWidth, proxyHeight).forEach((covered, index) => {
      const row = area.y + Math.floor(index / area.width);
      if (covered) mask[row * proxyWidth + area.x + (index % area.width)] = covered;
    });
  }
  return maskToPixelSelection(mask, proxyWidth, proxyHeight, width, height, feather).selection;
}

/** White, and transparent where the picture may change. */
export function selectionToAiMask(selection: PersonalCanvasSelection, rect: CanvasRect): RasterImage {
  const mask = createRaster(rect.width, rect.height);
  mask.data.fill(255);
  const placed = transformSelection(selection, 1, 1, -rect.x, -rect.y);
  rasterizeSelection(placed, mask.width, mask.height).forEach((covered, pixel) => {
    mask.data[pixel * 4 + 3] = 255 - covered;
  });
  return mask;
}
