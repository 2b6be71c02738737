import { createHash } from 'node:crypto';
import sharp from 'sharp';

async function imprint(character: string): Promise<string> {
  const glyph = `<svg xmlns="http://www.w3.org/2000/svg" width="32" height="32"><text y="26" font-size="26">${character}</text></svg>`;
  return createHash('sha256')
    .update(await sharp(Buffer.from(glyph)).raw().toBuffer())
    .digest('hex');
}

let answer: Promise<boolean> | undefined;

/** Whether this machine has a Chinese font: without one, all characters look the same. */
export function canWriteChinese(): Promise<boolean> {
  answer ??= Promise.all([imprint('永'), imprint('国')]).then(([first, second]) => first !== second);
  return answer;
}
