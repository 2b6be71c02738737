/** One sentence of several: only the last keeps its full stop. */
export const joinSentences = (sentences: readonly string[]): string => sentences.join('；').replaceAll('。；', '；');
