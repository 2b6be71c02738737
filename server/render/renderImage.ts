import sharp, { type Sharp } from 'sharp';
import { estimateNotice } from '../../shared/productShotPresets.ts';
import { composeSheet } from './composeSheet.ts';
import { composeShot, type Shot } from './composeShot.ts';
import type { ImageRequest } from './contract.ts';
import { type CutOut, unclearProduct } from './cutOutProduct.ts';
import { editPicture } from './editPicture.ts';
import { encodePicture } from './encodePicture.ts';
import { extendPicture } from './extendPicture.ts';
import { measureColouring } from './measureColouring.ts';
import { estimateMeasures } from './estimateMeasures.ts';
import { findImpossibleWish } from './findImpossibleWish.ts';
import { frameProduct } from './outlineBySight.ts';
import { type Size, sizeForArea } from './pictureSize.ts';
import { randomFrom } from './randomFrom.ts';
import { prepareProduct } from './prepareProduct.ts';
import { isWordless, readBrief, readMeasures } from './readBrief.ts';
import { readGroundColour } from './readColour.ts';
import { fromRaster, readRaster, toLayer } from './Raster.ts';
import { Refusal } from './Refusal.ts';
import { chooseScene, findScene } from './scenes.ts';
import { sheetLayouts, titledLayout } from './sheetLayouts.ts';
import { cutText } from './writePrompt.ts';

/** One picture as an image model would answer the request. */
export async function renderImage(request: ImageRequest): Promise<Buffer> {
  const { purpose, source, aspectRatio, format } = request;
  if (source && purpose === 'ratio_outpaint') {
    const extend = (longestEdge?: number): Promise<Sharp> => extendPicture(source, aspectRatio, longestEdge);
    return encodePicture(await extend(), format, async () => encodePicture(await extend(2048), format));
  }
  if (source && purpose === 'canvas_ai_edit') {
    const edited = await editPicture({ ...request, source });
    // It goes back to where it came from, with all its pixels and colours.
    return encodePicture(edited, format, () => encodePicture(edited, 'webp'));
  }
  return encodePicture(await photograph(request), format);
}

async function photograph(request: ImageRequest): Promise<Sharp> {
  const { source, references, transparent, variant } = request;
  const size = sizeForArea(request.aspectRatio, request.area);
  const random = randomFrom(request.seed);
  const { presetId, headline, colour, wishes } = readBrief(request.prompt, request.presetId);
  const impossible = findImpossibleWish(wishes, presetId);
  if (impossible) throw new Refusal(`当前模型做不出“${cutText(impossible, 20)}”这样的效果，本次不会扣费。`);
  const [photo, mood] = source ? [source, ...references] : references;

  const cutOut = await prepareProduct(request, Math.max(1400, size.width, size.height));
  const layout = sheetLayouts[presetId ?? ''] ?? (headline ? titledLayout : undefined);
  if (!cutOut) {
    // who asks for nothing that needs the product alone gets a better photo
    const isFree = !transparent && !layout && !colour && !findScene(wishes) && (!presetId || presetId === 'custom');
    if (isFree) return betterPhoto(photo!, size, variant);
    throw new Refusal(`${unclearProduct}。`);
  }
  if (transparent) return showAlone(cutOut, size);

  const moodHue = mood && (await measureColouring(await readRaster(sharp(mood).resize(64, 64).removeAlpha()))).hue;
  const ownHue = (await measureColouring(cutOut.product)).hue ?? 40;
  const named = readGroundColour(wishes);
  const shot: Shot = {
    cutOut,
    scene: chooseScene(wishes, presetId, variant),
    size,
    hue: (named?.saturation ? named.hue : moodHue) ?? ownHue + (random() - 0.5) * 50,
    // without a photo it is the product's, unless the text speaks of the background
    ground: photo || /墙|背景/.test(wishes) ? named : undefined,
    random,
    variant,
  };
  if (!layout) return (await composeShot(shot)).picture;
  const told = readMeasures(wishes);
  const measures = told.length > 0 ? told : estimateMeasures(wishes, cutOut.product);
  const note = told.length > 0 ? undefined : estimateNotice;
  return composeSheet(shot, layout, { headline, isWordless: isWordless(wishes), measures, note });
}

async function showAlone({ product }: CutOut, size: Size): Promise<Sharp> {
  const [width, height] = [Math.round(size.width * 0.8), Math.round(size.height * 0.8)];
  const shown = await readRaster(fromRaster(product).resize(width, height, { fit: 'inside' }));
  const [left, top] = [(size.width - shown.width) >> 1, (size.height - shown.height) >> 1];
  return sharp({ create: { ...size, channels: 4, background: '#0000' } }).composite([toLayer(shown, left, top)]);
}

/** The light of each picture of a series: its side, its colour, and how near the camera is. */
const moods = [
  { side: 0.15, light: '#fff6e8', dark: '#6c6a70', nearness: 1 },
  { side: 0.9, light: '#fff0d6', dark: '#5f5a58', nearness: 1.14 },
  { side: 0.5, light: '#f6f8ff', dark: '#70727a', nearness: 1.06 },
  { side: 0.1, light: '#ffe6c4', dark: '#574f52', nearness: 1.22 },
  { side: 0.85, light: '#eef4ff', dark: '#5e6370', nearness: 1.1 },
];

/** A photo whose product can't be freed keeps its own scene, in better light and with a closer crop. */
async function betterPhoto(photo: Buffer, size: Size, variant: number): Promise<Sharp> {
  const { side, light, dark, nearness } = moods[variant % moods.length]!;
  const whole = await readRaster(sharp(photo).rotate().toColourspace('srgb').flatten({ background: '#fff' }));
  const product = (await frameProduct(whole)) ?? { left: 0, top: 0, width: whole.width, height: whole.height };
  // as near as the camera goes without cutting the product
  const widest = Math.min(whole.width / size.width, whole.height / size.height);
  const closest = Math.max(product.width / size.width, product.height / size.height) * 0.75;
  const scale = Math.min(widest, Math.max(widest / nearness, closest));
  const [width, height] = [Math.floor(size.width * scale) || 1, Math.floor(size.height * scale) || 1];
  const aside = variant % 2 ? 0.46 : 0.54;
  const left = Math.round(Math.min(whole.width - width, Math.max(0, product.left + product.width / 2 - width * aside)));
  const top = Math.round(Math.min(whole.height - height, Math.max(0, product.top + product.height / 2 - height / 2)));
  const glow = `<svg xmlns="http://www.w3.org/2000/svg" width="${size.width}" height="${size.height}"><radialGradient id="g" cx="${side}" cy=".15" r="1.1"><stop offset="0" stop-color="${light}"/><stop offset=".6" stop-color="#858381"/><stop offset="1" stop-color="${dark}"/></radialGradient><rect width="100%" height="100%" fill="url(#g)"/></svg>`;
  const exposed = await readRaster(
    fromRaster(whole)
      .extract({ left, top, width, height })
      .resize(size.width, size.height, { fit: 'fill' })
      .normalise({ lower: 0.5, upper: 99.5 })
      .modulate({ saturation: 1.08 }),
  );
  return fromRaster(exposed)
    .composite([{ input: Buffer.from(glow), blend: 'soft-light' }])
    .sharpen({ sigma: 0.8 });
}
