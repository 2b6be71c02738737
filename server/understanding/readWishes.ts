import { findElsewhere, findImpossible } from './findImpossible.ts';
import { readFact } from './readFact.ts';
import { readFrame } from './readFrame.ts';
import { readLight } from './readLight.ts';
import { readMeasures } from './readMeasures.ts';
import { readPaint } from './readPaint.ts';
import { findHome, readColouring, readPlace } from './readSurroundings.ts';
import { takeWords } from './takeWords.ts';
import { translateEnglish } from './translateEnglish.ts';
import type { Wishes } from './Wishes.ts';

const words = '(?:文字|文案|标题|(?<![数名])字(?![母体样]))';
const end = '(?=$|[，。；！\\s])';
/** Every way of wanting no words; how they are not to be, and that those on the product stay, are other wishes. */
const wordless = new RegExp(
  [
    `(?:不[要用需想能]|别|勿|没有?|[无去免]|不[加写带放打留出])(?:(?![把乱错改变挡遮压盖动大小多色])[^，。；！\\n]){0,8}${words}(?![太过遮挡压变])`,
    `(?:^|[，。；！\\s上])${words}(?:都|也|就|全)?(?:不[要用需加]|别[要加写]|去掉|免)了?${end}`,
    '我们?(?:后期)?自己(?:后期)?[加写配排]|不写字|只要图|纯图',
    "(?:no|without|remove|don'?t (?:add|put|write|want))(?: \\w+){0,3} (?:text|words|writing|letters)",
  ].join('|'),
  'i',
);
const scenery = '(?:背景|场景)';
const same = '(?:不[要用]?[动变换改]|别[动变换改]|保[持留](?:不[变动]|原[样来])|原样|照旧)';
const samePlace = new RegExp(
  [
    `${scenery}(?:都|也|就|还是|颜色)?(?:${same}|保[持留]${end})`,
    `(?:不[要用]?|别)[乱再]?(?:[换改变]掉?|动)[^，。；\\s]{0,3}${scenery}`,
    `(?:保[持留]|沿?用|留着)(?:[原现]|照片|图片)[^，。；\\s]{0,3}${scenery}|保[持留]${scenery}(?:${same}|${end})`,
    'keep[^,.;]*background|same background',
  ].join('|'),
  'i',
);

/** Not asked for: what is to stay away or as it is, and what is said of the buyers. */
const unasked =
  /不(?:[用需能可许准想得加换改变动写带放是]|要(?!背景$))|别(?![致墅])|勿|没有|避免|除了|保[持留]|适合|适用|卖给|送给|给.{1,6}用|人群|客户|顾客|买家/;

/** Looks for what is known, each by itself; the rest of a text is nobody's business. */
export function readWishes(text: string): Wishes {
  const { rest, ...written } = takeWords(text);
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
    facts: phrases.flatMap((phrase) => phrase.split('、')).flatMap(readFact),
    measures: readMeasures(text),
    isWordless: written.words.length === 0 && wordless.test(text),
    keepsBackground: samePlace.test(text),
  };
}

const listMark = /(?<![\p{L}\p{N}.])\d{1,2}(?:[.．](?!\d)|[、)）])|[①-⑳]/gu;

const splitPhrases = (text: string): string[] =>
  text
    .replace(listMark, '，')
    .split(/[，。；！？,;!?~…\n|]|\.(?!\d)|(?<=(?!价)\p{Script=Han})[ \t]+|[ \t]+(?=\p{Script=Han})/u)
    .map((phrase) => phrase.trim())
    .filter(Boolean);
