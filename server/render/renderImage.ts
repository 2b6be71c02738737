import sharp, { type Sharp } from 'sharp';
import { composeSheet } from './composeSheet.ts';
import { composeShot, type Shot } from './composeShot.ts';
import type { ImageRequest } from './contract.ts';
import { type CutOut, cutOutProduct } from './cutOutProduct.ts';
import { drawProduct } from './drawProduct.ts';
import { editPicture } from './editPicture.ts';
import { encodePicture } from './encodePicture.ts';
import { extendPicture } from './extendPicture.ts';
import { measureColouring } from './measureColouring.ts';
import { type Size, sizeForArea } from './pictureSize.ts';
import { randomFrom } from './randomFrom.ts';
import { readBackgroundHue, readBrief, readHeadline } from './readBrief.ts';
import { fromRaster, readRaster, toLayer } from './Raster.ts';
import { chooseScene } from './scenes.ts';
import { sheetLayouts } from './sheetLayouts.ts';
import { trimSurroundings } from './trimSurroundings.ts';

/** One picture as an image model would answer the request. */
export async function renderImage(request: ImageRequest): Promise<Buffer> {
  const { purpose, source, aspectRatio, format } = request;
  if (source && purpose === 'ratio_outpaint') {
    const extend = (longestEdge?: number): Promise<Sharp> => extendPicture(source, aspectRatio, longestEdge);
    return encodePicture(await extend(), format, () => extend(2048));
  }
  if (source && purpose === 'canvas_ai_edit') return encodePicture(await editPicture({ ...request, source }), format);
  return encodePicture(await photograph(request), format);
}

async function photograph(request: ImageRequest): Promise<Sharp> {
  const { source, references, transparent } = request;
  const size = sizeForArea(request.aspectRatio, request.area);
  const random = randomFrom(request.seed);
  const { presetId, wishes } = readBrief(request.prompt, request.presetId);
  const [photo, mood] = source ? [source, ...references] : references;

  const detail = Math.max(1400, size.width, size.height);
  const cutOut = photo ? await cutOutProduct(await trimSurroundings(photo), detail) : await drawProduct(wishes, random);
  if (!cutOut) return cropPhoto(photo!, size);
  if (transparent) return showAlone(cutOut, size);

  const moodHue = mood && (await measureColouring(await readRaster(sharp(mood).resize(64, 64).removeAlpha()))).hue;
  const ownHue = (await measureColouring(cutOut.product)).hue ?? 40;
  const shot: Shot = {
    cutOut,
    scene: chooseScene(wishes, presetId, random),
    size,
    hue: readBackgroundHue(wishes) ?? moodHue ?? ownHue + (random() - 0.5) * 50,
    random,
  };
  const layout = sheetLayouts[presetId ?? ''];
  return layout ? composeSheet(shot, layout, readHeadline(wishes)) : (await composeShot(shot)).picture;
}

async function showAlone({ product }: CutOut, size: Size): Promise<Sharp> {
  const [width, height] = [Math.round(size.width * 0.8), Math.round(size.height * 0.8)];
  const shown = await readRaster(fromRaster(product).resize(width, height, { fit: 'inside' }));
  const [left, top] = [(size.width - shown.width) >> 1, (size.height - shown.height) >> 1];
  return sharp({ create: { ...size, channels: 4, background: '#0000' } }).composite([toLayer(shown, left, top)]);
}

/** A photo that already shows a scene keeps it: cropped around what it shows, a little fresher. */
const cropPhoto = (photo: Buffer, size: Size): Sharp =>
  sharp(photo)
    .rotate()
    .resize({ ...size, fit: 'cover', position: 'attention' })
    .modulate({ brightness: 1.03, saturation: 1.06 })
    .sharpen({ sigma: 0.8 });
