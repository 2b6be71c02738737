/*
 * Refines square outlines on a picture of one flat grey, where no edge can guide the points, and
 * checks that they stay near the square even when it is tiny.
 */
import { expect, test } from 'vitest';
import { refineOutline } from '../../../../server/render/refineOutline.ts';
import type { Point } from '../../../../server/render/traceOutlines.ts';

test.each([1, 4, 12, 40])('refines an outline of %s pixels', (edge) => {
  const picture = { data: Buffer.alloc(100 * 100 * 4, 128), width: 100, height: 100, channels: 4 } as const;
  const side = Array.from({ length: edge }, (_, at) => at);
  const rough: Point[] = [
    ...side.map((at): Point => [20 + at, 20]),
    ...side.map((at): Point => [20 + edge, 20 + at]),
    ...side.map((at): Point => [20 + edge - at, 20 + edge]),
    ...side.map((at): Point => [20, 20 + edge - at]),
  ];
  // Allows places between 16 and 24 + edge, which is 4 pixels beyond the square on either side. A
  // NaN fails as well.
  for (const place of refineOutline(picture, rough, 3).flat())
    expect(Math.abs(place - 20 - edge / 2)).toBeLessThan(edge / 2 + 4);
});
