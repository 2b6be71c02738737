import { type Colour, readShortColour } from './readColour.ts';
import { backdrop } from './readSurroundings.ts';

/** Parts of products, which can't be told apart in a photo. */
export const parts =
  '(?:[杯瓶壶锅]?盖子?|提[手环]|把手|手柄|杯柄|[包肩表鞋]?带子?|锁?扣子?|拉链|纽扣|按[钮键]|旋钮|底座|灯[罩杆座]|喇叭|耳[罩垫]|头梁|标签|商标|贴纸|吊牌|链条|轮子|镜[片框]|鞋[底跟]|袖子|领口|口袋|外壳|屏幕|扶手|脚垫)';

const change = /^(.*?)(?:[换改变染涂刷喷调P](?:成|为|到)|(?<=色)[换改]|替换[成为]|更换[成为])(.+)$/i;
const otherThings = new RegExp(`${backdrop}|[字影]|(?<![哑亮])光|文案|标题|色调|氛围|[价数]`);

/** The colour that the product is to take on. */
export function readPaint(phrase: string): { colour: Colour; part?: string } | undefined {
  const [, target = '', goal = ''] = change.exec(phrase) ?? [];
  const colour = otherThings.test(target + goal) ? undefined : readShortColour(goal);
  const part = new RegExp(`${parts}$`).exec(target.replace(/的?颜色$/, ''))?.[0];
  return colour && { colour, ...(part && { part }) };
}
