import { compareColours } from './compareColours.ts';
import { fitBackground, isPlain } from './fitBackground.ts';
import { findTints } from './findTints.ts';
import { connectedRegions, grow, invert, type Mask, shrink } from './masks.ts';
import type { Place } from './pictureSize.ts';
import type { Raster } from './Raster.ts';
import type { Point } from './traceOutlines.ts';

export interface Cut {
  /** With its tints as a fourth channel, where the backdrop is plain. */
  photo: Raster;
  outlines: Point[][];
  /** The part of the photo around the product. */
  place: Place;
  /** That part, in the pixels of `isProduct` and `glance`. */
  close: Raster;
  /** What that part would show without the product, where the backdrop is plain. */
  ground?: Raster;
  isProduct: Mask;
  /** What the network said at the first look, which alone saw the whole photo. */
  glance: Float32Array;
}

/**
 * How much each doubt weighs, and up to which share it hardly counts. Learnt from cuts of rendered products on tables, of
 * which the true outline was known.
 */
const weights = {
  faint: [2.6, 0.02],
  claimed: [1.3, 0.006],
  beside: [0.2, 0.0005],
  above: [0.66, 0.0005],
  alike: [1.05, 0.0005],
} as const;
type Doubt = keyof typeof weights;

/** Whether a product came out whole and alone. On a plain backdrop more doubts are idle than on a table. */
export function isCleanCut(cut: Cut): boolean {
  if (isCutShort(cut) || isTorn(cut)) return false;
  const doubts = Object.entries(findDoubts(cut)) as [Doubt, number][];
  const doubt = doubts.reduce((sum, [kind, share]) => {
    const [weight, slight] = weights[kind];
    return sum + weight * Math.log(1 + share / slight);
  }, 0);
  return doubt < 0.6 || (doubt < 1.3 && isPlain(fitBackground(cut.close)));
}

/** Whether the product goes on beyond the photo. */
function isCutShort({ photo, place, close: { width, height }, isProduct }: Cut): boolean {
  const [left, top] = [place.left === 0, place.top === 0];
  const [right, bottom] = [place.left + place.width === photo.width, place.top + place.height === photo.height];
  return isProduct.some((value, at) => {
    const [x, y] = [at % width, Math.floor(at / width)];
    return (
      value && ((left && x === 0) || (top && y === 0) || (right && x === width - 1) || (bottom && y === height - 1))
    );
  });
}

/** Whether a piece hangs above another, as the shade of a lamp whose stem was lost. */
function isTorn({ isProduct, close: { width } }: Cut): boolean {
  const pieces = connectedRegions(isProduct, width).map((piece) => {
    const columns = piece.map((at) => at % width).toSorted((a, b) => a - b);
    const rows = piece.map((at) => Math.floor(at / width)).toSorted((a, b) => a - b);
    return { left: columns[0]!, right: columns.at(-1)!, top: rows[0]!, bottom: rows.at(-1)! };
  });
  return pieces.some((one) =>
    pieces.some((other) => one.bottom < other.top && one.left < other.right && other.left < one.right),
  );
}

/** What speaks against a cut: the largest patch of each kind as a share of the product, and a share of its outline. */
function findDoubts(cut: Cut): Record<Doubt, number> {
  const { close, ground, isProduct, glance } = cut;
  const { width } = close;
  const size = isProduct.reduce((sum, value) => sum + value, 0);
  const middle = (isProduct.indexOf(1) + isProduct.lastIndexOf(1)) / 2;
  // along the edge nothing counts
  const [inner, outer] = [shrink(isProduct, width, 2), invert(grow(isProduct, width, 2))];
  const near = grow(inner, width, 26);
  const beside = outer.map((value, at) => value & near[at]!);
  const likeness = compareColours(close, beside, inner); // to the ground beside the product
  // a shadow's edge is sharp as well, but on a plain backdrop it has no tint
  const isSharp = ground ? findSharp(findTints(close, ground), isProduct, 40) : findSharp(close, isProduct, 22);
  const choose = (part: Mask, isDoubtful: (at: number) => boolean): Mask =>
    part.map((value, at) => (value && isDoubtful(at) ? 1 : 0));
  const largest = (part: Mask): number =>
    connectedRegions(part, width).reduce((most, patch) => Math.max(most, patch.length), 0) / size;
  return {
    faint: shareWithoutEdge(cut),
    claimed: largest(choose(outer, (at) => glance[at]! > -0.6 && likeness[at]! < 3)),
    beside: largest(isSharp),
    above: largest(choose(isSharp, (at) => at <= middle)),
    alike: largest(
      shrink(
        choose(inner, (at) => likeness[at]! > 3),
        width,
        1,
      ),
    ),
  };
}

/** Edges beside the product that are sharper than those of the ground farther away, as of a handle that was left behind. */
function findSharp({ data, width, channels }: Raster, isProduct: Mask, least: number): Mask {
  const near = grow(isProduct, width, 40);
  const row = width * channels;
  const steps = new Float32Array(isProduct.length);
  for (let pixel = width; pixel < steps.length - width; pixel++) {
    if (pixel % width === 0 || pixel % width === width - 1) continue;
    for (let at = pixel * channels, end = at + Math.min(3, channels); at < end; at++) {
      const [across, down] = [data[at + channels]! - data[at - channels]!, data[at + row]! - data[at - row]!];
      steps[pixel] = Math.max(steps[pixel]!, Math.abs(across), Math.abs(down));
    }
  }
  const usual = steps.filter((_, at) => !near[at]).toSorted();
  const sharp = 1.5 * (usual[Math.floor(usual.length * 0.99)] ?? 0);
  const touching = grow(isProduct, width, 4);
  return near.map((value, at) => (value && !touching[at] && steps[at]! > Math.max(least, sharp) ? 1 : 0));
}

/** The share of the outline that is no clearer than the ground's own pattern, as where a white lid lost a corner. */
function shareWithoutEdge({ photo: { data, width, height, channels }, outlines }: Cut): number {
  const [steps, pattern]: [number[], number[]] = [[], []];
  for (const outline of outlines) {
    outline.forEach(([x, y], at) => {
      const [before, after] = [outline.at(at - 1)!, outline[(at + 1) % outline.length]!];
      const length = Math.hypot(after[0] - before[0], after[1] - before[1]) || 1;
      // the mean colour of three pixels, so far outwards
      const meanAt = (distance: number): number[] => {
        const mean = Array.from({ length: channels }, () => 0);
        for (let away = distance - 1; away < distance + 2; away++) {
          const column = Math.round(x + ((after[1] - before[1]) / length) * away - 0.5);
          const row = Math.round(y + ((before[0] - after[0]) / length) * away - 0.5);
          const pixel = Math.min(height - 1, Math.max(0, row)) * width + Math.min(width - 1, Math.max(0, column));
          for (let c = 0; c < channels; c++) mean[c]! += data[pixel * channels + c]! / 3;
        }
        return mean;
      };
      const compare = (one: number[], other: number[]) =>
        Math.max(...one.map((value, c) => Math.abs(value - other[c]!)));
      steps.push(compare(meanAt(3), meanAt(-3)));
      pattern.push(compare(meanAt(7), meanAt(13)));
    });
  }
  const usual = Math.max(2, pattern.toSorted((a, b) => a - b)[pattern.length >> 1]!);
  return steps.filter((step) => step < usual).length / steps.length;
}
