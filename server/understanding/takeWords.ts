import type { Corner, Phrase } from './Phrase.ts';
import { kindsOf, splitWords } from './splitWords.ts';

const label = '(?:按钮|标题|文案|口号|标语|广告语|文字|字样|配文|字)';
const write = '(?:写上|写明|写着|写成|写|印上|印着|标明|标注|注明|标上|打上)(?![实真意])';
const before = '([^，。；、“”"「」\\n]*?)';
const said = '([^“”"「」，。；、\\n]{2,40})';

/** Before the words stands where they are to be written. */
const patterns = [
  // 标题写“新品上市”, 加上“满199，减50”
  new RegExp(`${before}(?:${label}|${write}|主题|加上)[^“”"「」，。；]{0,6}[“"「]([^“”"「」]{1,40})[”"」]`),
  // 加一行字，全场包邮
  new RegExp(`${before}[加写配][^，。；、]{0,3}[行句段个些](?:字|文字|文案|话)[，：: ]+${said}`),
  // 加上文字：新品上市
  new RegExp(`${before}${label}(?:内容|是|为|写)?[：:] ?${said}`),
  // 加上新品上市四个字
  new RegExp(
    `${before}(?:${write}|加上?)([^“”"，。；、\\s]{2,20}?)(?:[几两三四五六七八九十]个字|的${label}(?=$|[，。；、\\n]))`,
  ),
  // 左上角加个新品标签
  new RegExp(`${before}(?:加上?|放|贴)[一个枚]*([^“”"，。；、\\s个]{2,8})(?:标签|角标|字样)(?=$|[，。；、\\n])`),
  // 图片上写明容量480ml
  new RegExp(
    `${before}(?:写上|写明|写着|印上|标明|标注|注明|标上|打上|(?<=[上里中面处方角钮题案])写(?![实真意]))(?!尺寸|参数|数据|大小)${said}`,
  ),
];
const openWish = new RegExp(
  `(?:^|[，。；、\\n])((?:(?![不无没别])[^，。；、\\n])*[加写配][^，。；、不\\n]{0,5}${label})(?=$|[，。；、\\n])`,
);

/** The words that are to stand on the picture, in their order, and what else is wished. */
export function takeWords(text: string): { taken: Phrase[]; rest: string } {
  const taken: { at: number; phrase: Phrase }[] = [];
  let rest = text;
  const take = (found: RegExpExecArray, words?: string): void => {
    const where = readPosition(words ? found[0].slice(0, found[0].lastIndexOf(words)) : found[0]);
    taken.push({
      at: found.index,
      phrase: {
        about: 'words',
        text: found[0].trim(),
        ...(words && { words: words.trim() }),
        ...(where && { where }),
      },
    });
    rest = rest.slice(0, found.index) + '，'.padEnd(found[0].length, ' ') + rest.slice(found.index + found[0].length);
  };
  for (const pattern of patterns) {
    for (const found of text.matchAll(new RegExp(pattern, 'g'))) {
      const isLeft = rest.slice(found.index, found.index + found[0].length) === found[0];
      if (isLeft && !isOnProduct(found[1]!)) take(found, found[2]);
    }
  }
  const open = taken.length === 0 ? openWish.exec(rest) : null;
  if (open) take(open);
  return { taken: taken.toSorted((one, other) => one.at - other.at).map(({ phrase }) => phrase), rest };
}

/** Whether words are to be written on the product itself, as in 在杯子上. */
const isOnProduct = (place: string): boolean => / (?:ware|part) side $/.test(kindsOf(splitWords(place)));

function readPosition(place: string): Corner | 'button' | undefined {
  if (place.includes('按钮')) return 'button';
  const side = place.includes('左') ? 'left' : place.includes('右') ? 'right' : 'middle';
  const height = /下[方面角边]|底部/.test(place) ? 'bottom' : 'top';
  return side === 'middle' && height === 'top' ? undefined : `${height}-${side}`;
}
