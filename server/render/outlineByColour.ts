import { findDistinctProduct, type Found } from './findDistinctProduct.ts';
import { findPaleProduct } from './findPaleProduct.ts';
import { type Backdrop, fitBackground } from './fitBackground.ts';
import { type Faintest, isCleanCut } from './isCleanCut.ts';
import { connectedRegions, type Mask, shrink, toGrey } from './masks.ts';
import { fromRaster, type Raster, readRaster, shrinkTo } from './Raster.ts';
import { refineOutline, type RefinedOutline } from './refineOutline.ts';
import { type Point, traceOutlines } from './traceOutlines.ts';

/** Stronger grain hides the edges of a pale product. */
const faintGrain = 0.6;

/** The outlines of a product whose colours differ from its surroundings; undefined when it doesn't come out clean. */
export const outlineByColour = async (photo: Raster): Promise<RefinedOutline[] | undefined> =>
  (await outlinePale(photo)) ?? (await outlineDistinct(photo));

async function outlineDistinct(photo: Raster): Promise<RefinedOutline[] | undefined> {
  const small = await shrinkTo(256, photo);
  const backdrop = fitBackground(small);
  const found = await findDistinctProduct(small, backdrop);
  return refine(photo, small, found, { step: 8, share: 0.018 });
}

async function outlinePale(photo: Raster): Promise<RefinedOutline[] | undefined> {
  if (measureGrain(photo) > faintGrain) return undefined;
  const small = await readRaster(fromRaster(await shrinkTo(480, photo)).blur(0.7));
  const backdrop = fitBackground(small);
  if (!backdrop) return undefined;
  const found = findPaleProduct(small, backdrop);
  if (holdsBareGround(small, backdrop, found.isProduct)) return undefined;
  const isProduct = await smoothOutline(found.isProduct, small.width);
  return refine(photo, small, { ...found, isProduct }, { step: 4, share: 0.06 });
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
function refine(photo: Raster, small: Raster, found: Found, faintest: Faintest): RefinedOutline[] | undefined {
  const scale = photo.width / small.width;
  const outlines = traceOutlines(found.isProduct, small.width).map((outline) => {
    const rough = outline.map(([x, y]): Point => [x * scale, y * scale]);
    return refineOutline(photo, rough, Math.ceil(scale * 1.6));
  });
  return isCleanCut(small, found, outlines, faintest) ? outlines : undefined;
}
