import { compareToBackdrop, type Likeness } from './compareToBackdrop.ts';
import type { Found } from './findDistinctProduct.ts';
import type { Backdrop } from './fitBackground.ts';
import { connectedRegions, grow, invert, type Mask, shrink } from './masks.ts';
import type { Raster } from './Raster.ts';
import { spreadColours } from './spreadColours.ts';

/**
 * The product on a plain and softly lit backdrop, from which it may hardly differ in colour, in a photo of about 500
 * pixels.
 */
export function findPaleProduct(photo: Raster, backdrop: Backdrop): Found {
  const { width } = photo;
  const likeness = compareToBackdrop(photo, backdrop);
  const isProduct = invert(reachFromBorder(likeness, width));
  openHoles(isProduct, likeness, photo, width);
  removeGlow(isProduct, likeness, width);
  dropCable(isProduct, width, 1);
  dropCable(isProduct, width, -1);
  const cleaned = trimFoot(isProduct, likeness, photo);
  dropSpecks(cleaned, width);
  return { isProduct: cleaned, isOther: new Uint8Array(cleaned.length) };
}

/** The backdrop and the soft shadows on it, as far as they hang together with the border of the photo. */
function reachFromBorder({ isBackdrop, smooth }: Likeness, width: number): Mask {
  const soft = smooth(isBackdrop, 0.05);
  const outside = new Uint8Array(soft.length);
  const isOnBorder = (at: number) =>
    at < width || at >= soft.length - width || at % width === 0 || at % width === width - 1;
  // the way may not lead through gaps where a product as light as the backdrop melts into it
  const gap = 2;
  for (const region of connectedRegions(shrink(soft, width, gap), width)) {
    if (region.some(isOnBorder)) for (const at of region) outside[at] = 1;
  }
  const reached = grow(outside, width, gap + 1, soft);
  // the rim, which only seemed to be an edge
  return grow(reached, width, 2, isBackdrop);
}

const smallestPart = 0.0008;

/** What shows through a handle looks like the backdrop outside of it and has sharp edges all around. */
function openHoles(isProduct: Mask, { isBackdrop, contrast }: Likeness, photo: Raster, width: number): void {
  const { data, channels } = photo;
  const outside = spreadColours(photo, shrink(invert(isProduct), width, 3), width / 6);
  // on pure white only pure white counts, since a white label is hardly darker
  const isWhite = (at: number) => data[at * channels + 1]! > 253;
  const onWhite = isWhite(0) && isWhite(width - 1);
  const shown = isProduct.map((value, at) => {
    if (!value || !isBackdrop[at] || (onWhite && !isWhite(at))) return 0;
    const difference = [0, 1, 2].map((c) => Math.abs(data[at * channels + c]! - outside.data[at * channels + c]!));
    return Math.max(...difference) < 12 ? 1 : 0;
  });
  const hole = new Uint8Array(shown.length);
  for (const region of connectedRegions(shown, width)) {
    if (region.length < isProduct.length * smallestPart) continue;
    let [edge, sharp] = [0, 0];
    for (const at of region) {
      for (const step of [-1, 1, -width, width]) {
        if (shown[at + step]) continue;
        edge++;
        if (contrast(Math.min(at, at + 4 * step), Math.max(at, at + 4 * step)) > 0.025) sharp++;
      }
    }
    if (sharp > edge * 0.72) for (const at of region) hole[at] = 1;
  }
  const whole = grow(hole, width, 20, isBackdrop);
  for (let at = 0; at < whole.length; at++) if (whole[at]) isProduct[at] = 0;
}

/** The coloured light that glass throws on the backdrop melts into it. */
function removeGlow(isProduct: Mask, { isPale, smooth }: Likeness, width: number): void {
  const glow = smooth(
    isPale.map((value, at) => value & isProduct[at]!),
    0.02,
  );
  for (const region of connectedRegions(glow, width)) {
    if (region.length < isProduct.length * smallestPart) continue;
    const edge = region.flatMap((at) => [at - 1, at + 1, at - width, at + width].filter((beside) => !glow[beside]));
    const open = edge.filter((at) => !isProduct[at]);
    if (open.length > edge.length * 0.35) for (const at of region) isProduct[at] = 0;
  }
}

/** Removes a cable or cord that leaves the photo at one side: it would end in mid-air. */
function dropCable(isProduct: Mask, width: number, step: 1 | -1): void {
  const height = isProduct.length / width;
  const edge = step === 1 ? 0 : width - 1;
  const has = (x: number, y: number) => y >= 0 && y < height && isProduct[y * width + x] === 1;
  for (let row = 0; row < height; row++) {
    if (!has(edge, row)) continue;
    let [top, bottom] = [row, row];
    while (has(edge, bottom + 1)) bottom++;
    row = bottom;
    for (let x = edge; x >= 0 && x < width && top <= bottom && bottom - top < height * 0.035; x += step) {
      for (let y = top; y <= bottom; y++) isProduct[y * width + x] = 0;
      // it goes on where the next column touches this one
      const next = x + step;
      [top, bottom] = [top - 1, bottom + 1];
      while (top <= bottom && !has(next, top)) top++;
      while (top <= bottom && !has(next, bottom)) bottom--;
      while (top <= bottom && has(next, top - 1)) top--;
      while (top <= bottom && has(next, bottom + 1)) bottom++;
    }
  }
}

/** Where the product stands, the deepest shadow clings to it: there the rim goes to the side whose colour it is nearer to. */
function trimFoot(isProduct: Mask, { isPale }: Likeness, photo: Raster): Mask {
  const { data, width, channels } = photo;
  const [top, bottom] = [Math.floor(isProduct.indexOf(1) / width), Math.floor(isProduct.lastIndexOf(1) / width)];
  const foot = Math.round(bottom - (bottom - top) * 0.22) * width;
  const isAround = invert(isProduct);
  const ground = spreadColours(photo, isAround, 12);
  const core = shrink(isProduct, width, 5);
  const strong = core.map((value, at) => (value && !isPale[at] ? 1 : 0));
  const size = (mask: Mask) => mask.subarray(foot).reduce((sum, value) => sum + value, 0);
  const body = spreadColours(photo, size(strong) > size(core) / 2 ? strong : core, 16);
  const isNearerToGround = isPale.map((pale, at) => {
    if (!pale || at < foot || isAround[at]) return 0;
    let lead = 0;
    for (let c = at * channels; c < at * channels + 3; c++) {
      lead += Math.abs(data[c]! - body.data[c]!) - Math.abs(data[c]! - ground.data[c]!);
    }
    return lead > 0 ? 1 : 0;
  });
  const trimmed = invert(grow(isAround, width, 12, isNearerToGround));
  const solid = grow(shrink(trimmed, width, 5), width, 6);
  return trimmed.map((value, at) => (at >= foot && isPale[at] ? value & solid[at]! : value));
}

function dropSpecks(isProduct: Mask, width: number): void {
  const pieces = connectedRegions(isProduct, width);
  const largest = pieces.reduce((most, piece) => Math.max(most, piece.length), 0);
  for (const piece of pieces) if (piece.length < largest * 0.01) for (const at of piece) isProduct[at] = 0;
}
