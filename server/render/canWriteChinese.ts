import sharp from 'sharp';

function draw(character: string): Promise<Buffer> {
  const glyph = `<svg xmlns="http://www.w3.org/2000/svg" width="32" height="32"><text y="26" font-size="26">${character}</text></svg>`;
  return sharp(Buffer.from(glyph)).raw().toBuffer();
}

let answer: Promise<boolean> | undefined;

/** Whether this machine has a Chinese font: without one, all characters look the same. */
export function canWriteChinese(): Promise<boolean> {
  answer ??= Promise.all([draw('永'), draw('国')]).then(([first, second]) => !first.equals(second));
  return answer;
}
