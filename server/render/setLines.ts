/** A row of writing, in pixels. */
export interface Row {
  text: string;
  height: number;
  /** Where its letters stand, below the top of the first row's. */
  base: number;
}

export interface Paragraph {
  text: string;
  height: number;
}

const segmenter = new Intl.Segmenter('zh', { granularity: 'word' });
const lineSpacing = 1.45;
/** Latin letters and digits take half the room of Chinese ones. */
const lengthOf = (text: string): number =>
  Array.from(text, (letter) => (letter < '\u2000' ? 0.6 : 1)).reduce((a, b) => a + b, 0);

/** Breaks paragraphs into rows that fit, all of them smaller where they are many. Nothing is left out. */
export function setLines(paragraphs: Paragraph[], room: { width: number; height: number }): Row[] {
  for (let scale = 1; ; scale *= 0.92) {
    const rows: Row[] = [];
    let base = 0;
    for (const { text, height } of paragraphs) {
      const letter = height * scale;
      for (const part of breakText(text, room.width / letter / 1.05)) {
        if (rows.length > 0) base += letter * lineSpacing;
        rows.push({ text: part, height: letter, base });
      }
    }
    if (base <= room.height || scale < 0.3) return rows;
  }
}

/** What a row may end with: a selling point where each fits into one, else a word. A price keeps its sign. */
function cutText(text: string, most: number): string[] {
  const points = text.split(/(?<= · )/);
  if (points.every((point) => lengthOf(point) <= most)) return points;
  return Array.from(segmenter.segment(text), ({ segment }) => segment)
    .join('\0')
    .replaceAll(/(?<=[¥￥$“「（(])\0/g, '')
    .split('\0');
}

/** Rows of about the same length. */
function breakText(text: string, most: number): string[] {
  const count = Math.ceil(lengthOf(text) / most);
  const even = lengthOf(text) / count;
  const rows = [''];
  for (const segment of cutText(text, most)) {
    const longer = lengthOf(rows.at(-1)! + segment);
    const isFull = longer > most || (rows.length < count && longer - lengthOf(segment) / 2 > even);
    if (isFull && rows.at(-1)! && /[\p{L}\p{N}]/u.test(segment)) rows.push(segment);
    else rows[rows.length - 1] += segment;
  }
  return rows.map((row) => row.replace(/^[ ·]+|[ ·]+$/g, ''));
}
