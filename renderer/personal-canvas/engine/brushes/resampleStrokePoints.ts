/*
 * Walks the path segment by segment and carries the distance still missing to the next sample
 * across each corner, so the spacing does not start anew at every input point.
 */
import type { CanvasPoint } from '../document/PersonalCanvasDocument.ts';

/** Points at an even distance along the whole path, its corners included, and the path's end. */
export function resampleStrokePoints(points: readonly CanvasPoint[], spacing: number): CanvasPoint[] {
  const [first] = points;
  if (!first) return [];
  const step = Math.max(0.25, spacing);
  const samples = [{ x: first.x, y: first.y }];
  let untilNext = step;
  let position = first;
  for (const end of points.slice(1)) {
    let left = distanceBetween(position, end);
    while (left + 1e-7 >= untilNext) {
      const share = untilNext / left;
      position = { x: position.x + (end.x - position.x) * share, y: position.y + (end.y - position.y) * share };
      samples.push(position);
      untilNext = step;
      left = distanceBetween(position, end);
    }
    // With a step of 5 and segments of 3 and 4, the first leaves 2 to go, so a sample falls 2 into
    // the second segment.
    untilNext -= left;
    position = end;
  }
  const lastSample = samples.at(-1)!;
  if (distanceBetween(lastSample, position) > 1e-4) samples.push({ x: position.x, y: position.y });
  return samples;
}

const distanceBetween = (a: CanvasPoint, b: CanvasPoint): number => Math.hypot(b.x - a.x, b.y - a.y);
