import sharp from 'sharp';
import { findProduct } from './findProduct.ts';
import { type Backdrop, fitBackground } from './fitBackground.ts';
import { invert, type Mask, shrink, toGrey } from './masks.ts';
import type { Place } from './pictureSize.ts';
import { enlarge, fromRaster, type Raster, readRaster } from './Raster.ts';
import { spreadColours } from './spreadColours.ts';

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

const analysisEdge = 480;

/** Frees the product from a plain backdrop or keeps the transparency it has; undefined when the photo has a real scene. */
export async function cutOutProduct(photo: Buffer, longEdge: number): Promise<CutOut | undefined> {
  const upright = sharp(photo).rotate().resize(longEdge, longEdge, { fit: 'inside', withoutEnlargement: true });
  const picture = await readRaster(upright.toColourspace('srgb').ensureAlpha());
  const small = await readRaster(
    fromRaster(picture).resize(analysisEdge, analysisEdge, { fit: 'inside', withoutEnlargement: true }).blur(0.7),
  );
  if (hasTransparentGround(small)) {
    const place = boxOf(picture);
    return place && { product: await crop(picture, place), place };
  }

  const backdrop = fitBackground(small);
  if (!backdrop) return undefined;
  const { isProduct: found, isGround } = findProduct(small, backdrop);
  const isProduct = await smoothOutline(found, small.width);
  const share = isProduct.reduce((sum, value) => sum + value, 0) / isProduct.length;
  if (share < 0.01 || share > 0.9) return undefined;

  await applyMatte(picture, small, isProduct);
  const box = boxOf(picture);
  if (!box) return undefined;
  const scale = small.width / picture.width;
  return {
    product: await crop(picture, box),
    place: box,
    shadow: {
      darkness: await readRaster(
        fromRaster(findShadow(small, backdrop, isGround))
          .blur(1.5)
          .extractChannel(0),
      ),
      box: { left: box.left * scale, top: box.top * scale, width: box.width * scale, height: box.height * scale },
    },
  };
}

function hasTransparentGround({ data }: Raster): boolean {
  let clear = 0;
  for (let at = 3; at < data.length; at += 4) if (data[at]! < 16) clear++;
  return clear > data.length * 0.01;
}

function boxOf({ data, width, height }: Raster): Place | undefined {
  let [left, top, right, bottom] = [width, height, -1, -1];
  for (let y = 0, at = 3; y < height; y++) {
    for (let x = 0; x < width; x++, at += 4) {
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
      const light = data[at * channels + 1]! / backdrop.colours[at * 3 + 1]!;
      // towards the edges of the photo it fades, since there it would end in a line
      const fade = Math.min(1, (8 * Math.min(x, width - 1 - x)) / width, (8 * Math.min(y, height - 1 - y)) / height);
      darkness[at] = Math.round(255 * fade * Math.min(1, Math.max(0, 0.965 - light)));
    }
  }
  return spreadColours({ data: darkness, width, height, channels: 1 }, shrink(isGround, width, 2));
}

async function smoothOutline(isProduct: Mask, width: number): Promise<Mask> {
  const { data } = await readRaster(fromRaster(toGrey(isProduct, width)).blur(2.2).extractChannel(0));
  return data.map((value) => (value > 127 ? 1 : 0));
}

/** Gives the full picture its transparency and frees the rim from the backdrop's colour. */
async function applyMatte(picture: Raster, small: Raster, isProduct: Mask): Promise<void> {
  const { data, width, height } = picture;
  const surelyGround = shrink(invert(isProduct), small.width, 1);
  const surelyProduct = shrink(isProduct, small.width, 2);
  const [cover, ground, body] = await Promise.all([
    readRaster(fromRaster(toGrey(isProduct, small.width)).blur(1.2).extractChannel(0)).then((soft) =>
      enlarge(soft, width, height),
    ),
    enlarge(spreadColours(small, surelyGround, 8), width, height),
    enlarge(spreadColours(small, surelyProduct, 5), width, height),
  ]);

  for (let at = 0; at < width * height; at++) {
    const inside = cover.data[at]! / 255;
    if (inside < 0.02 || inside > 0.98) {
      data[at * 4 + 3] = inside < 0.5 ? 0 : 255;
      continue;
    }
    // a pixel of the rim mixes the colours on both sides: how far it lies between them is its cover
    let [along, distance] = [0, 0];
    for (let c = at * 4; c < at * 4 + 3; c++) {
      const span = body.data[c]! - ground.data[c]!;
      along += (data[c]! - ground.data[c]!) * span;
      distance += span * span;
    }
    const trust = Math.min(1, Math.max(0, (distance - 400) / 1600));
    const byColour = Math.min(1, Math.max(0, along / Math.max(1, distance)));
    const byPlace = Math.min(1, Math.max(0, inside * 2.4 - 0.9));
    const share = byPlace + (byColour - byPlace) * trust;
    for (let c = at * 4; c < at * 4 + 3; c++) {
      data[c] = Math.min(255, Math.max(0, data[c]! + (1 - share) * (body.data[c]! - ground.data[c]!)));
    }
    data[at * 4 + 3] = Math.round(255 * share);
  }
}
