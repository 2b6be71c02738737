import sharp from 'sharp';
import { readColour } from '../understanding/readColour.ts';
import type { CutOut } from './cutOutProduct.ts';
import { fromRaster, readRaster } from './Raster.ts';
import { recolour } from './recolour.ts';
import { Refusal } from './Refusal.ts';
import { stillPath } from './stillPath.ts';

/** How names of wares end that can be drawn, and of others; the first that fits counts. */
const wares: [form: string | undefined, end: RegExp][] = [
  [undefined, /(?:奶|酒|开|花洒)瓶|(?:酒|纸|玻璃|高脚)杯|(?:投影|舞台|美甲|日光|手电|落地|吊|壁|夜|露营|太阳能|球)灯/g],
  ['tumbler', /保温杯|水杯|水壶|随行杯|杯壶/g],
  ['mug', /(?<![一两半])杯子?/g], // 一杯咖啡 asks for a drink
  ['lamp', /灯/g],
  ['vase', /花瓶|花器/g],
  ['jar', /罐子?|霜|蜡烛|香薰|面膜/g],
  ['box', /礼盒|礼品盒?|礼物盒?|包装盒?|纸盒|盒子/g],
  ['bottle', /瓶子?|乳液|精华液?|香水|洗手液|洗发水|洗面奶|洁面乳|沐浴露/g],
];
/** With it the name is another's: a bottle opener is no bottle. */
const suffix = /^\p{Script=Han}?(?:器|牌|架|垫|刷|盖|套|机|夹|塞|座|头|贴|模具|托|包|袋|笼|带|罩|泡|箱|柜|车)/u;

/** What a phrase names: the ware that stands last in the name. */
function findWare(name: string) {
  return wares
    .flatMap(([form, words]) =>
      Array.from(name.matchAll(words), ({ 0: word, index }) => ({ form, end: index + word.length })),
    )
    .filter(({ end }) => !suffix.test(name.slice(end)))
    .toSorted((one, other) => other.end - one.end)[0];
}

/** A product for requests without a photo: what the words name first, in their colour. */
export async function drawProduct(wishes: string, random: () => number): Promise<CutOut> {
  const named = wishes
    .split(/[，。；！,\s]/)
    .map(findWare)
    .find(Boolean);
  if (named ? !named.form : !/产品|商品|好物|新品/.test(wishes)) {
    throw new Refusal('没有商品图时，当前模型只能画杯、瓶、罐、盒、灯和花瓶。请先添加商品图，本次不会扣费。');
  }
  const form = named?.form ?? wares[1 + Math.floor(random() * (wares.length - 1))]![0]!;
  const colour = readColour(wishes) ?? { hue: random() * 360, saturation: 0.3, lightness: 0.5 };
  const still = await readRaster(sharp(stillPath('products', form)).ensureAlpha());
  const product = await recolour(still, colour, await readRaster(fromRaster(still).extractChannel(3)));
  return { product, place: { left: 0, top: 0, width: product.width, height: product.height } };
}
