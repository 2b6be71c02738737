import { isHeadline } from '../understanding/readFacts.ts';
import type { Wishes } from '../understanding/Wishes.ts';

/** What the user says on a sheet, in exactly these words. */
export interface SheetWords extends Pick<Wishes, 'corner' | 'button' | 'isWordless' | 'measures'> {
  title?: string;
  points: string[];
}

/** A sheet says what the user tells about the product; other pictures only what they are asked to. */
export function chooseSheetWords(wishes: Wishes, isSheet: boolean): SheetWords {
  const { words } = wishes;
  const facts = isSheet ? wishes.facts : [];
  const title = words.find(isHeadline) ?? words[0] ?? facts.find(isHeadline);
  return { ...wishes, title, points: [...new Set([...words, ...facts])].filter((point) => point !== title) };
}
