import { findElsewhere, findImpossible } from './findImpossible.ts';
import { readFacts } from './readFacts.ts';
import { readFrame } from './readFrame.ts';
import { readLight } from './readLight.ts';
import { readMeasures } from './readMeasures.ts';
import { readPaint } from './readPaint.ts';
import { findHome, readColouring, readPlace } from './readSurroundings.ts';
import { takeWords } from './takeWords.ts';
import { translateEnglish } from './translateEnglish.ts';
import type { Wishes } from './Wishes.ts';

const writing = '(?:文[字案子](?!母)|标题|中文|(?<=写)东西|(?<![数名错别”]|[两三四]个)字(?![母体样]))';
/** What stands between 不要 and the writing, unless it tells how that is not to be: 不要改文字. */
const between = '[^把乱错改变挡遮压盖动大小多色只，。；！\\s]{0,8}';
const end = '(?:[了的啊呀哈呢吧哦]*(?=$|[，。；！,.!\\s]))';
/** Every way of wanting no words: 不要文字, 文字去掉, 字我自己加 */
const wordless = new RegExp(
  [
    `(?:不[要用需想能加写带放打留出]|别|勿|没有?|[无去]|免(?!费)|自己[^，。；\\s]{0,3}[加写配放P](?!的)) ?${between}${writing}(?![太过遮挡压变])`,
    `${writing}[^不别，。；！\\s]{0,6}(?:[不别][要用需加写带放打留出现能有]*|[去删免][掉除]?|(?:自己|我来)[^，。；\\s]{0,2}[加写配排放P])${end}`,
    `(?:no|without|remove|(?:do not|don'?t) (?:add|put|write|want))(?: \\w+){0,3} (?:te?xt|words|writing|letters|captions?)|text[- ]free(?! )|只要图|纯图`,
  ].join('|'),
  'i',
);

const leave = '(?:不[要用能许]?|[别別勿])[再乱给給我把]{0,3}[动换改变動換變](?![成得形])';
const keep = '(?<!不要?|别)保[持留]';
const old = '(?:[原现][来有本在图]?|照片|图片)[里上]?(?:那个|的)?';
/** Every way of wanting the photo's own background: 背景别动, 背景用原来的, 不要换背景, 保留原来的背景 */
const samePlace = new RegExp(
  [
    `(?:背景|场景)[^，。；\\s不别换]{0,3}(?:${leave}|(?:${keep}|留着|照旧|原样|用?${old})${end})`,
    `(?:${leave}掉?[^，。；\\s]{0,4}|(?:${keep}|(?<!不要?|别)用|留着|还是|^)${old}|${keep})(?:背景|场景)${end}`,
    "(?:keep|leave|same|don'?t (?:change|touch))[^,.;]* (?:background|bg)",
  ].join('|'),
  'i',
);

/** Not asked for: what is to stay away or as it is, and what is said of the buyers. */
const unasked =
  /不(?:[用需能可许准想得加换改变动写带放是]|要(?!背景$))|别(?![致墅])|勿|没有|避免|除了|保[持留]|适合|适用|卖给|送给|给.{1,6}用|人群|客户|顾客|买家/;

/** Looks for each known wish by itself. All else in a text changes nothing. */
export function readWishes(text: string): Wishes {
  const { rest, ...written } = takeWords(text.replace(listMark, '，'));
  const phrases = splitPhrases(rest);
  const asked = phrases
    .filter((phrase) => !unasked.test(phrase))
    .map(translateEnglish)
    .flatMap(splitPhrases);
  const find = <Found>(read: (phrase: string) => Found | undefined): Found[] =>
    asked.flatMap((phrase) => read(phrase) ?? []);
  const merge = <Found extends object>(found: Found[]): Found | undefined =>
    found.length > 0 ? Object.assign({}, ...found) : undefined;
  const places = find(readPlace);
  return {
    text: rest,
    impossible: find(findImpossible)[0],
    elsewhere: find(findElsewhere)[0],
    // a rock by the sea is by the sea
    place: places.find((place) => place !== 'podium' && place !== 'studio') ?? places[0],
    home: find(findHome)[0],
    ...find(readColouring).at(-1),
    light: merge(find(readLight)),
    frame: merge(find(readFrame)),
    paint: find(readPaint).at(-1),
    ...written,
    facts: [...written.facts, ...phrases.flatMap(readFacts)],
    measures: readMeasures(text),
    isWordless: written.words.length === 0 && wordless.test(text),
    keepsBackground: samePlace.test(text),
  };
}

const listMark = /(?<![\p{L}\p{N}.])\d{1,2}(?:[.．](?!\d)|[、)）])|[①-⑳]|\/(?=\p{Script=Han}{2})/gu;

const splitPhrases = (text: string): string[] =>
  text
    .replace(/[\s，,]+(?=[换改]成)/g, '') // 背景太暗，换成白色
    .split(/[，。；！？,;!?~…\n|]|\.(?!\d)|(?<=(?![价装])\p{Script=Han})[ \t]+|[ \t]+(?=\p{Script=Han})/u)
    .map((phrase) => phrase.trim())
    .filter(Boolean);
