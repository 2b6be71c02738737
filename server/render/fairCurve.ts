import type { Point } from './traceOutlines.ts';

/**
 * A closed line that passes through the points that can be trusted (1), and runs on smoothly past the others (0), as a
 * bent lath does between its pins.
 */
export function fairCurve(points: Point[], trust: number[]): Point[] {
  // it is opened where it is held best
  const start = trust.indexOf(Math.max(...trust));
  const turned = <T>(list: T[]): T[] => [...list.slice(start), ...list.slice(0, start), list[start]!];
  const weights = turned(trust).map((value) => Math.max(1e-7, value ** 7));
  const line = turned(points);
  const [xs, ys] = [0, 1].map((axis) =>
    bend(
      line.map((point) => point[axis as 0 | 1]),
      weights,
    ),
  );
  const fair = line.slice(0, -1).map((_, at): Point => [xs![at]!, ys![at]!]);
  return [...fair.slice(points.length - start), ...fair.slice(0, points.length - start)];
}

const stiffness = 3;

/** The values that are near the given ones and have the least curvature: one pass down and one up a band of five. */
function bend(values: number[], weights: number[]): number[] {
  const count = values.length;
  const createBand = () => new Float64Array(count + 2);
  const [main, next, after] = [createBand(), createBand(), createBand()];
  for (let at = 0; at < count; at++) main[at] = weights[at]!;
  for (let at = 1; at < count - 1; at++) {
    main[at - 1]! += stiffness;
    main[at]! += 4 * stiffness;
    main[at + 1]! += stiffness;
    next[at - 1]! -= 2 * stiffness;
    next[at]! -= 2 * stiffness;
    after[at - 1]! += stiffness;
  }
  const solved = Float64Array.from(values, (value, at) => value * weights[at]!);
  for (let at = 0; at < count; at++) {
    const [one, two] = [next[at]! / main[at]!, after[at]! / main[at]!];
    main[at + 1]! -= one * next[at]!;
    next[at + 1]! -= one * after[at]!;
    main[at + 2]! -= two * after[at]!;
    if (at + 1 < count) solved[at + 1]! -= one * solved[at]!;
    if (at + 2 < count) solved[at + 2]! -= two * solved[at]!;
    [next[at], after[at]] = [one, two];
  }
  for (let at = count - 1; at >= 0; at--) {
    solved[at] = solved[at]! / main[at]! - next[at]! * (solved[at + 1] ?? 0) - after[at]! * (solved[at + 2] ?? 0);
  }
  return [...solved];
}
