import { clamp } from '../../../../shared/clamp.ts';
import type { CanvasRect, PersonalCanvasDocument } from '../../engine/document/PersonalCanvasDocument.ts';
import { transformSelection, type PersonalCanvasSelection } from '../../engine/selections/PersonalCanvasSelection.ts';
import { createRaster, type RasterImage } from '../../engine/pixels/RasterImage.ts';
import { rasterizeSelectionRegion } from '../../engine/selections/selectionRegions.ts';
import { intersectRects, isEmptyRect, scaleRect } from '../../engine/geometry/rects.ts';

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

/** All regions with their margins as one soft selection, as exact as the frame's proxy. */
export function annotationsToSelection(
  annotations: readonly { rect: CanvasRect }[],
  frame: Frame,
  feather = 6,
): PersonalCanvasSelection | null {
  if (annotations.length === 0) return null;
  const { proxyWidth, proxyHeight } = frame;
  const runs = annotations.flatMap(({ rect }) => {
    const grown = growAnnotationRect(rect, frame);
    const { x, y, width, height } = scaleRect(grown, proxyWidth / frame.width, proxyHeight / frame.height);
    const left = findFirstPixel(x);
    const top = findFirstPixel(y);
    const run = { x: left, width: findFirstPixel(x + width) - left };
    return Array.from({ length: findFirstPixel(y + height) - top }, (_, row) => ({ ...run, y: top + row }));
  });
  const regions = { type: 'pixels', runs, feather: 0 } as const;
  return { ...transformSelection(regions, frame.width / proxyWidth, frame.height / proxyHeight), feather };
}

/** The first pixel whose centre lies behind an edge. */
const findFirstPixel = (edge: number): number => Math.ceil(edge - 0.5);

/** White, and transparent where the picture may change. The rect can be a part of a larger picture. */
export function selectionToAiMask(selection: PersonalCanvasSelection, rect: CanvasRect, picture = rect): RasterImage {
  const placed = transformSelection(selection, 1, 1, -picture.x, -picture.y);
  const part = { ...rect, x: rect.x - picture.x, y: rect.y - picture.y };
  const mask = createRaster(rect.width, rect.height);
  mask.data.fill(255);
  rasterizeSelectionRegion(placed, part, picture.width, picture.height).forEach((covered, pixel) => {
    mask.data[pixel * 4 + 3] = 255 - covered;
  });
  return mask;
}
