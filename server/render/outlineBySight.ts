import { ColourModel } from './ColourModel.ts';
import { isCleanCut } from './isCleanCut.ts';
import { judgePixels, sightEdge } from './judgePixels.ts';
import { connectedRegions, type Mask } from './masks.ts';
import type { Place, Size } from './pictureSize.ts';
import { fromRaster, type Raster, readRaster } from './Raster.ts';
import { refineOutline } from './refineOutline.ts';
import { splitAlongEdges } from './splitAlongEdges.ts';
import { type Point, traceOutlines } from './traceOutlines.ts';

/** Pixels of the copy in which the product is told from its surroundings. */
const closeEdge = 256;

/**
 * The outlines of what stands near the middle of a photo; shadows and things behind it are left out. Undefined when they
 * might be wrong.
 */
export async function outlineBySight(photo: Raster): Promise<Point[][] | undefined> {
  const glance = await judgePixels(photo);
  const place = frameSight(glance, photo);
  if (!place) return undefined;
  const close = await readRaster(fromRaster(photo).extract(place).resize(closeEdge, closeEdge, { fit: 'inside' }));
  const odds = await lookTwice(close);
  const likely = enlargeOdds(odds, close);
  const start = Uint8Array.from(likely, (value) => (value > 0 ? 1 : 0));
  const isProduct = keepMain(splitAlongEdges(close, weighColours(close, likely), 100, start), close.width);
  const scale = place.width / close.width;
  const outlines = traceOutlines(isProduct, close.width).map((outline) => {
    const rough = outline.map(([x, y]): Point => [place.left + x * scale, place.top + y * scale]);
    return refineOutline(photo, rough, Math.max(3, Math.ceil(scale * 1.6)));
  });
  return isCleanCut({ photo, place, close, isProduct, glance, odds }) ? outlines : undefined;
}

/** Two looks err at different places. */
async function lookTwice(photo: Raster): Promise<Float32Array> {
  const mirrored = await judgePixels(await readRaster(fromRaster(photo).flop()));
  return (await judgePixels(photo)).map((value, at) => {
    const row = Math.floor(at / sightEdge) * sightEdge;
    return (value + mirrored[row + sightEdge - 1 - (at - row)]!) / 2;
  });
}

/** The part of a photo around its product, with a wide margin. */
export const frameProduct = async (photo: Raster): Promise<Place | undefined> =>
  frameSight(await judgePixels(photo), photo);

function frameSight(odds: Float32Array, photo: Size): Place | undefined {
  const isLikely = keepMain(
    Uint8Array.from(odds, (value) => (value > 0 ? 1 : 0)),
    sightEdge,
    0.04,
  );
  let [left, top, right, bottom] = [sightEdge, sightEdge, 0, 0];
  for (let at = 0; at < isLikely.length; at++) {
    if (!isLikely[at]) continue;
    const [x, y] = [at % sightEdge, Math.floor(at / sightEdge)];
    [left, top, right, bottom] = [Math.min(left, x), Math.min(top, y), Math.max(right, x + 1), Math.max(bottom, y + 1)];
  }
  if (right - left < 8 || bottom - top < 8) return undefined;
  const margin = 0.38;
  const [across, down] = [(right - left) * margin + 2, (bottom - top) * margin + 2];
  const [x, y] = [
    Math.floor((Math.max(0, left - across) / sightEdge) * photo.width),
    Math.floor((Math.max(0, top - down) / sightEdge) * photo.height),
  ];
  return {
    left: x,
    top: y,
    width: Math.ceil((Math.min(sightEdge, right + across) / sightEdge) * photo.width) - x,
    height: Math.ceil((Math.min(sightEdge, bottom + down) / sightEdge) * photo.height) - y,
  };
}

const rarest = 2e-5;

/** How clearly each pixel belongs to the surroundings: by its place, and by colours that only one side has. */
function weighColours(photo: Raster, likely: Float32Array): Float32Array {
  const { data, channels } = photo;
  const body = new ColourModel(
    photo,
    likely.map((odds) => Math.max(0, odds)),
  );
  const ground = new ColourModel(
    photo,
    likely.map((odds) => Math.max(0, -odds)),
  );
  return likely.map((odds, at) => {
    const [red, green, blue] = [data[at * channels]!, data[at * channels + 1]!, data[at * channels + 2]!];
    const colour = Math.log((ground.shareOf(red, green, blue) + rarest) / (body.shareOf(red, green, blue) + rarest));
    return 0.3 * Math.min(3, Math.max(-3, colour)) - odds;
  });
}

/** Log odds between their pixels, from -1 to 1. */
function enlargeOdds(odds: Float32Array, { width, height }: Size): Float32Array {
  const likely = new Float32Array(width * height);
  const last = sightEdge - 1;
  for (let y = 0, at = 0; y < height; y++) {
    const down = Math.min(last, Math.max(0, ((y + 0.5) / height) * sightEdge - 0.5));
    const [row, below] = [Math.floor(down) * sightEdge, Math.min(last, Math.floor(down) + 1) * sightEdge];
    for (let x = 0; x < width; x++, at++) {
      const across = Math.min(last, Math.max(0, ((x + 0.5) / width) * sightEdge - 0.5));
      const [column, beside] = [Math.floor(across), Math.min(last, Math.floor(across) + 1)];
      const [right, low] = [across - column, down % 1];
      const upper = odds[row + column]! * (1 - right) + odds[row + beside]! * right;
      const lower = odds[below + column]! * (1 - right) + odds[below + beside]! * right;
      likely[at] = Math.min(1, Math.max(-1, (upper * (1 - low) + lower * low) / 4));
    }
  }
  return likely;
}

/** The largest thing, and what is no mere speck beside it. */
function keepMain(found: Mask, width: number, speck = 0.02): Mask {
  const pieces = connectedRegions(found, width);
  const largest = pieces.reduce((most, piece) => Math.max(most, piece.length), 0);
  const kept = new Uint8Array(found.length);
  for (const piece of pieces) if (piece.length > largest * speck) for (const at of piece) kept[at] = 1;
  return kept;
}
