import { alone } from './alone.ts';
import type { Phrase } from './Phrase.ts';
import { readColour } from './readColour.ts';
import { readFrame } from './readFrame.ts';
import { readLight } from './readLight.ts';
import { readSurroundings } from './readSurroundings.ts';
import { kindsOf, splitWords, type Word } from './splitWords.ts';
import { takeWords } from './takeWords.ts';
import { sceneOf, wholes } from './vocabulary.ts';

const label =
  /^\s*(?:核心|产品|商品)?(?:卖点|功能|优势|特点|亮点|活动|名称|名|品名|要求|产品|商品|重点表现|同时做到|补充偏好)[：:]/;

/** Splits what somebody wishes into phrases and tells what each is about. What is nothing else is the product. */
export function readWishes(text: string): Phrase[] {
  const { taken, rest } = takeWords(text);
  const phrases = rest
    .replace(/(?<![\p{L}\p{N}.])\d{1,2}(?:[.．](?!\d)|[、)）])|[①-⑳]/gu, '，')
    .split(/[，。；！？,;!?\n|]|、(?![^，。；\n]*[都也]能)|(?<=\p{Script=Han})(?<![高宽长径重量价寸])[ \t]+(?=\S)/u)
    .map((phrase) => phrase.replace(label, '').trim())
    .filter((phrase) => /[\p{L}\p{N}]/u.test(phrase));
  return [...taken, ...phrases.flatMap(readPhrase)];
}

const living = '(?:person|animal|stuff)';

/** The kinds of the words in a phrase, in their order, by which it can be told what it is about. */
const rules: [about: 'guest' | 'action' | 'view' | 'technique', kinds: RegExp][] = [
  ['guest', / model(?! (?:manner |look )*(?:thing|ware|part))/],
  ['guest', new RegExp(` count(?: \\w+){0,2} (?:person|animal)${alone}`)],
  ['guest', new RegExp(` (?:side|add|ground|at)(?: manner)* (?:hand|${living})${alone}`)],
  ['guest', / (?:person|animal|model) (?:thing|hold|act) going (?!act)/],
  ['guest', / (?:person|animal)(?: going| act(?! thing| ware)| hold(?= going| ware| $)| hand | at )/],
  ['guest', new RegExp(` add(?: \\w+)* ${living}${alone}`)],
  ['guest', /^(?: let)?(?: look| side)+ at(?: manner)* (?:thing|ware|part)/],
  ['guest', / add(?: of)? (?:count|thing|ware|part|stuff|hand|person|animal)/],
  ['guest', / (?:contain|at|manner) (?:count|many)+(?: count)* (?:thing|stuff|person|animal|$)/],
  ['guest', / (?:add|contain|at|manner) many(?: count)* ware/],
  ['action', / (?:act|hold) going/],
  ['action', / (?:ware|part|stuff|side) act(?: going| at(?: \w+)+)? $|^ act $/],
  ['action', /^(?: let| hand| manner)* (?:act|hold) (?:ware|part|stuff)(?: side| show| manner)* $/],
  ['action', new RegExp(` act (?:stuff|part)${alone}`)],
  ['action', / act stuff of stuff/],
  ['action', / let(?: \w+)* act |^ let (?:look|part|thing) frame/],
  ['view', /^(?: (?:show|at|let|manner|ware|change))* (?:view|angle)(?: view| angle| look| manner)* $/],
  ['technique', / technique(?: look| manner| ground)* $/],
];

function readPhrase(text: string): Phrase[] {
  const words = splitWords(text);
  const kinds = kindsOf(words);
  const [first] = words;
  if (first?.kind === 'never') {
    const isWordless = / (?:thing|part|ware) /.test(kinds) ? false : /文字|无字|字$/.test(text);
    return [{ about: isWordless ? 'wordless' : 'remark', text }];
  }
  if (words.some(({ text: word }) => /^(?:不要|别|请勿)$/.test(word)) || /^保[持留].*原[来样图有色]/.test(text))
    return [{ about: 'remark', text }];
  // how words are to be written, not what
  if (/^(?:文字|字体?|字号)$/.test(first?.text ?? '') || technical.test(text)) return [{ about: 'look', text }];
  const isLook =
    / (?:look|angle) $| look(?: \w+)* manner $/.test(kinds) ||
    !/ (?:thing|ware|part|sale|furniture|person|animal|colour|stuff|technique|able|act|hold) /.test(kinds);
  const home = sceneOf.get(words.find((word) => sceneOf.has(word.text))?.text ?? '');
  const asProduct = (said: string): Phrase[] => [
    {
      about: 'product',
      text: said,
      ...(home && { home }),
      ...(/ (?:ware|furniture) $/.test(kinds) && { isName: true }),
    },
  ];
  if (first?.kind === 'for' || kinds.includes(' able ')) return isLook ? [{ about: 'look', text }] : asProduct(text);
  const read = readDescribed(text, words) ?? readPlaced(words) ?? readOrder(text, words);
  if (read) return read;
  // 喝水杯 is a name, 点燃蜡烛 an order
  const isCompound = /^ (?:act|hold) ware $/.test(kinds) && words[1]!.text.length === 1;
  const [about] = rules.find(([, rule]) => !isCompound && rule.test(kinds)) ?? [];
  if (about) return [{ about, text }];
  const frame = readFrame(text, kinds);
  if (frame) return [{ about: 'frame', frame, text }];
  const light = readLight(text, kinds);
  const seen: Phrase[] = [
    ...readSurroundings(text, words),
    ...(light ? [{ about: 'light', light, text } as const] : []),
  ];
  if (seen.length > 0) return seen;
  if (kinds.endsWith(' thing look ') && text.endsWith('风格')) return [{ about: 'technique', text }];
  if (isLook) return [{ about: 'look', text }];
  if (/^(?:背景|底)色?(?:[用要是选做弄为]|换成|改成)/.test(text)) return [{ about: 'place', text }];
  return asProduct(withoutOrder(text, words));
}

/** 1:1, 800x800, 4K, 45度角 */
const technical = /^(?:\d+[:：]\d+|\D*\d{3,}[x×*]\d{3,}\D*|(?:高清|超清)?\d[kK]|\d+度角?)$/;

/** 大容量 of 主图要突出大容量, and 价格59元 of 价格写59元: what is told about the product, not to the painter. */
function withoutOrder(text: string, words: Word[]): string {
  const show = words.find(({ kind }) => !/^(?:look|manner|let)$/.test(kind));
  if (show?.kind === 'show') return text.slice(text.indexOf(show.text) + show.text.length).replace(/^[它其]的?/, '');
  return text.replace(/^(?:写|标|加个?)(?=.*价.*\d)/, '').replace(/(价格?)(?:写成?|标)(?=[¥￥\d])/, '$1');
}

const joinWords = (words: Word[]): string => words.map(({ text }) => text).join('');

/** 杯子放在木桌上 */
function readPlaced(words: Word[]): Phrase[] | undefined {
  const at = words.findIndex(({ kind }) => kind === 'at');
  const product = words.slice(0, Math.max(0, at));
  const isProduct = product.some(({ kind }) => kind === 'ware' || kind === 'thing');
  if (!isProduct || !product.every(({ kind }) => /^(?:thing|ware|part|colour|manner|of|count|let)$/.test(kind)))
    return undefined;
  const name = joinWords(product.filter(({ kind }) => kind !== 'let'));
  return [{ about: 'product', text: name }, ...readPhrase(joinWords(words.slice(at)))];
}

/** What stands before 的 only describes a product after it, though it may tell where that stands: 木桌上的杯子. */
function readDescribed(text: string, words: Word[]): Phrase[] | undefined {
  const at = words.findLastIndex(({ kind }) => kind === 'of');
  const [before, after] = [words.slice(0, at), words.slice(at + 1)];
  if (at < 1 || after.length === 0 || !after.every(({ kind }) => /thing|ware|part|colour/.test(kind))) return undefined;
  if (before.some(({ kind }) => /change|remove|add|let|show/.test(kind))) return undefined;
  const kinds = kindsOf(before);
  // 背景用喜庆的红色
  if (kinds.startsWith(' ground ') && after.every(({ kind }) => kind === 'colour')) return undefined;
  if (/ (?:person|model|animal) hand | count (?:person|model|animal)/.test(kinds)) return [{ about: 'guest', text }];
  if (/ (?:light|act|hold) going $/.test(kinds)) return [{ about: 'action', text }];
  const isAround = / (?:place|elsewhere|furniture) side $| (?:ground|light)(?: side)? $/.test(kinds);
  const around = isAround ? readPhrase(joinWords(before)) : [];
  return [...around, { about: 'product', text: around.length > 0 ? joinWords(after) : text }];
}

/** What is to be changed or taken away. */
function readOrder(text: string, words: Word[]): Phrase[] | undefined {
  const at = words.findIndex(
    ({ kind, text: word }, index) =>
      kind === 'remove' ||
      (kind === 'change' && (word.length > 1 || /colour|ground|place|light/.test(words[index + 1]?.kind ?? ''))),
  );
  if (at < 0) return undefined;
  const [target, goal] = [words.slice(0, at), words.slice(at + 1)].map((some) =>
    some.filter(({ kind }) => kind !== 'let'),
  );
  const [targetKinds, goalKinds] = [kindsOf(target!), kindsOf(goal!)];
  if (words[at]!.kind === 'remove') {
    const gone = (goal!.length > 0 ? goal! : target!).at(-1);
    if (gone?.kind === 'ground') return [{ about: 'place', scene: 'white', text }];
    return [{ about: gone?.text === '文字' ? 'wordless' : 'removal', text }];
  }
  const around = / (?:ground|place|elsewhere|light(?! colour)|look|technique|angle|view) /;
  const said = joinWords(goal!);
  if (around.test(targetKinds) || (around.test(goalKinds) && !/材质|材料|款/.test(said))) {
    const read = readPhrase(joinWords([...target!, ...goal!])).map((phrase) => ({ ...phrase, text }));
    const isKnown = read.some(({ about }) => about !== 'look' && about !== 'product');
    return isKnown || !/ thing /.test(goalKinds) ? read : [{ about: 'place', text }];
  }
  const colour = readColour(`${said}色`);
  if (!colour) return [{ about: /^(?: manner)+ $/.test(goalKinds) ? 'look' : 'action', text }];
  const afterColour = goal!.slice(goal!.findLastIndex(({ kind }) => kind === 'colour') + 1);
  const thing = [...target!, ...afterColour].findLast(({ kind }) => /part|thing|ware|stuff|furniture/.test(kind));
  const isWhole = !thing || thing.kind === 'ware' || thing.kind === 'furniture' || wholes.test(thing.text);
  return [{ about: 'paint', colour, text, ...(!isWhole && { part: thing.text }) }];
}
