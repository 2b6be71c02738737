import sharp, { type Sharp } from 'sharp';
import { readColour } from '../understanding/readColour.ts';
import { readWishes } from '../understanding/readWishes.ts';
import type { Wishes } from '../understanding/Wishes.ts';
import { castLight } from './castLight.ts';
import { composeAround } from './composeShot.ts';
import type { ImageRequest } from './contract.ts';
import { cutOutProduct, findShown, unclearProduct } from './cutOutProduct.ts';
import { healRegion } from './healRegion.ts';
import { parseRatio, type Size } from './pictureSize.ts';
import { randomFrom } from './randomFrom.ts';
import { unknownPart } from './prepareProduct.ts';
import { recolour } from './recolour.ts';
import { fromRaster, type Raster, readRaster, toLayer } from './Raster.ts';
import { Refusal } from './Refusal.ts';
import { wantsCutOut } from './refuseImpossible.ts';
import { chooseScene } from './scenes.ts';

/**
 * An edited copy of the source, cut to the exact ratio around its middle and never resampled, so that every pixel can
 * go back to where it came from. What the mask protects stays as it is.
 */
export async function editPicture(request: ImageRequest & { source: Buffer }): Promise<Sharp> {
  const whole = await readRaster(sharp(request.source).rotate().toColourspace('srgb').ensureAlpha());
  const picture = await cutToRatio(whole, request.aspectRatio);
  const free = request.mask && (await cutToRatio(await readFreedom(request.mask, whole), request.aspectRatio));
  const edited = await applyEdit(request, picture, free);
  if (!free) return edited;

  // both sides of the mask add up, so that its soft edge stays whole and its hard parts exact
  const cover = toLayer(asCover(free));
  const changed = fromRaster(await readRaster(edited.ensureAlpha())).composite([{ ...cover, blend: 'dest-in' }]);
  const kept = fromRaster(picture).composite([{ ...cover, blend: 'dest-out' }]);
  return fromRaster(await readRaster(changed)).composite([{ ...toLayer(await readRaster(kept)), blend: 'add' }]);
}

/** The values of a mask as the transparency of black. */
function asCover({ data, width, height }: Raster): Raster {
  const cover = Buffer.alloc(data.length * 4);
  for (let at = 0; at < data.length; at++) cover[at * 4 + 3] = data[at]!;
  return { data: cover, width, height, channels: 4 };
}

async function cutToRatio(whole: Raster, aspectRatio: string): Promise<Raster> {
  const ratio = parseRatio(aspectRatio);
  const factor = Math.floor(Math.min(whole.width / ratio.width, whole.height / ratio.height));
  const [width, height] = [factor * ratio.width, factor * ratio.height];
  const cut =
    factor > 0
      ? fromRaster(whole).extract({
          left: (whole.width - width) >> 1,
          top: (whole.height - height) >> 1,
          width,
          height,
        })
      : fromRaster(whole).resize(ratio.width, ratio.height, { fit: 'cover' }); // smaller than the ratio's own numbers
  return readRaster(whole.channels === 1 ? cut.extractChannel(0) : cut);
}

/** How freely each pixel may change: 255 where the mask is transparent. */
async function readFreedom(mask: Buffer, { width, height }: Size): Promise<Raster> {
  const protection = await readRaster(sharp(mask).ensureAlpha().extractChannel(3));
  return readRaster(fromRaster(protection).resize(width, height, { fit: 'fill' }).negate().extractChannel(0));
}

const unableToEdit = '当前模型只能改变颜色、光线和背景，或清除用“框选注释”圈出的内容，无法完成这项修改，本次不会扣费。';

const emptyPicture = '选中的图片是空白的，请先选中要修改的图片，本次不会扣费。';

const unlike = '当前模型一次只能做一种修改，请把要求不同的区域注释分开生成，本次不会扣费。';

const unmarked = '请先用“框选注释”圈出要去掉的地方，当前模型才能清除它，本次不会扣费。';

const asksToRemove =
  /不要了?(?=$|[，。,\s])|[去删抹擦清消][掉了]|[去删移]除|拿掉|擦|弄[掉没干]|去一下|水印|划痕|污渍|脏|指纹|灰尘|线头|[Pp]掉|remove|erase|delete/;
const asksForBackground = /(?:换|改|重做)[^，。；\n不]{0,12}背景|背景[^，。；\n不]{0,6}[换改乱丑]/;
const asksForMore =
  /精修|修图|美化|优化|提升|(?<!不)(?:清晰|好看|高级)|质感|瑕疵|锐|对比度|曝光|白平衡|校[正准]|太灰|鲜艳/;

/** Does what is certainly asked. Nobody pays for the picture that they already have. */
async function applyEdit({ prompt, transparent, seed }: ImageRequest, picture: Raster, free?: Raster): Promise<Sharp> {
  if (!findShown(picture)) throw new Refusal(emptyPicture);
  const { wishes, kind, notes } = readEdit(prompt);
  const { text, impossible, elsewhere, words, place, ground, paint, light } = wishes;
  if (transparent) return removeBackground(picture);
  if (new Set(notes.map(nameEdit)).size > 1) throw new Refusal(unlike);
  const first = notes.length > 0 ? '删去区域注释，' : '';
  const beside = text.replace(/[^，。；！\n]*(?:背景|底|抠|扣|透明)[^，。；！\n]*/g, '');
  const isAlone = !paint && !light && words.length === 0 && !asksToRemove.test(beside);
  if (wantsCutOut(wishes, !first && isAlone, first)) return removeBackground(picture);
  if (free && (kind.startsWith('删除') || asksToRemove.test(text))) {
    const healed = await healRegion(picture, free);
    if (healed === picture) throw new Refusal(unmarked);
    return fromRaster(healed);
  }
  if (impossible || elsewhere || words.length > 0) throw new Refusal(unableToEdit);
  if (kind.startsWith('重做商品背景') || place || ground || asksForBackground.test(text))
    return replaceBackground(picture, wishes, seed);
  if (asksToRemove.test(text)) throw new Refusal(unmarked);
  // who has marked what to replace need not say more than the colour
  const colour = paint?.colour ?? (kind.includes('只替换') ? readColour(text) : undefined);
  if (colour) return fromRaster(await recolour(picture, colour, await findProduct(picture, free, paint?.part)));
  if (light || /布光|光线|曝光、反射/.test(kind)) return castLight(picture, light ?? {});
  if (kind.includes('只替换') || !asksForMore.test(text)) throw new Refusal(unableToEdit);
  return retouch(picture, free);
}

/**
 * A request ends with a sentence that tells the kind of edit; before it stand the user's own words. Notes on regions
 * come with explanations of where they are, which are no wishes.
 */
function readEdit(prompt: string): { wishes: Wishes; kind: string; notes: string[] } {
  const paragraphs = prompt.split('\n\n');
  const kind = paragraphs.at(-1)!;
  const notes = Array.from(prompt.matchAll(/^注释 #\d+（.*?）：(.*)/gm), ([, text = '']) => text);
  if (notes.length === 0)
    return { wishes: readWishes(paragraphs.slice(0, Math.max(1, paragraphs.length - 1)).join('\n')), kind, notes };
  const [overall = ''] = prompt.split(/^请严格按照以下画布区域注释/m);
  return { wishes: readWishes([overall.trim(), ...notes].join('\n')), kind, notes };
}

/** All marked regions together get one edit: what two notes ask for has to be the same. */
const nameEdit = (note: string): string =>
  asksToRemove.test(note) ? 'removal' : JSON.stringify(readWishes(note).paint?.colour ?? null);

async function freeProduct(picture: Raster) {
  const photo = await fromRaster(picture).png({ compressionLevel: 1 }).toBuffer();
  const cutOut = await cutOutProduct(photo, Math.max(picture.width, picture.height));
  if (!cutOut) throw new Refusal(`${unclearProduct}。`);
  return cutOut;
}

/** Beyond it a marked region shows more than one part of a product. */
const largestPart = 0.35;

/** Where the product lies in the free part; a note's frame always holds some of its surroundings. */
async function findProduct(picture: Raster, free?: Raster, part?: string): Promise<Raster> {
  const product = await readRaster(await removeBackground(picture));
  const region = await readRaster(fromRaster(product).extractChannel(3));
  const count = (): number => region.data.reduce((sum, value) => (value > 127 ? sum + 1 : sum), 0);
  const whole = count();
  if (free) region.data.forEach((value, at) => (region.data[at] = Math.min(value, free.data[at]!)));
  const marked = count();
  if (marked === 0) throw new Refusal(unableToEdit);
  if (part && marked > whole * largestPart) throw new Refusal(unknownPart(part));
  return region;
}

async function removeBackground(picture: Raster): Promise<Sharp> {
  const cutOut = await freeProduct(picture);
  const { product, place } = cutOut;
  const { width, height } = picture;
  const canvas = sharp({ create: { width, height, channels: 4, background: '#0000' } });
  return canvas.composite([toLayer(product, place.left, place.top)]);
}

async function replaceBackground(picture: Raster, wishes: Wishes, seed: string): Promise<Sharp> {
  const cutOut = await freeProduct(picture);
  const { width, height } = picture;
  const { ground, light } = wishes;
  const shot = {
    cutOut,
    scene: chooseScene(wishes, undefined, 0),
    size: { width, height },
    hue: ground?.hue ?? 40,
    ground,
    light,
    random: randomFrom(seed),
    variant: 0,
  };
  return composeAround(shot, cutOut.place);
}

/** Only a whole picture gets other levels: a part of it would stand out. */
function retouch(picture: Raster, free?: Raster): Sharp {
  const clean = fromRaster(picture).median(3).sharpen({ sigma: 1 });
  return free ? clean : clean.normalise({ lower: 0.5, upper: 99.5 }).modulate({ saturation: 1.06 });
}
