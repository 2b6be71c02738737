import sharp from 'sharp';
import { findDistinctProduct, type Found } from './findDistinctProduct.ts';
import { findPaleProduct } from './findPaleProduct.ts';
import { type Backdrop, fitBackground } from './fitBackground.ts';
import { type Faintest, isCleanCut } from './isCleanCut.ts';
import { connectedRegions, invert, type Mask, shrink, toGrey } from './masks.ts';
import type { Place, Size } from './pictureSize.ts';
import { fromRaster, type Raster, readRaster } from './Raster.ts';
import { refineOutline, type RefinedOutline } from './refineOutline.ts';
import { spreadColours } from './spreadColours.ts';
import { type Point, traceOutlines } from './traceOutlines.ts';

/** Why a picture can't be made that needs the product alone. */
export const unclearProduct =
  '无法把商品从这张照片的背景中干净地分离出来，本次不会扣费。请换一张背景简单、商品完整的照片，或选择“场景图”。';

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

/** Stronger grain hides the edges of a pale product. */
const faintGrain = 0.6;
/** Noisier backdrops have a pattern, which would pass for shadow. */
const plainest = 0.009;
/** Outlines are found in a copy of the photo of this size. */
const outlineEdge = 1400;

/** Frees the product from its photo or keeps the transparency it has; undefined when that doesn't come out clean. */
export async function cutOutProduct(photo: Buffer, longEdge: number): Promise<CutOut | undefined> {
  const upright = sharp(photo).rotate().resize(longEdge, longEdge, { fit: 'inside', withoutEnlargement: true });
  const picture = await readRaster(upright.toColourspace('srgb').ensureAlpha());
  if (hasTransparentGround(picture)) {
    const place = boxOf(picture);
    return place && { product: await crop(picture, place), place };
  }

  const sharpest = await shrinkTo(outlineEdge, picture);
  const cut = (await cutPale(sharpest)) ?? (await cutDistinct(sharpest));
  if (!cut) return undefined;
  const cover = await fillOutlines(cut.outlines, sharpest, picture);
  const box = boxOf(cover);
  if (!box) return undefined;
  const { small, isProduct, backdrop } = cut;
  const scale = small.width / picture.width;
  const shadow = backdrop &&
    backdrop.noise < plainest && {
      darkness: await readRaster(
        fromRaster(findShadow(small, backdrop, invert(isProduct)))
          .blur(1.5)
          .extractChannel(0),
      ),
      box: { left: box.left * scale, top: box.top * scale, width: box.width * scale, height: box.height * scale },
    };
  const product = freeRim(await crop(picture, box), await readRaster(fromRaster(cover).extract(box).extractChannel(0)));
  return { product, place: box, ...(shadow && { shadow }) };
}

const shrinkTo = (edge: number, picture: Raster): Promise<Raster> =>
  readRaster(fromRaster(picture).removeAlpha().resize(edge, edge, { fit: 'inside', withoutEnlargement: true }));

/** A product as it was found in a small copy of the photo, with its outline as the large one shows it. */
interface Cut {
  small: Raster;
  isProduct: Mask;
  backdrop?: Backdrop;
  outlines: RefinedOutline[];
}

async function cutDistinct(photo: Raster): Promise<Cut | undefined> {
  const small = await shrinkTo(256, photo);
  const backdrop = fitBackground(small);
  const found = await findDistinctProduct(small, backdrop);
  return refineCut(photo, small, backdrop, found, { step: 8, share: 0.018 });
}

async function cutPale(photo: Raster): Promise<Cut | undefined> {
  if (measureGrain(photo) > faintGrain) return undefined;
  const small = await readRaster(fromRaster(await shrinkTo(480, photo)).blur(0.7));
  const backdrop = fitBackground(small);
  if (!backdrop) return undefined;
  const found = findPaleProduct(small, backdrop);
  if (holdsBareGround(small, backdrop, found.isProduct)) return undefined;
  const isProduct = await smoothOutline(found.isProduct, small.width);
  return refineCut(photo, small, backdrop, { ...found, isProduct }, { step: 4, share: 0.06 });
}

/** How far a pixel near the photo's upper and lower border lies from between its neighbours, on average, in levels. */
function measureGrain({ data, width, height, channels }: Raster): number {
  let [sum, count] = [0, 0];
  for (const row of [5, 15, height - 16, height - 6]) {
    for (let x = 10; x < width - 10; x += 3) {
      const at = (row * width + x) * channels + 1;
      sum += Math.abs(data[at]! - (data[at - channels]! + data[at + channels]!) / 2);
      count++;
    }
  }
  return sum / count;
}

/** Whether a patch of the mere backdrop passes for a part of the product, as in a handle that was not opened. */
function holdsBareGround({ data, width, channels }: Raster, { colours }: Backdrop, isProduct: Mask): boolean {
  const isBare = isProduct.map((value, at) => {
    const isSame = [0, 1, 2].every((c) => Math.abs(data[at * channels + c]! / colours[at * 3 + c]! - 1) < 0.015);
    return value && isSame ? 1 : 0;
  });
  const size = isProduct.reduce((sum, value) => sum + value, 0);
  return connectedRegions(shrink(isBare, width, 2), width).some((patch) => patch.length > size * 0.025);
}

async function smoothOutline(isProduct: Mask, width: number): Promise<Mask> {
  const { data } = await readRaster(fromRaster(toGrey(isProduct, width)).blur(2.2).extractChannel(0));
  return data.map((value) => (value > 127 ? 1 : 0));
}

/** Undefined when the product didn't come out clean. */
function refineCut(
  photo: Raster,
  small: Raster,
  backdrop: Backdrop | undefined,
  found: Found,
  faintest: Faintest,
): Cut | undefined {
  const scale = photo.width / small.width;
  const outlines = traceOutlines(found.isProduct, small.width).map((outline) => {
    const rough = outline.map(([x, y]): Point => [x * scale, y * scale]);
    return refineOutline(photo, rough, Math.ceil(scale * 1.6));
  });
  if (!isCleanCut(small, found, outlines, faintest)) return undefined;
  return { small, isProduct: found.isProduct, backdrop, outlines };
}

/** How much of each pixel of the picture lies inside the outlines, 0 to 255. */
async function fillOutlines(outlines: RefinedOutline[], from: Size, { width, height }: Size): Promise<Raster> {
  const ways = outlines.map(({ points }) => `M${points.map(([x, y]) => `${x.toFixed(1)} ${y.toFixed(1)}`).join('L')}Z`);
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

function hasTransparentGround({ data }: Raster): boolean {
  let clear = 0;
  for (let at = 3; at < data.length; at += 4) if (data[at]! < 16) clear++;
  return clear > data.length * 0.01;
}

function boxOf({ data, width, height, channels }: Raster): Place | undefined {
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

function findShadow(picture: Raster, backdrop: Backdrop, isGround: Mask): Raster {
  const { data, width, height, channels } = picture;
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
  return spreadColours({ data: darkness, width, height, channels: 1 }, shrink(isGround, width, 2));
}
