import sharp from 'sharp';
import { fitBackground, isPlain } from './fitBackground.ts';
import { shrink } from './masks.ts';
import type { Place, Size } from './pictureSize.ts';
import { outlineBySight } from './outlineBySight.ts';
import { fromRaster, type Raster, readRaster, shrinkTo } from './Raster.ts';
import { spreadColours } from './spreadColours.ts';
import type { Point } from './traceOutlines.ts';

/** Why a picture can't be made that needs the product alone. The sentence may go on with what else helps. */
export const unclearProduct =
  '无法把商品从这张照片的背景中干净地分离出来，本次不会扣费。请换一张背景简单、商品完整的照片';

/** A product freed from its backdrop. */
export interface CutOut {
  /** Cropped to the product, with transparency. */
  product: Raster;
  /** Where it stood in the photo, in pixels of `product`. */
  place: Place;
  /** The shadow that it threw on its backdrop; missing for pictures that came without one. */
  shadow?: Shadow;
}

export interface Shadow {
  /** Darkness of the whole photo without its product: 0 none, 255 black. */
  darkness: Raster;
  /** Where the product stood, in pixels of `darkness`. */
  box: Place;
}

/** Outlines are found in a copy of the photo of this size. */
const outlineEdge = 1400;

/** Frees the product from its photo or keeps the transparency it has; undefined when that doesn't come out clean. */
export async function cutOutProduct(photo: Buffer, longEdge: number): Promise<CutOut | undefined> {
  const upright = sharp(photo).rotate().resize(longEdge, longEdge, { fit: 'inside', withoutEnlargement: true });
  const picture = await readRaster(upright.toColourspace('srgb').ensureAlpha());
  if (hasTransparentGround(picture)) {
    const place = findShown(picture);
    if (!place) return undefined;
    const product = await crop(picture, place);
    return countClear(product) > 0 ? { product, place } : cutOutOfPhoto(product, place);
  }

  const sharpest = await shrinkTo(outlineEdge, picture);
  const outlines = await outlineBySight(sharpest);
  if (!outlines) return undefined;
  const cover = await fillOutlines(outlines, sharpest, picture);
  const box = findShown(cover);
  if (!box) return undefined;
  const shadow = await findShadow(picture, cover, box);
  const product = freeRim(await crop(picture, box), await readRaster(fromRaster(cover).extract(box).extractChannel(0)));
  return { product, place: box, ...(shadow && { shadow }) };
}

/** Frees the product from a photo that lies on an empty canvas. */
async function cutOutOfPhoto(photo: Raster, { left, top }: Place): Promise<CutOut | undefined> {
  const bytes = await fromRaster(photo).removeAlpha().png({ compressionLevel: 1 }).toBuffer();
  const cutOut = await cutOutProduct(bytes, Math.max(photo.width, photo.height));
  return (
    cutOut && { ...cutOut, place: { ...cutOut.place, left: left + cutOut.place.left, top: top + cutOut.place.top } }
  );
}

/** How much of each pixel of the picture lies inside the outlines, 0 to 255. */
async function fillOutlines(outlines: Point[][], from: Size, { width, height }: Size): Promise<Raster> {
  const ways = outlines.map((points) => `M${points.map(([x, y]) => `${x.toFixed(1)} ${y.toFixed(1)}`).join('L')}Z`);
  const drawing = `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}" viewBox="0 0 ${from.width} ${from.height}" preserveAspectRatio="none"><path fill-rule="evenodd" d="${ways.join('')}"/></svg>`;
  return readRaster(sharp(Buffer.from(drawing), { unlimited: true }).extractChannel(3).blur(0.6));
}

/** The picture under its cover. The rim mixes product and surroundings: it takes the colour that lies farther inside. */
function freeRim(picture: Raster, cover: Raster): Raster {
  const core = new Uint8Array(cover.data.length);
  for (let at = 0; at < core.length; at++) core[at] = cover.data[at]! > 250 ? 1 : 0;
  const freed = spreadColours(picture, shrink(core, picture.width, 2), 5);
  for (let at = 0; at < core.length; at++) freed.data[at * 4 + 3] = cover.data[at]!;
  return freed;
}

const hasTransparentGround = (picture: Raster): boolean => countClear(picture) > picture.data.length * 0.01;

function countClear({ data }: Raster): number {
  let clear = 0;
  for (let at = 3; at < data.length; at += 4) if (data[at]! < 16) clear++;
  return clear;
}

/** The place of what a picture shows; undefined when it is empty. */
export function findShown({ data, width, height, channels }: Raster): Place | undefined {
  let [left, top, right, bottom] = [width, height, -1, -1];
  for (let y = 0, at = channels - 1; y < height; y++) {
    for (let x = 0; x < width; x++, at += channels) {
      if (data[at]! < 24) continue;
      if (x < left) left = x;
      if (x > right) right = x;
      if (y < top) top = y;
      bottom = y;
    }
  }
  return right < 0 ? undefined : { left, top, width: right - left + 1, height: bottom - top + 1 };
}

const crop = (picture: Raster, box: Place): Promise<Raster> => readRaster(fromRaster(picture).extract(box));

/** The shadow beside a product whose pixels are covered; undefined on a backdrop with a pattern, which would pass for one. */
async function findShadow(picture: Raster, cover: Raster, box: Place): Promise<Shadow | undefined> {
  const small = await shrinkTo(256, picture);
  const backdrop = fitBackground(small);
  if (!isPlain(backdrop)) return undefined;
  const { data, width, height, channels } = small;
  const body = await readRaster(fromRaster(cover).resize(width, height, { fit: 'fill' }).extractChannel(0));
  const isGround = Uint8Array.from(body.data, (value) => (value < 8 ? 1 : 0));
  const darkness = Buffer.alloc(width * height);
  for (let y = 0, at = 0; y < height; y++) {
    for (let x = 0; x < width; x++, at++) {
      let light = 0;
      for (let c = 0; c < 3; c++) light = Math.max(light, data[at * channels + c]! / backdrop.colours[at * 3 + c]!);
      // towards the edges of the photo it fades, since there it would end in a line
      const fade = Math.min(1, (8 * Math.min(x, width - 1 - x)) / width, (8 * Math.min(y, height - 1 - y)) / height);
      darkness[at] = Math.round(255 * fade * Math.min(1, Math.max(0, 0.965 - light)));
    }
  }
  // beside the outline lie pixels that the product shares
  const spread = spreadColours({ data: darkness, width, height, channels: 1 }, shrink(isGround, width, 3));
  const scale = width / picture.width;
  return {
    // without the line that a cord leaves
    darkness: await readRaster(fromRaster(spread).median(11).blur(1.5).extractChannel(0)),
    box: { left: box.left * scale, top: box.top * scale, width: box.width * scale, height: box.height * scale },
  };
}
