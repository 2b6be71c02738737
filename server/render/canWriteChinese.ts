import sharp from 'sharp';

/** The pixels with ink. */
async function draw(character: string): Promise<boolean[]> {
  const glyph = `<svg xmlns="http://www.w3.org/2000/svg" width="32" height="32"><text y="26" font-size="26">${character}</text></svg>`;
  const pixels = await sharp(Buffer.from(glyph)).extractChannel(3).raw().toBuffer();
  return Array.from(pixels, (cover) => cover > 100);
}

let answer: Promise<boolean> | undefined;

/** Whether this machine has a Chinese font: without one, a character has the same frame as one that no font knows. */
export function canWriteChinese(): Promise<boolean> {
  answer ??= Promise.all([draw('永'), draw('\u{e123}')]).then(([written, unknown]) => {
    const ink = written.filter(Boolean).length;
    return ink > 0 && written.filter((isInk, at) => isInk && unknown[at]).length < ink / 2;
  });
  return answer;
}
