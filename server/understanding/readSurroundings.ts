import { alone } from './alone.ts';
import type { Phrase } from './Phrase.ts';
import { readColour } from './readColour.ts';
import { kindsOf, type Word } from './splitWords.ts';
import { sceneOf } from './vocabulary.ts';

/** Where the product is to stand, and before what colour. */
export function readSurroundings(text: string, words: Word[]): Phrase[] {
  const kinds = kindsOf(words);
  if (new RegExp(` elsewhere(?:${alone}|(?: \\w+)* (?:look|ground) $)`).test(kinds)) return [{ about: 'place', text }];
  const colour =
    / ground(?! thing| ware| part)/.test(kinds) ||
    (/^(?: manner| look)* colour(?: manner| look| light)+ $/.test(kinds) &&
      (!kinds.includes(' light ') || text.includes('调')))
      ? readColour(colourText(words))
      : undefined;
  const isPlace = new RegExp(` place(?:${alone}|(?: \\w+)* (?:look|ground) $)| sale (?:ground|look|side)`).test(kinds);
  const named = isPlace ? words.findLast(({ kind }) => kind === 'place' || kind === 'sale') : undefined;
  const isOnFurniture = / furniture (?:side|ground|look)| (?:at|ground)(?: \w+)* furniture/.test(kinds);
  const scene = named ? sceneOf.get(named.text) : isOnFurniture ? 'wood' : undefined;
  if (colour?.saturation === 0 && colour.lightness === 0.9 && !scene) return [{ about: 'place', scene: 'white', text }];
  const phrases: Phrase[] = [];
  if (scene) phrases.push({ about: 'place', scene, text });
  if (colour) phrases.push({ about: 'ground', colour, text });
  const isStrange = / at(?: (?:thing|stuff|ware|part|of))+ side | (?:thing|stuff) ground(?! thing| ware| part)/.test(
    kinds,
  );
  return phrases.length === 0 && isStrange ? [{ about: 'place', text }] : phrases;
}

const colourText = (words: Word[]): string =>
  words.flatMap(({ kind, text }) => (kind === 'colour' ? `${text}色` : [])).join('，');
