import type { Corner, Phrase } from '../understanding/Phrase.ts';
import { type Measure, readMeasures } from '../understanding/readMeasures.ts';

/** What the user says on a sheet, in exactly these words. */
export interface SheetWords {
  title?: string;
  /** Where the title is wished to stand. */
  corner?: Corner;
  points: string[];
  button?: string;
  isWordless: boolean;
  measures: Measure[];
}

/** A sheet says what the user tells about the product; other pictures only what they are asked to. */
export function readSheetWords(wishes: Phrase[], isSheet: boolean): SheetWords {
  const written = wishes.filter((phrase) => phrase.about === 'words');
  const button = written.find(({ where }) => where === 'button')?.words;
  const asked = written.flatMap(({ where, words }) => (where !== 'button' && words) || []);
  const [corner] = written.flatMap(({ where }) => (where && where !== 'button' ? where : []));
  const product = isSheet ? wishes.filter((phrase) => phrase.about === 'product') : [];
  const title = asked[0] ?? product.find(({ isName }) => isName)?.text;
  const points = new Set([...asked, ...product.map(({ text }) => text)]);
  return {
    ...(title && { title }),
    ...(corner && { corner }),
    ...(button && { button }),
    points: [...points].filter((point) => point !== title),
    isWordless: wishes.some(({ about }) => about === 'wordless'),
    measures: readMeasures(wishes.map(({ text }) => text).join('，')),
  };
}
