import sharp, { type Sharp } from 'sharp';
import type { Frame, Light } from '../understanding/Wishes.ts';
import { castLight } from './castLight.ts';
import { composeSheet, titlePhoto } from './composeSheet.ts';
import { composeShot, type Shot } from './composeShot.ts';
import type { ImageRequest } from './contract.ts';
import { type CutOut, unclearProduct } from './cutOutProduct.ts';
import { editPicture } from './editPicture.ts';
import { encodePicture } from './encodePicture.ts';
import { extendPicture } from './extendPicture.ts';
import { measureColouring } from './measureColouring.ts';
import { inTurn } from './inTurn.ts';
import { type Size, sizeForArea } from './pictureSize.ts';
import { randomFrom } from './randomFrom.ts';
import { prepareProduct } from './prepareProduct.ts';
import { type Brief, readBrief } from './readBrief.ts';
import { fromRaster, readRaster, toLayer } from './Raster.ts';
import { Refusal } from './Refusal.ts';
import { chooseScene } from './scenes.ts';
import { sheetTemplates, titledTemplate } from './sheetLayouts.ts';
import { chooseSheetWords } from './chooseSheetWords.ts';
import { refuseImpossible, wantsCutOut } from './refuseImpossible.ts';

/** One picture as an image model would answer the request. */
export async function renderImage(request: ImageRequest): Promise<Buffer> {
  const { purpose, source, references, aspectRatio, format } = request;
  if (source && purpose === 'ratio_outpaint') {
    const extend = (longestEdge?: number): Promise<Sharp> => extendPicture(source, aspectRatio, longestEdge);
    return encodePicture(await extend(), format, async () => encodePicture(await extend(2048), format));
  }
  if (source && purpose === 'canvas_ai_edit') {
    const edited = await editPicture({ ...request, source });
    // It goes back to where it came from, with all its pixels and colours.
    return encodePicture(edited, format, () => encodePicture(edited, 'webp'));
  }
  const { presetId, wishes } = readBrief(request.prompt);
  const first = source || references.length > 0 ? '' : '添加商品图，';
  // Only a template whose text was sent is in the way: each card of the canvas names one.
  const canBe = !first && (!presetId || presetId === 'white-main');
  const transparent = request.transparent || wantsCutOut(wishes, canBe, first);
  const picture = await photograph({ ...request, transparent }, { presetId: presetId ?? request.presetId, wishes });
  return encodePicture(picture, transparent && format === 'jpeg' ? 'png' : format);
}

/** Of sets that take on a colour. */
const toneHues = { warm: 32, cool: 212 };

async function photograph(request: ImageRequest, { presetId, wishes }: Brief): Promise<Sharp> {
  const { source, references, transparent, variant } = request;
  const size = sizeForArea(request.aspectRatio, request.area);
  const random = randomFrom(request.seed);
  refuseImpossible(wishes, presetId);
  const [photo, mood] = source ? [source, ...references] : references;
  const template = sheetTemplates[presetId ?? ''] ?? (wishes.isTitled ? titledTemplate : undefined);
  const words = chooseSheetWords(wishes, template !== titledTemplate);

  const { light, place, ground, tint, paint, keepsBackground } = wishes;
  if (photo && keepsBackground && !transparent) {
    if (paint) throw new Refusal('当前模型换商品颜色时无法保留原来的背景，请改用 AI 修图，本次不会扣费。');
    const isTitled = template && !words.isWordless;
    const kept = await betterPhoto(isTitled ? await makeRoom(photo) : photo, size, variant, light);
    return isTitled ? titlePhoto(kept, template, words, { size, variant }) : kept;
  }

  const cutOut = await prepareProduct(request, Math.max(1400, size.width, size.height));
  if (!cutOut) {
    // who asks for nothing that needs the product alone gets a better photo
    const isFree =
      !transparent && !template && !paint && !place && !ground && !tint && (!presetId || presetId === 'custom');
    if (isFree) return betterPhoto(photo!, size, variant, light);
    throw new Refusal(`${unclearProduct}。`);
  }
  if (transparent) return showAlone(cutOut, size, variant, light);

  const moodHue = mood && (await measureColouring(await readRaster(sharp(mood).resize(64, 64).removeAlpha()))).hue;
  const ownHue = (await measureColouring(cutOut.product)).hue ?? 40;
  const shot: Shot = {
    cutOut,
    scene: chooseScene(wishes, presetId, variant),
    size,
    hue: (light?.tone && toneHues[light.tone]) ?? moodHue ?? ownHue + (random() - 0.5) * 50,
    ground: ground ?? tint,
    light,
    random,
    variant,
    ...frameShot(wishes.frame),
  };
  return template ? composeSheet(shot, template, words) : (await composeShot(shot)).picture;
}

/** As large and at the side as the user wants the product. */
function frameShot({ size, side }: Frame = {}): Pick<Shot, 'cover' | 'breadth' | 'across'> {
  const isAside = side === 'left' || side === 'right';
  const [cover, breadth] = size === 'large' ? [0.82, 0.88] : size === 'small' ? [0.38, 0.42] : [undefined, undefined];
  return {
    ...(cover && { cover }),
    ...((breadth || isAside) && { breadth: isAside ? Math.min(breadth ?? 1, 0.52) : breadth }),
    ...(side && { across: { left: 0.32, middle: 0.5, right: 0.68 }[side] }),
  };
}

/** The pictures of a series differ in light and size; none is so bright that a white product loses its relief. */
async function showAlone({ product }: CutOut, size: Size, variant: number, light?: Light): Promise<Sharp> {
  const cover = inTurn([0.8, 0.74, 0.77, 0.71], variant);
  const [width, height] = [Math.round(size.width * cover), Math.round(size.height * cover)];
  const resized = await readRaster(fromRaster(product).resize(width, height, { fit: 'inside' }));
  const shown = await readRaster(await castLight(resized, { ...inTurn(moods.slice(0, 3), variant), ...light }));
  const [left, top] = [(size.width - shown.width) >> 1, (size.height - shown.height) >> 1];
  return sharp({ create: { ...size, channels: 4, background: '#0000' } }).composite([toLayer(shown, left, top)]);
}

/** The photo with more of its background above and below the product, for a title. */
async function makeRoom(photo: Buffer): Promise<Buffer> {
  const { width, height } = (await sharp(photo).metadata()).autoOrient;
  return (await extendPicture(photo, `${width}:${Math.round(height * 1.35)}`, 2048)).png().toBuffer();
}

/** The light of each picture of a series. */
const moods: Light[] = [
  { side: 'left' },
  { side: 'right' },
  { side: 'top' },
  { side: 'left', strength: 'bright' },
  { side: 'right', strength: 'bright' },
];

/** A photo whose product can't be freed keeps its own scene, whole, in better light. */
async function betterPhoto(photo: Buffer, { width, height }: Size, variant: number, light?: Light): Promise<Sharp> {
  const whole = await readRaster(await extendPicture(photo, `${width}:${height}`, Math.max(width, height)));
  const exposed = fromRaster(whole)
    .resize(width, height, { fit: 'fill' })
    .normalise({ lower: 0.5, upper: 99.5 })
    .modulate({ saturation: 1.04 });
  const lit = await castLight(await readRaster(exposed), { ...inTurn(moods, variant), ...light });
  return fromRaster(await readRaster(lit)).sharpen({ sigma: 0.8 });
}
