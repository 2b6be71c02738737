import { readColour } from './readColour.ts';
import { type Kind, kindOf, verbs } from './vocabulary.ts';

export interface Word {
  text: string;
  kind: Kind;
}

const segmenter = new Intl.Segmenter('zh', { granularity: 'word' });
/** A word and where something is in relation to it are often one segment, as in 桌上. */
const besideWord = /^(.+)([上里内中下旁边前])$/;

/** 台面|上 where the segmenter finds 台|面上. After 放在 whatever it is has a side: 瑜伽垫|上. */
function cutSide(part: string, at: number, parts: string[]): string[] {
  const last = Array.from(segmenter.segment(part), ({ segment }) => segment).at(-1) ?? '';
  const [, word = '', side = ''] = besideWord.exec(last) ?? [];
  if (!side || kindOf.has(last) || kindOf.has(word)) return [part];
  const place = part.slice(0, -1);
  const known = [4, 3, 2].map((length) => place.slice(-length)).find((one) => one.length > 1 && kindOf.has(one));
  if (known) return [place.slice(0, -known.length), known, side];
  return kindOf.get(parts[at - 1] ?? '') === 'at' ? [place, side] : [part];
}

/** The words of a phrase, each with what it stands for. */
export function splitWords(phrase: string): Word[] {
  const parts = phrase
    .split(verbs)
    .flatMap(cutSide)
    .flatMap((part) => Array.from(segmenter.segment(part)));
  const segments = parts.flatMap(({ segment, isWordLike }) => {
    if (!isWordLike) return [];
    const [, word = '', side = ''] = kindOf.has(segment) ? [] : (besideWord.exec(segment) ?? []);
    return kindOf.has(word) ? [word, side] : segment;
  });
  const words: Word[] = [];
  for (let at = 0; at < segments.length;) {
    // the dictionary behind the segments knows fewer compounds than the vocabulary
    const lengths = [5, 4, 3, 2].filter((count) => at + count <= segments.length);
    const known = lengths.find((length) => kindOf.has(segments.slice(at, at + length).join('')));
    const count = known ?? (isTint(segments[at]!, segments[at + 1]) ? 2 : 1);
    const text = segments.slice(at, at + count).join('');
    words.push({ text, kind: kindOf.get(text) ?? (isColour(text) ? 'colour' : 'thing') });
    at += count;
  }
  return words;
}

/** The kinds of some words in their order, each between spaces, for the rules to test. */
export const kindsOf = (words: Word[]): string => ` ${words.map(({ kind }) => kind).join(' ')} `;

const isColour = (word: string): boolean => /[色粉红橙黄绿蓝紫黑白灰棕金银青]$/.test(word) && !!readColour(`${word}色`);

/** As in 浅|灰色, 奶|白色 and 雾霾|蓝 */
const isTint = (word: string, next = ''): boolean =>
  /^[深浅淡暗亮墨大嫩奶米粉]$/.test(word)
    ? isColour(next)
    : !kindOf.has(word) && /^[色粉红橙黄绿蓝紫黑白灰棕金银青]$/.test(next) && isColour(word + next);
