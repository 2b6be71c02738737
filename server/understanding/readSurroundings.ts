import type { SceneName } from '../render/scenes.ts';
import { type Colour, readShortColour } from './readColour.ts';
import type { Wishes } from './Wishes.ts';

/** Places that a set shows. */
const places: [scene: SceneName, names: string][] = [
  ['white', '白底图?|抠图|去背景'],
  ['night', '霓虹灯?|科技感?|炫酷|酷炫|赛博朋克|夜店|酒吧|夜景'],
  [
    'festive',
    '节日|新年|春节|中秋|国庆|情人节|生日|圣诞节?|喜庆|元旦|过年|年会|年货节|双十[一二]|双1[12]|大促|促销|开业|礼[物盒]',
  ],
  ['beach', '海边|海滩|海面|海岛|大海|沙滩|蓝天(?:白云)?'],
  [
    'garden',
    '户外|自然环境|大自然|花园|草[地坪]|森林|树林|树下|露营地?|绿植|植物|绿叶|阳台|野餐|公园|庭院|院子|田园|郊外|茶[山园]|石头|岩石',
  ],
  [
    'wood',
    '木色|[木书餐茶]桌|办公桌|(?<!石)桌子|木[台板纹质头]|原木|窗[边前台]|厨房|[客餐]厅|卧室|书房|茶室|儿童房|婴儿房|咖啡[馆厅店]|办公室?|商务|家[里中]|室内|房间|床头|沙发|书架|茶几',
  ],
  ['podium', '展台|石[台材桌]|大理石|圆台|高级感|莫兰迪|马卡龙'],
  ['studio', '摄?影棚|纯色|无缝|极简|简约'],
];

/** What a colour can be wished for that isn't the product's. */
export const backdrop =
  '(?:背景墙?|底色|布景|场景|墙[面壁]?(?![贴纸布])|[台桌地]面|桌子|地[板毯]|(?:^|(?<=[色红橙黄绿蓝紫黑白灰]))[做当]?底(?![部座下盘盖价妆液]))';
const kinds = '背景|场景|环境|氛围|风格?|样子|效果|拍摄|实拍|那[种样].*';

/** Whether a phrase is about one of these places, not about a thing that is named after it, as 沙滩裤. */
export const isAt = (phrase: string, names: string): boolean =>
  new RegExp(
    `(?:[放摆立站挂躺置搭靠]|${backdrop}).{0,8}(?:${names})|(?:${names})(?:\\S{0,4}[上里内中旁边前下面])?(?:的?(?:${kinds})*|的.*)$`,
  ).test(phrase);

const cleared =
  /(?:[去删清抠]掉|去除|移除)背景|背景(?![里中上后])[^，]{0,8}(?:[去删清抠]掉|去除|移除)|^(?:不要|无)背景$/;

/** The set on which the product is to stand. */
export const readPlace = (phrase: string): SceneName | undefined =>
  places.find(([, names]) => isAt(phrase, names))?.[0] ?? (cleared.test(phrase) ? 'white' : undefined);

/** Where things belong that are only mentioned. */
export const findHome = (phrase: string): SceneName | undefined =>
  places.find(([, names]) => new RegExp(names).test(phrase))?.[0];

const hue = '(?:[深浅淡]一?点的)?\\S{0,3}?(?:色|[红橙黄绿蓝紫粉黑白灰]|黑金)';
const tone = '(?:色?[系调]|为主|渐变|纯色|[都就][行好]|可以|[的吧了])*';

/** The colour of the background, or of the whole picture. */
export function readColouring(phrase: string): Pick<Wishes, 'ground' | 'tint'> | undefined {
  const ground = readGround(phrase);
  if (ground) return { ground };
  const tint = onlyColour.test(phrase) ? readShortColour(phrase) : undefined;
  return tint && { tint };
}

function readGround(phrase: string): Colour | undefined {
  const [, before = '', after = ''] = new RegExp(`^(.*?)${backdrop}色?(.*)$`).exec(phrase) ?? [];
  const beside = new RegExp(`${hue}${tone}$`).exec(before.slice(-6))?.[0] ?? '';
  return readShortColour(after.replace(/^.*[换改]成/, '')) ?? readShortColour(beside);
}

/** Not a complaint: 太灰了, 颜色偏黄 */
const onlyColour = new RegExp(`^(?!.*(?:[太不]|偏.$|[换改]成))(?:整体|就|还?是|要|用|偏|.{1,4}的)*${hue}${tone}$`);
