import sharp from 'sharp';
import type { CutOut } from './cutOutProduct.ts';
import { hueTurn } from './hueTurn.ts';
import { readRaster } from './Raster.ts';
import { readHue } from './readBrief.ts';
import { stillPath } from './stillPath.ts';

const forms: [form: string, words: RegExp][] = [
  ['tumbler', /保温杯|水杯|水壶|随行杯|杯壶/],
  ['mug', /马克杯|咖啡杯|茶杯|杯/],
  ['lamp', /灯/],
  ['vase', /花瓶|陶瓷|摆件|花器/],
  ['jar', /罐|霜|膏|蜡烛|香薰|面膜/],
  ['box', /盒|箱|包装|礼物|礼品/],
  ['bottle', /瓶|乳|液|露|香水|洗/],
];

/** The hue in which the products were rendered; greys in them stay grey. */
const ownHue = 212;

/** A product for requests without a photo: the form that the words name, in their colour. */
export async function drawProduct(wishes: string, random: () => number): Promise<CutOut> {
  const form = forms.find(([, words]) => words.test(wishes))?.[0] ?? forms[Math.floor(random() * forms.length)]![0];
  const hue = readHue(wishes) ?? random() * 360;
  const isPlain = /白色|黑色|灰色|银色/.exec(wishes)?.[0];
  const colour = {
    hue: hueTurn(ownHue, hue),
    saturation: isPlain ? 0.04 : 1.25,
    brightness: isPlain === '白色' ? 1.55 : isPlain === '黑色' ? 0.4 : 0.95,
  };
  const product = await readRaster(sharp(stillPath('products', form)).modulate(colour).ensureAlpha());
  return { product, place: { left: 0, top: 0, width: product.width, height: product.height } };
}
