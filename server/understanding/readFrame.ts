import type { Frame } from './Wishes.ts';

const subject =
  '(?:把|将|让)?(?:产品|商品|主体|宝贝|[^字题图案景]{0,4}[杯瓶壶灯包盒鞋子机])?(?:再|稍微|更|拍|放|做|占)*';
const large = new RegExp(`^${subject}(?:放?大一?[点些]|放大|[占铺撑]满.*|满屏|近一?[点些]|特写)$`);
const small = new RegExp(`^${subject}(?:缩?小一?[点些]|缩小|远一?[点些]|远景)$|多留白`);
/** Where room is to be spared, the product stands on the other side. */
const sides: [Frame['side'], RegExp][] = [
  ['right', /左[侧边面]?留白|留(?:出|些|点)?左|(?:放在?|摆在?|移到|靠)(?:画面)?(?:最)?右/],
  ['left', /右[侧边面]?留白|留(?:出|些|点)?右|(?:放在?|摆在?|移到|靠)(?:画面)?(?:最)?左/],
  ['middle', /居中|(?:放在?|摆在?|移到)(?:画面)?(?:正?中)/],
];

/** How large the product is to be, and on which side. */
export function readFrame(phrase: string): Frame | undefined {
  const size = large.test(phrase) ? 'large' : small.test(phrase) ? 'small' : undefined;
  const side = sides.find(([, words]) => words.test(phrase))?.[0];
  return size || side ? { ...(size && { size }), ...(side && { side }) } : undefined;
}
