/*
 * Pulls the words to be printed out of a user's text and hands back the remainder for the other
 * readers. Three passes share one working copy: quoted words first, then lists after a label, then
 * lists before an ending such as 四个字. Whatever a pass takes is overwritten with commas, so a later
 * pass can't take it again. The finds are then put in text order and divided into button, facts
 * and words by the text that stood around them.
 */
import { isRemark } from './isRemark.ts';
import type { Corner, Wishes } from './Wishes.ts';

const quoted = /([^，。；！\s“”"「」]*)[“"「『]([^“”"「」『』]{1,40})[”"」』]([^，。；！\s“”"「」]*)/g;
/** Around quoted words: they are on the product, or only compared with. */
const isMentioned = /不|别|勿|保[持留]|[去删抹P]掉|[换改]成?|像|类似|参考|上的|在“|“(?:风|感|那|这种)/i;

const copy = '(?:副?标题|文案|文字|字幕|口号|标语|广告语|按钮|字样|标注|title|headline|slogan|text)';
const description = '(?:卖点|亮点|优势|特点|功能|活动(?:主题)?|品名|名称|品牌名?|店名|[几三]个点|色号)';
/** Not 写得大气 */
const write = '写(?![得在法作完错的点上明着出]|[一两几三][下句行段条]|清楚)';
/** What begins a list of words to print. */
const label = new RegExp(
  `(?<![把不别没无勿][^，。；！\\s]{0,4})(?:${[
    `(?:${copy}|${description})\\d?(?:内容|文字|放\\S{1,4})?(?:[写是为叫用]?[：:]|${write})`, // 标题：, 卖点写
    '(?<=标题|按钮)(?: |是|叫做?|[改换]成)',
    '(?:[写印标打]上(?!去)|写(?:明是?|[着个])|注明)[：:]?',
    '[加写配]上?一?[行句段个些]?(?:促销)?(?:文字|文案|字幕?|话)(?![说介])[：:]?', // 加一行字
    '写[^得，。；！\\s]{0,4}[：:]', // 写三行：
    `(?<=^|[，。；！\\s我上下面边角部间图里就要请])${write}(?![实真意成])`, // 右下角写
  ].join('|')})[\\s，,]*(?:(?:${copy}|${description})[：: ])?`,
  'gi',
);
/** Such a list tells of the product, which a picture without words need not say. */
const isDescribed = new RegExp(`${description}\\d?[是为]?[：:][\\s，,]*$`);
/** What ends one: 新品上市四个字, 都给我写上去, 新品标签 */
const ending =
  /\s*(?:[就把]?这?[几两三四五六七八九十]个字(?!去|删|不)|[都全](?:给我|帮我)?写上去?|(?<!的)(?:标签|角标|字样))(?=$|[，。；！\s放要])/g;
/**
 * The command in front of the first word: 右上角加新品 becomes 新品. Without one of the verbs 加放贴写 nothing
 * is cut.
 */
const order = /^(?:[左右][上下]角|[上下]面)?(?:请|就|帮我|给我)?(?:[加放贴写](?:上|[一个枚])*)/;
/**
 * A wish for text that doesn't say which, as 加个标题. A 不 or 别 earlier in the same phrase prevents
 * the match.
 */
const open =
  /(?:^|[，。；！\s])[^不别没无，。；！\s]*[加写配][^不，。；！\s]{0,5}(?:标题|文案|文字|标语|口号|广告语|卖点)/;

type Written = Pick<Wishes, 'words' | 'facts' | 'button' | 'corner' | 'isTitled'>;

/** The words that are to stand on the picture, in their order, and what else is wished. */
export function takeWords(text: string): Written & { rest: string } {
  const found: { at: number; word: string; place: string }[] = [];
  let rest = text;
  // The filler has the length of what it replaces, so indexes from a running `matchAll` stay
  // valid. An empty `words` still blanks the range, which keeps words that are only mentioned from
  // being read as wishes.
  const take = (from: number, to: number, words: string[], place: string): void => {
    found.push(...words.map((word) => ({ at: from, word, place })));
    rest = rest.slice(0, from) + '，'.repeat(to - from) + rest.slice(to);
  };
  for (const { 0: whole, 1: before = '', 2: word = '', 3: after = '', index } of text.matchAll(quoted)) {
    // A single “ stands in for the quoted word, so the pattern can tell the two sides apart: “复古”风
    // is tested as “风.
    take(index, index + whole.length, isMentioned.test(`${before}“${after}`) ? [] : [word], before);
  }
  for (const { 0: said, index } of rest.matchAll(label)) {
    const from = index + said.length;
    const list = /^[^。；！\n]*/.exec(rest.slice(from))![0];
    const words = listWords(splitList(list), said.includes('标题'));
    const place = /[^，。；！\s]*$/.exec(rest.slice(0, index))![0] + said;
    const last = words.at(-1);
    // Blanks only up to the last accepted word; what follows in the list stays in `rest` as a
    // wish.
    if (last) take(index, from + list.indexOf(last) + last.length, words, place);
  }
  for (const { 0: said, index } of rest.matchAll(ending)) {
    const list = /[^。；！，\n]*$/.exec(rest.slice(0, index))![0];
    const items = splitList(list).map((item) => item.replace(order, ''));
    // Read backwards, because the words nearest to the ending are the surest: a remark cuts off
    // what stands before it.
    const words = listWords(items.toReversed()).toReversed();
    if (words[0]) take(index - list.length + list.indexOf(words[0]), index + said.length, words, list);
  }
  // Words of one list share `at`, and the stable sort keeps their order.
  const inOrder = found.toSorted((one, other) => one.at - other.at);
  // Only the first such word becomes the button; a second one from the same list stays among the
  // words.
  const button = inOrder.find(({ place }) => place.includes('按钮'));
  const facts = inOrder.filter(({ place }) => isDescribed.test(place));
  const words = inOrder.filter((one) => one !== button && !facts.includes(one));
  const corner = words.map(({ place }) => readCorner(place)).find(Boolean);
  return {
    words: words.map(({ word }) => word),
    facts: facts.map(({ word }) => word),
    ...(button && { button: button.word }),
    ...(corner && { corner }),
    isTitled: words.length > 0 || open.test(rest),
    rest,
  };
}

/** English words belong together. */
const splitList = (text: string): string[] =>
  text.split(/[、，,]\s*|(?<=\p{Script=Han})\s+|\s+(?=\p{Script=Han})/u).map((item) => item.trim());

/** As many as follow before the user speaks of something else. */
function listWords(items: string[], isTitle = false): string[] {
  const words = items.map((item) => item.replace(/就[行好]了?$/, '')).filter(Boolean);
  // If the first item is already too long or a remark, the result is empty and the caller takes
  // nothing.
  const end = words.findIndex((word, index) => word.length > 20 || isRemark(word, isTitle && index === 0));
  return end < 0 ? words : words.slice(0, end);
}

/**
 * 左下角 gives bottom-left, 底部 alone bottom-middle, 右边 top-right. With neither a side nor a low
 * position there is no corner.
 */
function readCorner(place: string): Corner | undefined {
  const side = place.includes('左') ? 'left' : place.includes('右') ? 'right' : 'middle';
  const height = /下[方面角边]|底部/.test(place) ? 'bottom' : 'top';
  return side === 'middle' && height === 'top' ? undefined : `${height}-${side}`;
}
