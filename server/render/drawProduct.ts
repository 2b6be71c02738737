import sharp from 'sharp';
import type { CutOut } from './cutOutProduct.ts';
import { fromRaster, readRaster } from './Raster.ts';
import { readColour } from './readColour.ts';
import { recolour } from './recolour.ts';
import { Refusal } from './Refusal.ts';
import { stillPath } from './stillPath.ts';

const forms: [form: string, words: RegExp][] = [
  ['tumbler', /保温杯|水杯|水壶|随行杯|杯壶/],
  ['mug', /杯/],
  ['lamp', /灯(?!光)/],
  ['vase', /花瓶|陶瓷|摆件|花器/],
  ['jar', /罐|霜|蜡烛|香薰|面膜/],
  ['box', /盒|箱|包装|礼物|礼品/],
  ['bottle', /瓶|乳液|精华|香水|洗[发面手洁]|沐浴露/],
];
/** What is sold besides: it would be wrong to answer it with one of the forms. */
const otherWares = /洗衣机|洗碗机|冰箱|烤箱|音箱|行李箱|拉杆箱|灯笼/;

/** A product for requests without a photo: the form that the words name first, in their colour. */
export async function drawProduct(wishes: string, random: () => number): Promise<CutOut> {
  const [named] = forms
    .map(([form, words]) => ({ form, at: wishes.replace(otherWares, '').search(words) }))
    .filter(({ at }) => at >= 0)
    .toSorted((one, other) => one.at - other.at);
  if (!named && !/产品|商品|好物|新品/.test(wishes)) {
    throw new Refusal('没有商品图时，当前模型只能画杯、瓶、罐、盒、灯和花瓶。请先添加商品图，本次不会扣费。');
  }
  const form = named?.form ?? forms[Math.floor(random() * forms.length)]![0];
  const colour = readColour(wishes) ?? { hue: random() * 360, saturation: 0.3, lightness: 0.5 };
  const still = await readRaster(sharp(stillPath('products', form)).ensureAlpha());
  const product = await recolour(still, colour, await readRaster(fromRaster(still).extractChannel(3)));
  return { product, place: { left: 0, top: 0, width: product.width, height: product.height } };
}
