import { ColourModel } from './ColourModel.ts';
import type { Backdrop } from './fitBackground.ts';
import { connectedRegions, grow, invert, type Mask, shrink } from './masks.ts';
import { fromRaster, type Raster, readRaster } from './Raster.ts';
import { splitAlongEdges } from './splitAlongEdges.ts';

export interface Found {
  isProduct: Mask;
  /** What else stands out from the surroundings. */
  isOther: Mask;
}

/**
 * The product in a photo of about 250 pixels: what stands near the middle in colours that the surroundings don't have.
 * Both are learnt from the photo itself, first from its border, then from what was found before.
 */
export async function findDistinctProduct(photo: Raster, backdrop: Backdrop | undefined): Promise<Found> {
  const even = backdrop ? lightEvenly(photo, backdrop) : photo;
  const half = await readRaster(fromRaster(even).resize(photo.width >> 1, photo.height >> 1, { fit: 'fill' }));
  let found: Mask | undefined;
  for (let round = 0; round < 3; round++) found = splitAlongEdges(half, weighPixels(half, found), 70, found);
  const start = enlargeMask(found!, half, even);
  const whole = splitAlongEdges(even, weighPixels(even, start), 130, start);
  const closed = closeHoles(whole, even);
  const isProduct = keepMain(closed, photo.width);
  return { isProduct, isOther: closed.map((value, at) => value & (1 - isProduct[at]!)) };
}

/** The photo as if its backdrop had the same light everywhere. */
function lightEvenly({ data, width, height, channels }: Raster, { colours }: Backdrop): Raster {
  const even = Buffer.alloc(colours.length);
  for (let at = 0, to = 0; to < even.length; at += channels) {
    for (let c = 0; c < 3; c++, to++) even[to] = Math.min(255, (data[at + c]! / colours[to]!) * 215);
  }
  return { data: even, width, height, channels: 3 };
}

function enlargeMask(mask: Mask, from: Raster, { width, height }: Raster): Mask {
  const enlarged = new Uint8Array(width * height);
  for (let y = 0, at = 0; y < height; y++) {
    const row = Math.min(from.height - 1, y >> 1) * from.width;
    for (let x = 0; x < width; x++, at++) enlarged[at] = mask[row + Math.min(from.width - 1, x >> 1)]!;
  }
  return enlarged;
}

const rarest = 2e-5;

/** How clearly each pixel belongs to the surroundings, from -1 to 1. */
function weighPixels(photo: Raster, found: Mask | undefined): Float32Array {
  const { data, width, height, channels } = photo;
  const rim = Math.round(Math.min(width, height) * 0.06);
  const isNear = (at: number, distance: number) => {
    const [x, y] = [at % width, Math.floor(at / width)];
    return Math.min(x, y, width - 1 - x, height - 1 - y) < distance;
  };
  const count = width * height;
  const ground = new ColourModel(
    photo,
    found ? invert(found) : Uint8Array.from({ length: count }, (_, at) => +isNear(at, rim)),
  );
  const inLight = Float32Array.from({ length: count }, (_, at) =>
    ground.shareInLight(data[at * channels]!, data[at * channels + 1]!, data[at * channels + 2]!),
  );
  // shadows lie around the foot: there the product's colours are not to be learnt from what may be one
  const [top, bottom] = found ? [found.indexOf(1) / width, found.lastIndexOf(1) / width] : [0, height];
  const foot = Math.floor(top + (bottom - top) * 0.55) * width;
  const body =
    found &&
    new ColourModel(
      photo,
      Float32Array.from(found, (value, at) => (value && at > foot && inLight[at]! > 0.0005 ? 0.03 : value)),
    );
  return Float32Array.from({ length: count }, (_, at) => {
    if (isNear(at, 2)) return 1.4;
    const [red, green, blue] = [data[at * channels]!, data[at * channels + 1]!, data[at * channels + 2]!];
    const groundShare = Math.max(ground.shareOf(red, green, blue), inLight[at]! * (at > foot ? 0.7 : 0.1));
    const bodyShare = body ? body.shareOf(red, green, blue) : 0.0006;
    const distance = ((at % width) / width - 0.5) ** 2 + (at / width / height - 0.5) ** 2;
    const odds = Math.log((groundShare + rarest) / (bodyShare + rarest)) - 1.2 + 7 * distance;
    return 0.35 * Math.min(3, Math.max(-3, odds));
  });
}

/** The largest thing, with others of its kind that stand beside it; without threads that hang on to it. */
function keepMain(found: Mask, width: number): Mask {
  const height = found.length / width;
  const pieces = connectedRegions(grow(shrink(found, width, 1), width, 2, found), width);
  const main = pieces.reduce((most, piece) => (piece.length > most.length ? piece : most), []);
  const footOf = (piece: number[]) => piece.reduce((lowest, at) => Math.max(lowest, at), 0) / width;
  const kept = new Uint8Array(found.length);
  for (const piece of pieces) {
    const isCompanion = piece.length > main.length * 0.3 && Math.abs(footOf(piece) - footOf(main)) < height * 0.12;
    if (piece === main || isCompanion) for (const at of piece) kept[at] = 1;
  }
  return kept;
}

/** Only what shows the surroundings is a hole, as in a handle; a label in another colour is none. */
function closeHoles(isProduct: Mask, photo: Raster): Mask {
  const { data, width, channels } = photo;
  const closed = Uint8Array.from(isProduct);
  const regions = connectedRegions(invert(isProduct), width);
  const outside = regions.reduce((most, region) => (region.length > most.length ? region : most), []);
  const isAround = new Uint8Array(isProduct.length);
  for (const at of outside) isAround[at] = 1;
  const ground = new ColourModel(photo, isAround);
  const isGround = (at: number) =>
    ground.shareOf(data[at * channels]!, data[at * channels + 1]!, data[at * channels + 2]!) > 0.001;
  for (const region of regions) {
    const isHole = region.length >= 12 && region.filter(isGround).length > region.length * 0.7;
    if (region !== outside && !isHole) for (const at of region) closed[at] = 1;
  }
  return closed;
}
