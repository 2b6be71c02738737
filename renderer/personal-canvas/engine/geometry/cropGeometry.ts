/*
 * Works out crop rectangles for an editor: which handle is under the pointer, and what drawing,
 * moving or resizing makes of the crop. The functions are pure and keep no state. Pointer
 * positions may be fractional and lie outside the image; new and resized crops pass through
 * normalizeRect last, which gives whole pixels inside the image. With a usable ratio, the width is
 * settled first against the room on both axes and the height is derived from it.
 */
import { clamp } from '../../../../shared/clamp.ts';
import type { CanvasPoint, CanvasRect } from '../document/PersonalCanvasDocument.ts';
import { normalizeRect } from './rects.ts';

/** Corners, edges, or "move" for the inside; the letters name the sides that a drag moves. */
export type CropHandle = 'nw' | 'ne' | 'se' | 'sw' | 'n' | 'e' | 's' | 'w' | 'move';

export const minimumCropSize = 8;

/**
 * No crop and a crop that covers everything mean the same here. The sizes are rounded because
 * normalizeRect returns whole pixels, which a fractional image size would otherwise never equal.
 */
export function isWholeImageCrop(rect: CanvasRect | null, width: number, height: number): boolean {
  if (!rect) return true;
  const crop = normalizeRect(rect, width, height);
  return crop.x === 0 && crop.y === 0 && crop.width === Math.round(width) && crop.height === Math.round(height);
}

/** The crop as documents keep it: null for one that leaves the whole image. */
export const toStoredCrop = (rect: CanvasRect | null, width: number, height: number): CanvasRect | null =>
  rect && !isWholeImageCrop(rect, width, height) ? normalizeRect(rect, width, height) : null;

export function effectiveCropRect(rect: CanvasRect | null, width: number, height: number): CanvasRect {
  return rect
    ? normalizeRect(rect, width, height)
    : { x: 0, y: 0, width: Math.max(1, Math.round(width)), height: Math.max(1, Math.round(height)) };
}

/** The handle under a point; corners win over edges, and edges over the inside. */
export function hitTestCropHandle(point: CanvasPoint, crop: CanvasRect, tolerance: number): CropHandle | null {
  // At least one unit, so that a zero or tiny tolerance still leaves the handles within reach.
  const reach = Math.max(1, tolerance);
  const { x: left, y: top } = crop;
  const right = left + crop.width;
  const bottom = top + crop.height;
  const nearLeft = Math.abs(point.x - left) <= reach;
  const nearRight = Math.abs(point.x - right) <= reach;
  const nearTop = Math.abs(point.y - top) <= reach;
  const nearBottom = Math.abs(point.y - bottom) <= reach;
  // On a crop smaller than the reach several corners match at once, and the first test wins: top
  // before bottom, and left before right at the top.
  if (nearLeft && nearTop) return 'nw';
  if (nearRight && nearTop) return 'ne';
  if (nearRight && nearBottom) return 'se';
  if (nearLeft && nearBottom) return 'sw';

  // The edge zones extend past the ends by the reach, but the corner tests have already taken the
  // points there.
  const withinWidth = point.x >= left - reach && point.x <= right + reach;
  const withinHeight = point.y >= top - reach && point.y <= bottom + reach;
  if (withinWidth && nearTop) return 'n';
  if (withinHeight && nearRight) return 'e';
  if (withinWidth && nearBottom) return 's';
  if (withinHeight && nearLeft) return 'w';

  const isInside = point.x >= left && point.x <= right && point.y >= top && point.y <= bottom;
  return isInside ? 'move' : null;
}

/**
 * The start point stays fixed and the crop grows toward the pointer. A click without a drag gives
 * a crop of the minimum size to the right and below.
 */
export function createCropFromDrag(
  start: CanvasPoint,
  current: CanvasPoint,
  width: number,
  height: number,
  ratio?: number | null,
  minimum = minimumCropSize,
): CanvasRect {
  const toLeft = current.x < start.x;
  const toTop = current.y < start.y;
  // The space between the start and the image border on the side the drag goes to.
  const roomX = toLeft ? start.x : width - start.x;
  const roomY = toTop ? start.y : height - start.y;
  let cropWidth = Math.max(minimum, Math.abs(current.x - start.x));
  let cropHeight = Math.max(minimum, Math.abs(current.y - start.y));
  if (isRatio(ratio)) {
    // The larger wish of the two axes wins, then the room on both limits it. From (100, 100) to
    // (300, 150) with ratio 1 in a 400 by 220 image: the wish is 200, the room 300 and 120, so the
    // crop is 120 by 120.
    cropWidth = Math.min(Math.max(cropWidth, cropHeight * ratio), roomX, roomY * ratio);
    cropHeight = cropWidth / ratio;
  } else {
    cropWidth = Math.min(cropWidth, roomX);
    cropHeight = Math.min(cropHeight, roomY);
  }
  const crop = {
    x: toLeft ? start.x - cropWidth : start.x,
    y: toTop ? start.y - cropHeight : start.y,
    width: cropWidth,
    height: cropHeight,
  };
  // A start on the border leaves no room and a length of 0; this step then gives the crop its
  // minimum size and pushes it back inside.
  return normalizeRect(crop, width, height, minimum);
}

/**
 * Limits the position and leaves the size alone, whereas normalizeRect would cut off what sticks
 * out. A crop 100 wide at x = 250 moved by 100 in a 400 wide image stops at 300, still 100 wide.
 */
export function moveCropRect(crop: CanvasRect, dx: number, dy: number, width: number, height: number): CanvasRect {
  const rect = normalizeRect(crop, width, height);
  return {
    ...rect,
    x: clamp(Math.round(rect.x + dx), 0, Math.max(0, width - rect.width)),
    y: clamp(Math.round(rect.y + dy), 0, Math.max(0, height - rect.height)),
  };
}

export function resizeCropRect(
  crop: CanvasRect,
  handle: CropHandle,
  point: CanvasPoint,
  width: number,
  height: number,
  ratio?: number | null,
  minimum = minimumCropSize,
): CanvasRect {
  // Both ways of resizing measure from the crop's sides, so these must lie inside the image before
  // the drag is applied.
  const rect = normalizeRect(crop, width, height, minimum);
  return isRatio(ratio)
    ? resizeCropWithRatio(rect, handle, point, width, height, ratio, minimum)
    : resizeCropFree(rect, handle, point, width, height, minimum);
}

/**
 * Null, undefined, zero, negative and infinite ratios all mean a free crop; this also keeps the
 * divisions by the ratio sound.
 */
const isRatio = (ratio: number | null | undefined): ratio is number => Number.isFinite(ratio) && Number(ratio) > 0;

export function resizeCropFree(
  crop: CanvasRect,
  handle: CropHandle,
  point: CanvasPoint,
  width: number,
  height: number,
  minimum: number,
): CanvasRect {
  const { west, east, north, south } = readHandle(handle);
  let left = crop.x;
  let top = crop.y;
  let right = left + crop.width;
  let bottom = top + crop.height;
  // The opposite side stays put and the dragged one stops `minimum` short of it, so the crop
  // cannot turn inside out. No handle moves two opposite sides, so each limit rests on a side that
  // is still in its old place.
  if (west) left = clamp(point.x, 0, right - minimum);
  if (east) right = clamp(point.x, left + minimum, width);
  if (north) top = clamp(point.y, 0, bottom - minimum);
  if (south) bottom = clamp(point.y, top + minimum, height);
  return normalizeRect({ x: left, y: top, width: right - left, height: bottom - top }, width, height, minimum);
}

/** A corner is dragged about the opposite corner, an edge about the middle of the opposite edge. */
export function resizeCropWithRatio(
  crop: CanvasRect,
  handle: CropHandle,
  point: CanvasPoint,
  width: number,
  height: number,
  ratio: number,
  minimum: number,
): CanvasRect {
  const { west, east, north, south } = readHandle(handle);
  const centreX = crop.x + crop.width / 2;
  const centreY = crop.y + crop.height / 2;
  // The anchor is the point that stays fixed. On an axis the handle does not move, that is the
  // centre, and the crop grows evenly to both sides.
  const anchorX = west ? crop.x + crop.width : east ? crop.x : centreX;
  const anchorY = north ? crop.y + crop.height : south ? crop.y : centreY;
  // Growth about the centre is bounded by the nearer border, twice over: a centre at 100 in a 400
  // wide image allows a width of 200.
  const roomX = west ? anchorX : east ? width - anchorX : 2 * Math.min(centreX, width - centreX);
  const roomY = north ? anchorY : south ? height - anchorY : 2 * Math.min(centreY, height - centreY);

  // For a ratio above 1 the width needs `minimum * ratio`, as the height derived from it would
  // otherwise fall below the minimum: 8 at 16:9 asks for about 14.2.
  const wantedWidth = Math.max(minimum, minimum * ratio, Math.abs(point.x - anchorX));
  const wantedHeight = Math.max(minimum, Math.abs(point.y - anchorY));
  let cropWidth = wantedWidth;
  // A top or bottom edge sets the width from the height, a corner takes the larger wish, and a
  // left or right edge follows the pointer's x alone.
  if (!west && !east) cropWidth = wantedHeight * ratio;
  else if (north || south) cropWidth = Math.max(wantedWidth, wantedHeight * ratio);
  // `roomY * ratio` is the width at which the height fills its room, so one limit on the width
  // covers both axes.
  cropWidth = Math.min(cropWidth, roomX, roomY * ratio);
  const cropHeight = cropWidth / ratio;

  const x = west ? anchorX - cropWidth : east ? anchorX : anchorX - cropWidth / 2;
  const y = north ? anchorY - cropHeight : south ? anchorY : anchorY - cropHeight / 2;
  return normalizeRect({ x, y, width: cropWidth, height: cropHeight }, width, height, minimum);
}

/**
 * "move" has to be ruled out by name: it contains an "e" and would otherwise count as a drag of
 * the east side.
 */
const readHandle = (handle: CropHandle) => ({
  west: handle !== 'move' && handle.includes('w'),
  east: handle !== 'move' && handle.includes('e'),
  north: handle !== 'move' && handle.includes('n'),
  south: handle !== 'move' && handle.includes('s'),
});
