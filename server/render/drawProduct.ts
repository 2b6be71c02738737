import sharp from 'sharp';
import type { Phrase } from '../understanding/Phrase.ts';
import { readColour } from '../understanding/readColour.ts';
import type { CutOut } from './cutOutProduct.ts';
import { fromRaster, readRaster } from './Raster.ts';
import { recolour } from './recolour.ts';
import { Refusal } from './Refusal.ts';
import { stillPath } from './stillPath.ts';

/** What the words stand for; without a form it can't be drawn. */
const wares: [form: string | undefined, words: RegExp][] = [
  ['tumbler', /保温杯|水杯|水壶|随行杯|杯壶/],
  ['mug', /杯/],
  ['lamp', /灯(?![光笼])/],
  ['vase', /花瓶|陶瓷|摆件|花器/],
  ['jar', /罐|霜|蜡烛|香薰|面膜/],
  ['box', /(?<![音冰烤行李拉杆])箱|盒|包装|礼物|礼品/],
  ['bottle', /瓶|乳液|精华|香水|洗[发面手洁]|沐浴露/],
  [
    undefined,
    /鞋|靴|衣|裙|裤|帽|袜|围巾|包(?!装)|手机|耳机|音箱|音响|手表|项链|戒指|耳环|眼镜|键盘|鼠标|相机|电脑|平板|玩具|沙发|椅|零食|饼干|水果|蛋糕|锅|碗|盘/,
  ],
];

/** The ware that a text names first, with what may follow it. */
function findWare(text: string, end: string) {
  const [first] = wares
    .map(([form, words]) => ({ form, at: text.search(new RegExp(`(?:${words.source})${end}`, 'u')) }))
    .filter(({ at }) => at >= 0)
    .toSorted((one, other) => one.at - other.at);
  return first;
}

/** A product for requests without a photo: what the words name first, in their colour. */
export async function drawProduct(phrases: Phrase[], random: () => number): Promise<CutOut> {
  const wishes = phrases
    .flatMap(({ about, text }) => (about === 'product' || about === 'paint' ? text : []))
    .join('，');
  // a cup brush is no cup
  const named = findWare(wishes, '(?!\\p{Script=Han})') ?? findWare(wishes, '');
  if (named ? !named.form : !/产品|商品|好物|新品/.test(wishes)) {
    throw new Refusal('没有商品图时，当前模型只能画杯、瓶、罐、盒、灯和花瓶。请先添加商品图，本次不会扣费。');
  }
  const form = named?.form ?? wares[Math.floor(random() * (wares.length - 1))]![0]!;
  const colour = readColour(wishes) ?? { hue: random() * 360, saturation: 0.3, lightness: 0.5 };
  const still = await readRaster(sharp(stillPath('products', form)).ensureAlpha());
  const product = await recolour(still, colour, await readRaster(fromRaster(still).extractChannel(3)));
  return { product, place: { left: 0, top: 0, width: product.width, height: product.height } };
}
