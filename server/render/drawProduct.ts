import sharp from 'sharp';
import type { CutOut } from './cutOutProduct.ts';
import { hueTurn } from './hueTurn.ts';
import { readRaster } from './Raster.ts';
import { readHue } from './readBrief.ts';
import { Refusal } from './Refusal.ts';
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

/** Common wares that it would be wrong to answer with one of the forms. */
const unknownForms =
  /鞋|靴|衣|裙|裤|帽|袜|围巾|包|手机|耳机|音箱|音响|手表|项链|戒指|耳环|眼镜|键盘|鼠标|相机|电脑|平板|玩具|沙发|椅|车|零食|饼干|水果|蛋糕|锅|碗|盘|猫|狗/;

/** The hue in which the products were rendered; greys in them stay grey. */
const ownHue = 212;

/** A product for requests without a photo: the form that the words name, in their colour. */
export async function drawProduct(wishes: string, random: () => number): Promise<CutOut> {
  const named = forms.find(([, words]) => words.test(wishes))?.[0];
  if (!named && unknownForms.test(wishes)) {
    throw new Refusal('没有商品图时，当前模型只能画杯、瓶、罐、盒、灯和花瓶。请先添加商品图，本次不会扣费。');
  }
  const form = named ?? forms[Math.floor(random() * forms.length)]![0];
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
