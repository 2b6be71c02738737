import { clamp } from '../../../shared/clamp.ts';

// Cards are laid out before they are drawn, so the room for their texts is estimated from the characters.

/** The most lines of a text that a card makes room for; more scroll. */
export const maxCardTextLines = 20;
export const cardTextLineHeight = 15;

/** Chinese, Japanese and Korean characters, and full-width signs. */
const wideRanges = [
  [0x1100, 0x11ff],
  [0x2e80, 0x9fff],
  [0xf900, 0xfaff],
  [0xff00, 0xffef],
] as const;

interface CharacterWeights {
  space: number;
  wide: number;
  other: number;
}

const textWeights: CharacterWeights = { space: 0.45, wide: 1.75, other: 1 };
const summaryWeights: CharacterWeights = { space: 0.35, wide: 1, other: 0.55 };

/** Lines of the prompt of a generation node. */
export const estimateTextNodeLines = (text: string, width: number): number =>
  Math.max(3, countLines(text, textWeights, Math.max(12, Math.max(108, width - 34) / 5.4)));

/** Height of the prompt box of a generation node. */
export const estimateTextBlockHeight = (text: string, width: number): number =>
  clamp(estimateTextNodeLines(text, width) * cardTextLineHeight + 26, 68, 326);

/** Lines of the texts of a text node. */
export const estimateCardTextLines = (text: string, width: number): number =>
  countLines(text, textWeights, Math.max(12, Math.max(108, width - 40) / 5.4));

export function estimateSummaryListHeight(lines: readonly string[], width: number): number {
  if (lines.length === 0) return 0;
  const capacity = Math.max(7, Math.max(72, width - 34) / 11);
  const heights = lines.map((line) => Math.max(27, countLines(line, summaryWeights, capacity) * 16 + 10));
  return heights.reduce((sum, height) => sum + height, 5 * (lines.length - 1));
}

function countLines(text: string, weights: CharacterWeights, capacity: number): number {
  return text
    .split(/\r?\n/)
    .map((line) => Math.max(1, Math.ceil(weightedTextWidth(line.trim() || ' ', weights) / capacity)))
    .reduce((sum, lines) => sum + lines, 0);
}

function weightedTextWidth(line: string, { space, wide, other }: CharacterWeights): number {
  let weight = 0;
  for (const character of line) {
    if (character.trim() === '') weight += space;
    else weight += isWide(character.codePointAt(0)!) ? wide : other;
  }
  return weight;
}

const isWide = (code: number): boolean => wideRanges.some(([first, last]) => code >= first && code <= last);
