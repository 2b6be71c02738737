import { compareColours } from './compareColours.ts';
import { isCleanCut } from './isCleanCut.ts';
import { sightEdge } from './judgePixels.ts';
import { findGround, findTints } from './findTints.ts';
import { type Look, lookAt, readLook } from './lookAt.ts';
import { grow, keepMain, type Mask, shrink } from './masks.ts';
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
  const glance = await lookAt(photo, wholeOf(photo));
  const place = frameSight(glance, photo, wideMargin);
  if (!place) return undefined;
  const close = await cropTo(closeEdge, photo, place);
  const odds = await lookTwice(close);
  if (!odds) return undefined;
  const ground = await findGround(photo);
  const nearby = ground && (await cropTo(closeEdge, ground, place));
  const isProduct = splitProduct(close, odds, nearby);
  // The outline may follow an edge in the tint as well as one in the light.
  const tints = ground && findTints(photo, ground);
  const marked = tints ? await readRaster(fromRaster(photo).joinChannel(tints.data, { raw: tints })) : photo;
  const scale = place.width / close.width;
  const outlines = traceOutlines(isProduct, close.width).map((outline) => {
    const rough = outline.map(([x, y]): Point => [place.left + x * scale, place.top + y * scale]);
    return refineOutline(marked, rough, Math.max(3, Math.ceil(scale * 2.2)));
  });
  const cut = {
    photo: marked,
    place,
    close,
    ground: nearby,
    isProduct,
    outlines,
    glance: readLook(glance, place, close),
  };
  return isCleanCut(cut) ? outlines : undefined;
}

/** Two looks err at different places; the second is mirrored and from nearer by. */
async function lookTwice(picture: Raster): Promise<Float32Array | undefined> {
  const whole = wholeOf(picture);
  const first = await lookAt(picture, whole);
  const near = frameSight(first, picture, 0.15);
  if (!near) return undefined;
  const others = readLook(await lookAt(picture, near, true), whole, picture);
  return readLook(first, whole, picture).map((value, at) => {
    const other = others[at]!;
    return Number.isNaN(other) ? value : (value + other) / 2;
  });
}

const cropTo = (edge: number, raster: Raster, place: Place): Promise<Raster> =>
  readRaster(fromRaster(raster).extract(place).resize(edge, edge, { fit: 'inside' }));

/** Which pixels belong to the product, by the odds of their place and by the edges and colours that the picture shows. */
function splitProduct(picture: Raster, odds: Float32Array, ground?: Raster): Mask {
  const { width } = picture;
  const likely = odds.map((value) => Math.min(1, Math.max(-1, value / 4)));
  const start = Uint8Array.from(likely, (value) => (value > 0 ? 1 : 0));
  const pull = weighColours(picture, likely);
  if (ground) {
    const { data: tints } = findTints(picture, ground);
    const strange = Uint8Array.from(tints, (tint) => (tint > 100 ? 1 : 0));
    const isThing = grow(shrink(strange, width, 3), width, 3);
    tints.forEach((tint, at) => {
      // A tint settles what the odds leave open, and where a black lid is; the thin cord of a lamp stays away.
      const weight = isThing[at] ? 3 : likely[at]! > -0.1 ? 1.5 : 0;
      pull[at]! -= weight * Math.min(1, Math.max(0, (tint - 20) / 30));
      // through a ring the ground shows as it is
      pull[at]! += 1.6 * Math.max(0, 1 - differ(picture, ground, at) / 5);
    });
  }
  return keepMain(splitAlongEdges(picture, pull, 70, start), width);
}

function differ(one: Raster, other: Raster, at: number): number {
  const channels = [0, 1, 2].map((c) => one.data[at * one.channels + c]! - other.data[at * other.channels + c]!);
  return Math.max(...channels.map(Math.abs));
}

const wholeOf = ({ width, height }: Size): Place => ({ left: 0, top: 0, width, height });
const wideMargin = 0.38;

/** The part of a photo around its product, with a wide margin. */
export const frameProduct = async (photo: Raster): Promise<Place | undefined> =>
  frameSight(await lookAt(photo, wholeOf(photo)), photo, wideMargin);

/** The part of a photo around what a look at the whole found, with a margin that is a share of its size. */
function frameSight({ odds }: Look, photo: Size, margin: number): Place | undefined {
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

/** How clearly each pixel belongs to the surroundings: by its place, and by colours that only one side has. */
function weighColours(photo: Raster, likely: Float32Array): Float32Array {
  const [body, ground] = [likely.map((odds) => Math.max(0, odds)), likely.map((odds) => Math.max(0, -odds))];
  return compareColours(photo, ground, body).map((colour, at) => 0.3 * Math.min(3, Math.max(-3, colour)) - likely[at]!);
}
