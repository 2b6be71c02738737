import type { Found } from './findDistinctProduct.ts';
import { grow } from './masks.ts';
import type { Raster } from './Raster.ts';
import type { RefinedOutline } from './refineOutline.ts';

/** The share of an outline that may run where the picture shows a smaller step in colour. */
export interface Faintest {
  step: number;
  share: number;
}

/**
 * Whether a product that was found came out whole and alone. The limits were measured on photos of which the true outline
 * was known.
 */
export function isCleanCut(
  photo: Raster,
  { isProduct, isOther }: Found,
  outlines: RefinedOutline[],
  faintest: Faintest,
): boolean {
  const { data, width, height, channels } = photo;
  const unit = Math.max(1, Math.round(Math.max(width, height) / 256));
  const size = isProduct.reduce((sum, value) => sum + value, 0);
  if (size < isProduct.length * 0.01) return false;

  const steps = outlines.flatMap(({ edges }) => edges);
  if (steps.filter((step) => step < faintest.step).length > steps.length * faintest.share) return false;

  let [left, top, right, bottom] = [width, height, 0, 0];
  isProduct.forEach((value, at) => {
    if (!value) return;
    const [x, y] = [at % width, Math.floor(at / width)];
    [left, top, right, bottom] = [Math.min(left, x), Math.min(top, y), Math.max(right, x), Math.max(bottom, y)];
  });
  if (Math.min(left, top, width - 1 - right, height - 1 - bottom) < 5) return false;

  // parts that were left behind: things between its own, or edges that go on beyond the outline
  const [beside, around] = [grow(isProduct, width, 4 * unit), grow(isProduct, width, 36 * unit)];
  const [near, far] = [
    { all: 1, edges: 0 },
    { all: 1, edges: 0 },
  ];
  let leftBehind = 0;
  for (let y = 2; y < height - 2; y++) {
    for (let x = 2; x < width - 2; x++) {
      const at = y * width + x;
      if (isOther[at] && x >= left && x <= right && y >= top && y <= bottom) leftBehind++;
      if (beside[at]) continue;
      // shadows around the foot have edges too, but soft ones
      const isShadow = around[at] && y > top + (bottom - top) * 0.75;
      const least = faintest.step * (isShadow ? 3 : 1);
      const seen = around[at] ? near : far;
      seen.all++;
      const isEdge = [0, 1, 2].some((c) => {
        const value = data[at * channels + c]!;
        const [next, below] = [data[(at + unit) * channels + c]!, data[(at + unit * width) * channels + c]!];
        return Math.abs(value - next) > least || Math.abs(value - below) > least;
      });
      if (isEdge) seen.edges++;
    }
  }
  const [edgesNear, edgesFar] = [near.edges / near.all, far.edges / far.all];
  const isQuiet = edgesFar < 0.03;
  return leftBehind < size * 0.0015 && !(isQuiet && edgesNear > edgesFar * 1.5 + 0.006);
}
