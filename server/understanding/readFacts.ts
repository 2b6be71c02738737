import { isRemark } from './isRemark.ts';

const amount = '\\d+(?:\\.\\d+)?';
const price = [
  `[¥￥$€£]\\s?${amount}|${amount}(?:元|包邮|/[件个只盒瓶])|\\d块\\d|\\d{2}块|(?:价格?|装) ?${amount}|^\\d+\\.9\\d?(?:$|.[个件只盒])`,
  `${amount}[减送返抵]${amount}|满${amount}[减送返]|[立直券]减${amount}|直降${amount}|买.{1,2}送|第[\\d二两三][件个只盒瓶]|[\\d一二三五六七八九]折`,
  '包邮|批发价|\\d% ?off',
].join('|');
const units =
  '小时|分钟|天|年|毫安|mAh|[VWL]|ml|毫?升|k?g|克|公?斤|米|[cm]m|厘米|公分|%|寸|层|页|件|片|只|支|颗|不锈钢|银|h| ?(?:oz|inch|hours?|days?|years?)';
const property = [
  '[防耐抗免][^止费看性心]|不(?:起|缩|掉|沾|粘|漏|伤|发|锈|褪|刺|勒|卡|臭|含)|无(?:添加|糖|谷|毒|异味|痕)',
  '可(?:[拆折进水]|机洗|调节|重复|伸缩|降解)|易(?:清|拆|收|携)|自动|一键|大容量|长续航|轻便|便携|超[轻薄静大长]',
  '食品级|纯[棉银手]|真[皮丝]|手工|双层|加[厚绒宽]|新品(?:上市|首发)|限时|清仓|断码|工厂直[销供]',
  '(?:不锈钢|牛皮|陶瓷|硅胶|实木|隔热|保温|静音|透气)$|waterproof|wireless|portable|foldable',
].join('|');

const plain = new RegExp(`^.{0,8}?(?:${price})|^\\D{0,6}${amount}(?:${units})(?![a-z])|^\\S{0,4}?(?:${property})`, 'i');
/** IPX4, USB-C, 支持4K */
const code = /^(?:支持)?(?:[A-Z]+\d+[A-Z]*|\d[A-Z]|[A-Z]{3}-[A-Z])$/;
/** 主图要突出大容量, 加个促销价39.9元, 价格写59元 */
const order =
  /^.*(?:尺寸|参数)[：:]|^(?:主图)?(?:要|就|再|请)*(?:突出|强调|展示|体现|写上?|标[上注]?|加[上个])(?:一下|[个一])?(?!分)|(?<=价格?)(?:写成?|标)(?=[¥￥\d])/g;
const technical = /^\d[kK]$|^\d+[:：x×*]\d+|\d秒|\d+[张版倍]|^\d+%$/;

/** What can stand on a picture: plain prices, amounts and properties of the product, and lists in which there is one. */
export function readFacts(phrase: string): string[] {
  const points = phrase.split('、').map((point) => point.replace(order, '').replace(/的$/, ''));
  const clear = points.filter((point) => /^[^的]{1,16}$/.test(point) && !isRemark(point) && !technical.test(point));
  const facts = clear.filter((point) => plain.test(point) || code.test(point));
  return facts.length > 0 && clear.length === points.length ? points : facts;
}

/** An amount alone is no headline, but a price is one. */
export const isHeadline = (fact: string): boolean => new RegExp(`^\\D*$|${price}|${code.source}`, 'i').test(fact);
