/*
 * Runs a circle with one dented, unconfirmed stretch through fairCurve and expects the true circle
 * back.
 */
import { expect, test } from 'vitest';
import { fairCurve } from '../../../../server/render/fairCurve.ts';
import type { Point } from '../../../../server/render/traceOutlines.ts';

test('runs on smoothly past points that no edge confirms', () => {
  // Points 31 to 49 lie 10 inside the circle of radius 300 and get 0 as their confidence. A curve
  // that still followed them would miss the limit of 1.
  const isDoubtful = (at: number): boolean => at > 30 && at < 50;
  const circle = Array.from({ length: 200 }, (_, at): Point => {
    const [angle, radius] = [(at / 100) * Math.PI, isDoubtful(at) ? 290 : 300];
    return [500 + radius * Math.cos(angle), 500 + radius * Math.sin(angle)];
  });
  const fair = fairCurve(
    circle,
    circle.map((_, at) => (isDoubtful(at) ? 0 : 1)),
  );
  const radii = fair.map(([x, y]) => Math.hypot(x - 500, y - 500));
  expect(Math.max(...radii.map((radius) => Math.abs(radius - 300)))).toBeLessThan(1);
  expect(Math.hypot(fair[0]![0] - 800, fair[0]![1] - 500)).toBeLessThan(1);
});
