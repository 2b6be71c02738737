import { isHeadline } from '../understanding/readFact.ts';
import type { Measure } from '../understanding/readMeasures.ts';
import type { Corner, Wishes } from '../understanding/Wishes.ts';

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
export function readSheetWords(wishes: Wishes, isSheet: boolean): SheetWords {
  const { words, corner, button, isWordless, measures } = wishes;
  const facts = isSheet ? wishes.facts : [];
  const title = words.find(isHeadline) ?? words[0] ?? facts.find(isHeadline);
  const points = [...new Set([...words, ...facts])].filter((point) => point !== title);
  return { title, corner, points, button, isWordless, measures };
}
