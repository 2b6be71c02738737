import { readColour } from './readColour.ts';
import { findScene } from './scenes.ts';

/** What no set shows and nothing here draws. */
const unknown = [
  /模特|真人|人物|人像|美女|帅哥|[女男]孩|一[个位名].{0,4}[人士孩妈爸]|用手|手[里中]?[拿握捧]|双手/,
  /小?[猫狗鸟兔](?![粮窝砂])|蝴蝶|动物/,
  /海底|沙漠|雪[山地景]|下雪|山[顶谷坡]|湖边|河边|瀑布|泳池|星空|太空|宇宙|月球/,
  /(?:街|街头|城市|商场|超市|机场|教室|健身房|浴室|舞台|车)(?:[里内中上边]|背景|场景|$)/,
  /漫画|动漫|卡通|插画|油画|水彩|素描|水墨/,
  /俯[视拍瞰]|仰[视拍]|背面|侧面(?!.{0,2}光)|内部|剖面|换个?(?:角度|方向)/,
  /倒[入进出]|打开|拆开|点燃|[两三四五六]个|[盖柄底带]子?[换改变][成为]/,
];
const addition = /(?:加上|加入|添加|增加|放上|摆上|加[一几两]?[个只朵片些束条点杯]|旁边[放有摆加])(.+)/;
const change = /(?:[换改变][成为]|替换|去[掉除]|删[除掉]|移除|放[在到进])(.+)/;
/** How a picture looks, and places in it. */
const able =
  /[光影亮暗感风调横竖]|氛围|背景|场景|层次|细节|留白|画面|构图|中[间央心]|[左右]|文字|水印|台面|简|高级|好看|绿植|植物/;
/** Tells what must not be seen, or for whom the product is. */
const remark = /不(?![锈粘])|没有|避免|别|勿|无(?![线绳])|适合|送|专为|专用/;

/** The part of a user's wishes that can't be drawn, in the user's own words. People are only shown indoors. */
export function findImpossibleWish(wishes: string, presetId?: string): string | undefined {
  const parts = wishes.split(/[，。；、！,;!\s]/).filter((part) => !remark.test(part));
  return parts.find((part) => {
    const added = addition.exec(part)?.[1];
    const changed = change.exec(part)?.[1];
    return (
      unknown.some((words) => words.test(part)) ||
      (presetId === 'person-usage' && ['garden', 'beach'].includes(findScene(part) ?? '')) ||
      (added && !able.test(added)) ||
      (changed && !able.test(changed) && !findScene(changed) && !readColour(`${changed}色`))
    );
  });
}
