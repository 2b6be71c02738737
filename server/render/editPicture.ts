import sharp, { type Sharp } from 'sharp';
import { composeAround } from './composeShot.ts';
import type { ImageRequest } from './contract.ts';
import { cutOutProduct, unclearProduct } from './cutOutProduct.ts';
import { healRegion } from './healRegion.ts';
import { parseRatio, type Size } from './pictureSize.ts';
import { randomFrom } from './randomFrom.ts';
import { readColour, readGroundColour } from './readColour.ts';
import { recolour } from './recolour.ts';
import { fromRaster, type Raster, readRaster, toLayer } from './Raster.ts';
import { Refusal } from './Refusal.ts';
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

const unableToEdit = '当前模型只能改变颜色、光线和背景，或清除选中的内容，无法完成这项修改，本次不会扣费。';
const asksForChange = /换|替|添|加上|增加|放上|变成|改成|改为|删|去掉|移除/;
const asksForLight = /光|亮|暗|影|色温|白平衡/;
/** As in 亮黄色 and 哑光绿色 */
const shadeOfColour = /(?:[哑亚亮]光|[亮暗])(?=[^，。、；\n]{0,4}色)/g;
const asksForGround = /(背景|场景|台面|桌|地面|墙).{0,6}[换改变]|[换改变].{0,8}(背景|场景|台面|桌|地面|墙)/;

async function applyEdit({ prompt, transparent, seed }: ImageRequest, picture: Raster, free?: Raster): Promise<Sharp> {
  const { wishes, kind } = readEdit(prompt);
  if (transparent || kind.includes('透明背景')) return removeBackground(picture);
  if (free && /删除|去掉|去除|移除|擦除|清除/.test(wishes + kind)) return fromRaster(await healRegion(picture, free));
  if (/背景/.test(kind) || asksForGround.test(wishes)) return replaceBackground(picture, wishes, seed);
  const colour = readColour(wishes);
  const isLightWork = /布光|光线|曝光/.test(kind) && !asksForChange.test(wishes);
  if (isLightWork || asksForLight.test(!colour ? wishes : wishes.replaceAll(shadeOfColour, ''))) {
    return relight(picture);
  }
  if (colour) return fromRaster(await recolour(picture, colour, await findProduct(picture, free)));
  if (asksForChange.test(wishes) || kind.includes('只替换')) {
    throw new Refusal(unableToEdit);
  }
  return retouch(picture);
}

/**
 * A request ends with a sentence that tells the kind of edit; before it stand the user's own words. Notes on regions
 * come with explanations of where they are, which are no wishes.
 */
function readEdit(prompt: string): { wishes: string; kind: string } {
  const paragraphs = prompt.split('\n\n');
  const kind = paragraphs.at(-1)!;
  const notes = Array.from(prompt.matchAll(/^注释 #\d+（.*?）：(.*)/gm), ([, text = '']) => text);
  if (notes.length === 0) return { wishes: paragraphs.slice(0, Math.max(1, paragraphs.length - 1)).join('\n'), kind };
  const [overall = ''] = prompt.split(/^请严格按照以下画布区域注释/m);
  return { wishes: [overall.trim(), ...notes].join('\n'), kind };
}

async function freeProduct(picture: Raster) {
  const photo = await fromRaster(picture).png({ compressionLevel: 1 }).toBuffer();
  const cutOut = await cutOutProduct(photo, Math.max(picture.width, picture.height));
  if (!cutOut) throw new Refusal(`${unclearProduct}。`);
  return cutOut;
}

/** Where the product lies in the free part; a note's frame always holds some of its surroundings. */
async function findProduct(picture: Raster, free?: Raster): Promise<Raster> {
  const product = await readRaster(await removeBackground(picture));
  const region = await readRaster(fromRaster(product).extractChannel(3));
  if (free) region.data.forEach((value, at) => (region.data[at] = Math.min(value, free.data[at]!)));
  if (!region.data.some((value) => value > 127)) throw new Refusal(unableToEdit);
  return region;
}

async function removeBackground(picture: Raster): Promise<Sharp> {
  const cutOut = await freeProduct(picture);
  const { product, place } = cutOut;
  const { width, height } = picture;
  const canvas = sharp({ create: { width, height, channels: 4, background: '#0000' } });
  return canvas.composite([toLayer(product, place.left, place.top)]);
}

async function replaceBackground(picture: Raster, wishes: string, seed: string): Promise<Sharp> {
  const cutOut = await freeProduct(picture);
  const random = randomFrom(seed);
  const { width, height } = picture;
  const ground = readGroundColour(wishes);
  const shot = {
    cutOut,
    scene: chooseScene(wishes, undefined, 0),
    size: { width, height },
    hue: ground?.hue ?? 40,
    ground,
    random,
    variant: 0,
  };
  return composeAround(shot, cutOut.place);
}

/** A soft key light from the upper left, with a little more contrast. */
async function relight(picture: Raster): Promise<Sharp> {
  const { width, height } = picture;
  const glow = `<svg xmlns="http://www.w3.org/2000/svg" width="64" height="64"><defs><radialGradient id="g" cx=".25" cy=".15" r="1.1"><stop offset="0" stop-color="#fff3df"/><stop offset=".55" stop-color="#8a8682"/><stop offset="1" stop-color="#5d5c60"/></radialGradient></defs><rect width="64" height="64" fill="url(#g)"/></svg>`;
  const light = await readRaster(
    sharp(await sharp(Buffer.from(glow)).png().toBuffer())
      .resize(width, height, { fit: 'fill' })
      .removeAlpha(),
  );
  const lit = await readRaster(fromRaster(picture).composite([{ ...toLayer(light), blend: 'soft-light' }]));
  return fromRaster(lit).modulate({ brightness: 1.05, saturation: 1.04 });
}

const retouch = (picture: Raster): Sharp => fromRaster(picture).median(3).sharpen({ sigma: 1 });
