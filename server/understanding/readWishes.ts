import { findImpossible } from './findImpossible.ts';
import { isFact } from './isFact.ts';
import { readFrame } from './readFrame.ts';
import { readLight } from './readLight.ts';
import { readMeasures } from './readMeasures.ts';
import { readPaint } from './readPaint.ts';
import { findHome, readGround, readPlace } from './readSurroundings.ts';
import { takeWords } from './takeWords.ts';
import { translateEnglish } from './translateEnglish.ts';
import type { Wishes } from './Wishes.ts';

const words = '(?:文字|文案|标题|字(?!母|体)|text|words|writing|letters)';
/** Every way of wanting no words; that words on the product stay as they are is another wish. */
const wordless = new RegExp(
  [
    `(?:不[要用需想能]|别|勿|没有?|[无去免]|不[加写带放打留出]|no|without|remove)(?:(?![乱错改变挡遮动大小多])[^，。；！\\n]){0,8}${words}`,
    `(?:^|[，。；！\\s上])${words}(?:都|也|就|全)?(?:不[要用需加]|别[要加写]|去掉|免了)`,
    `自己[^，。；\\s]{0,6}[加写配排]字?`,
    '不写字|只要图|纯图|text-?free',
  ].join('|'),
  'i',
);
const samePlace =
  /(?:背景|场景)[^，。；\s]{0,6}(?:不[要用]?[动变换改]|别[动变换改]|保[持留]|原样|照旧)|(?:不[要用]?|别)[乱再]?(?:换掉?|改变?|动)[^，。；\s]{0,3}(?:背景|场景)|(?:保[持留]|沿?用|留着)(?:原|现|照片|图片)[^，。；\s]{0,3}(?:背景|场景)|保[持留](?:背景|场景)|keep[^,.;]*background|same background/i;

/** Not asked for: what is to stay away or as it is, and what is said of the buyers. */
const unasked =
  /不[要用需能可许准想得加换改变动写带放]|别(?![致墅])|勿|没有|避免|除了|保[持留]|适合|适用|卖给|送给|给.{1,6}用|人群|客户|顾客|买家/;

/** Looks for what is known, each by itself; the rest of a text is nobody's business. */
export function readWishes(text: string): Wishes {
  const { rest, ...written } = takeWords(text);
  const phrases = splitPhrases(rest);
  const asked = phrases
    .filter((phrase) => !unasked.test(phrase))
    .map(translateEnglish)
    .flatMap(splitPhrases);
  const last = <Found>(read: (phrase: string, before?: string) => Found | undefined): Found | undefined =>
    asked.map((phrase, at) => read(phrase, asked[at - 1])).findLast((found) => found !== undefined);
  const first = <Found>(read: (phrase: string) => Found | undefined): Found | undefined =>
    asked.map(read).find((found) => found !== undefined);
  const merge = <Found extends object>(read: (phrase: string) => Found | undefined): Found | undefined =>
    asked.some(read) ? Object.assign({}, ...asked.map(read)) : undefined;
  return {
    text: rest,
    impossible: first(findImpossible),
    place: first(readPlace),
    home: first(findHome),
    ground: last(readGround),
    light: merge(readLight),
    frame: merge(readFrame),
    paint: last(readPaint),
    ...written,
    facts: phrases.flatMap((phrase) => phrase.split('、')).flatMap(isFact),
    measures: readMeasures(text),
    isWordless: written.words.length === 0 && wordless.test(text),
    keepsBackground: samePlace.test(text),
  };
}

const listMark = /(?<![\p{L}\p{N}.])\d{1,2}(?:[.．](?!\d)|[、)）])|[①-⑳]/gu;

const splitPhrases = (text: string): string[] =>
  text
    .replace(listMark, '，')
    .split(/[，。；！？,;!?~…\n|]|\.(?!\d)|(?<=\p{Script=Han})[ \t]+|[ \t]+(?=\p{Script=Han})/u)
    .map((phrase) => phrase.trim())
    .filter(Boolean);
