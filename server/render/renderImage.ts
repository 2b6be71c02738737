import sharp from 'sharp';
import type { Sharp } from 'sharp';
import { composeSheet } from './composeSheet.ts';
import { composeShot } from './composeShot.ts';
import type { Shot } from './composeShot.ts';
import type { ImageRequest } from './contract.ts';
import { cutOutProduct } from './cutOutProduct.ts';
import { drawProduct } from './drawProduct.ts';
import { editPicture } from './editPicture.ts';
import { encodePicture } from './encodePicture.ts';
import { extendPicture } from './extendPicture.ts';
import { measureColouring } from './measureColouring.ts';
import { sizeForArea } from './pictureSize.ts';
import type { Size } from './pictureSize.ts';
import { randomFrom } from './randomFrom.ts';
import { readHeadline, readHue, readWishes } from './readWishes.ts';
import { fromRaster, readRaster } from './Raster.ts';
import { chooseScene } from './scenes.ts';
import { sheetLayouts } from './sheetLayouts.ts';

/** One picture as an image model would answer the request. */
export async function renderImage(request: ImageRequest): Promise<Buffer> {
  const { purpose, source, aspectRatio, format } = request;
  if (source && purpose === 'ratio_outpaint') return encodePicture(await extendPicture(source, aspectRatio), format);
  if (source && purpose === 'canvas_ai_edit') return encodePicture(await editPicture({ ...request, source }), format);
  return encodePicture(await photograph(request), format);
}

async function photograph({
  prompt,
  presetId,
  source,
  references,
  seed,
  transparent,
  aspectRatio,
  area,
}: ImageRequest): Promise<Sharp> {
  const size = sizeForArea(aspectRatio, area);
  const random = randomFrom(seed);
  const wishes = readWishes(prompt);
  const [photo, ...moods] = source ? [source, ...references] : references;

  const cutOut = photo
    ? await cutOutProduct(photo, Math.max(1600, size.width, size.height))
    : await drawProduct(wishes, random);
  if (!cutOut) return cropPhoto(photo!, size);
  if (transparent) {
    const inside = { width: Math.round(size.width * 0.8), height: Math.round(size.height * 0.8) };
    const product = await fromRaster(cutOut.product)
      .resize({ ...inside, fit: 'inside' })
      .png({ compressionLevel: 1 })
      .toBuffer();
    return sharp({ create: { ...size, channels: 4, background: '#0000' } }).composite([{ input: product }]);
  }

  const mood =
    moods[0] &&
    (await measureColouring(await readRaster(sharp(moods[0]).rotate().resize(64, 64, { fit: 'fill' }).removeAlpha())));
  const productHue = (await measureColouring(cutOut.product)).hue;
  const shot: Shot = {
    cutOut,
    scene: chooseScene(wishes, presetId, random),
    size,
    hue: readHue(wishes) ?? mood?.hue ?? (productHue ?? 40) + (random() - 0.5) * 50,
    random,
  };
  const layout = sheetLayouts[presetId ?? ''];
  return layout ? composeSheet(shot, layout, readHeadline(wishes)) : (await composeShot(shot)).picture;
}

/** A photo that already shows a scene keeps it: cropped around what it shows, a little fresher. */
const cropPhoto = (photo: Buffer, size: Size): Sharp =>
  sharp(photo)
    .rotate()
    .resize({ ...size, fit: 'cover', position: 'attention' })
    .modulate({ brightness: 1.03, saturation: 1.06 })
    .sharpen({ sigma: 0.8 });
