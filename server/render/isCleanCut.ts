import { ColourModel } from './ColourModel.ts';
import { fitBackground } from './fitBackground.ts';
import { sightEdge } from './judgePixels.ts';
import { connectedRegions, grow, invert, type Mask, shrink } from './masks.ts';
import type { Place, Size } from './pictureSize.ts';
import type { Raster } from './Raster.ts';

export interface Cut {
  photo: Size;
  /** The part of the photo around the product. */
  place: Place;
  /** That part, in the pixels of `isProduct`. */
  close: Raster;
  isProduct: Mask;
  /** What the network said of the whole photo, and what of the part. */
  glance: Float32Array;
  odds: Float32Array;
}

/**
 * Whether a product came out whole and alone. The limits are shares of its size, measured on photos of which the true
 * outline was known.
 */
export function isCleanCut(cut: Cut): boolean {
  const { photo, place, close, isProduct, glance, odds } = cut;
  const { width } = close;
  const size = isProduct.reduce((sum, value) => sum + value, 0);
  const largestPatch = (part: Mask): number =>
    connectedRegions(part, width).reduce((most, patch) => Math.max(most, patch.length), 0) / size;
  const seen = odds.reduce((sum, value) => sum + (value > 0 ? 1 : 0), 0);
  const unsure = odds.reduce((sum, value) => sum + (Math.abs(value) < 0.7 ? 1 : 0), 0);
  if (isCutShort(cut) || unsure > seen * 0.06) return false;

  // along the edge nothing counts
  const [inner, outside] = [shrink(isProduct, width, 2), invert(grow(isProduct, width, 2))];
  if (largestPatch(findLeftBehind(cut, outside)) > 0.002) return false;

  // a patch of the ground that passes for product, as in a handle that was not opened
  const likeness = compareColours(cut, inner, outside);
  const now = readOdds(odds, { ...close, left: 0, top: 0 }, close, close);
  const isGround = inner.map((value, at) => (value && likeness[at]! > 1 && now[at]! < 6 ? 1 : 0));
  if (largestPatch(shrink(isGround, width, 1)) > 0.006) return false;

  // a patch of which the first glance said otherwise; only clear colours outweigh that, and low down shadows have them too
  const before = readOdds(glance, place, photo, close);
  const middle = (isProduct.indexOf(1) + isProduct.lastIndexOf(1)) / 2;
  const isContradicted = inner.map((value, at) => {
    const isWrong = value
      ? before[at]! < 0.6 && likeness[at]! > (at > middle ? -5 : -3)
      : outside[at] && before[at]! > -0.6 && likeness[at]! < 3;
    return isWrong ? 1 : 0;
  });
  const isPlain = (fitBackground(close)?.noise ?? 1) < 0.009;
  return largestPatch(isContradicted) < (isPlain ? 0.003 : 0.001);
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

/** What lies beside the product in colours that the ground farther away doesn't have; shadows do as well, but lower down. */
function findLeftBehind({ close, isProduct }: Cut, outside: Mask): Mask {
  const { data, width, channels } = close;
  const beside = grow(isProduct, width, 40);
  const ground = new ColourModel(
    close,
    outside.map((value, at) => value & (1 - beside[at]!)),
  );
  const middle = (isProduct.indexOf(1) + isProduct.lastIndexOf(1)) / 2;
  return outside.map((value, at) => {
    if (!value || !beside[at] || at > middle) return 0;
    return ground.shareOf(data[at * channels]!, data[at * channels + 1]!, data[at * channels + 2]!) === 0 ? 1 : 0;
  });
}

/** The odds for a photo, at each pixel of a picture that shows the part of it at `place`. */
function readOdds(odds: Float32Array, place: Place, photo: Size, { width, height }: Size): Float32Array {
  return Float32Array.from({ length: width * height }, (_, at) => {
    const x = place.left + (((at % width) + 0.5) / width) * place.width;
    const y = place.top + ((Math.floor(at / width) + 0.5) / height) * place.height;
    const [column, row] = [Math.floor((x / photo.width) * sightEdge), Math.floor((y / photo.height) * sightEdge)];
    return odds[row * sightEdge + column]!;
  });
}

const rarest = 2e-5;

/** How much more each colour occurs on the ground beside the product than on the product, as a logarithm. */
function compareColours({ close, isProduct }: Cut, inner: Mask, outside: Mask): Float32Array {
  const { data, width, channels } = close;
  const beside = grow(isProduct, width, 24);
  const ground = new ColourModel(
    close,
    outside.map((value, at) => value & beside[at]!),
  );
  const body = new ColourModel(close, inner);
  return Float32Array.from(inner, (_, at) => {
    const [red, green, blue] = [data[at * channels]!, data[at * channels + 1]!, data[at * channels + 2]!];
    return Math.log((ground.shareOf(red, green, blue) + rarest) / (body.shareOf(red, green, blue) + rarest));
  });
}
