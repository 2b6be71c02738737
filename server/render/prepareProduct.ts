import { createHash } from 'node:crypto';
import type { ImageRequest } from './contract.ts';
import { type CutOut, cutOutProduct } from './cutOutProduct.ts';
import { drawProduct } from './drawProduct.ts';
import { randomFrom } from './randomFrom.ts';
import { fromRaster, readRaster } from './Raster.ts';
import { readBrief } from './readBrief.ts';
import type { Colour } from '../understanding/readColour.ts';
import { recolour } from './recolour.ts';
import { Refusal } from './Refusal.ts';
import { trimSurroundings } from './trimSurroundings.ts';

/**
 * The product that a request shows, in the colour that was asked for last; undefined when its photo doesn't set it free.
 * A picture that was made here leads back to its first photo, where the product is clearest.
 */
export async function prepareProduct(
  { origin, source, references, seed, prompt }: ImageRequest,
  detail: number,
): Promise<CutOut | undefined> {
  const { photo = source ?? references[0], prompts } = origin ?? { prompts: [] };
  const isDrawn = origin?.seed !== undefined || !photo;
  const cutOut = isDrawn
    ? await drawProduct(readBrief(prompts[0] ?? prompt).wishes.text, randomFrom(origin?.seed ?? seed))
    : await freeProduct(photo, detail);
  const coats = [...prompts, prompt].flatMap((text) => readBrief(text).wishes.paint ?? []);
  const part = coats.find((coat) => coat.part);
  if (part) throw new Refusal(unknownPart(part.part!));
  const colour = coats.at(-1)?.colour;
  return cutOut && colour ? paint(cutOut, colour) : cutOut;
}

/** A product is never painted where nobody asked for it. */
export const unknownPart = (part: string): string => `当前模型无法从照片里单独分出“${part}”来改颜色，本次不会扣费。`;

async function paint({ product, ...cutOut }: CutOut, colour: Colour): Promise<CutOut> {
  const rim = 1; // pixels that are hardly covered are painted as well
  const cover = await readRaster(fromRaster(product).extractChannel(3).threshold(rim));
  return { ...cutOut, product: await recolour(product, colour, cover) };
}

let latest: { key: string; cutOut: Promise<CutOut | undefined> } | undefined;

/** The pictures of a series share the product, which takes longer to free than to photograph. */
function freeProduct(photo: Buffer, detail: number): Promise<CutOut | undefined> {
  const key = `${createHash('sha256').update(photo).digest('hex')} ${detail}`;
  if (latest?.key !== key) {
    const cutOut = trimSurroundings(photo).then((trimmed) => cutOutProduct(trimmed, detail));
    latest = { key, cutOut };
    cutOut.catch(() => (latest = undefined)); // the next picture tries again
  }
  return latest.cutOut;
}
