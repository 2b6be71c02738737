import { fileURLToPath } from 'node:url';
import sharp from 'sharp';
import type { Place } from './pictureSize.ts';
import { fromRaster, type Raster, readRaster } from './Raster.ts';

export interface Line {
  text: string;
  /** Where it begins, ends or has its middle, in pixels, and where its letters stand. */
  x: number;
  base: number;
  height: number;
  anchor: 'start' | 'middle' | 'end';
  /** Its letters stand on a button. */
  isButton?: boolean;
}

const inks = { dark: '#2b2724', light: '#fff8ec' };

/** Writes on a picture, with dark ink where it is light and with light ink where it is dark. */
export async function createPen(picture: Raster) {
  await loadFont();
  const ground = await readRaster(fromRaster(picture).resize(64, 64, { fit: 'fill' }).greyscale().extractChannel(0));

  function isDark({ left, top, width, height }: Place): boolean {
    const toCell = (length: number, whole: number) => Math.min(63, Math.max(0, Math.floor((length / whole) * 64)));
    const [first, last] = [toCell(left, picture.width), toCell(left + width, picture.width)];
    const rows = [toCell(top, picture.height), toCell(top + height, picture.height)] as const;
    let [sum, count] = [0, 0];
    for (let y = rows[0]; y <= rows[1]; y++)
      for (let x = first; x <= last; x++, count++) sum += ground.data[y * 64 + x]!;
    return sum / count < 125;
  }

  return function write({ text: wished, x, base, height, anchor, isButton }: Line): string {
    const text = wished.replace(emoji, '').trim();
    const width = text.length * height * 1.04;
    const left = x - { start: 0, middle: width / 2, end: width }[anchor];
    const [ink, other] = isDark({ left, top: base - height, width, height })
      ? [inks.light, inks.dark]
      : [inks.dark, inks.light];
    const escaped = text.replaceAll('&', '&amp;').replaceAll('<', '&lt;');
    const button = isButton
      ? `<rect x="${left - height * 1.4}" y="${base - height * 1.55}" width="${width + height * 2.8}" height="${height * 2.4}" rx="${height * 1.2}" fill="${ink}"/>`
      : '';
    return `${button}<text x="${x}" y="${base}" font-family="${fonts}" font-size="${height}" letter-spacing="${height * 0.04}" text-anchor="${anchor}" fill="${isButton ? other : ink}">${escaped}</text>`;
  };
}

export type Pen = Awaited<ReturnType<typeof createPen>>;

/** No font of the models draws them. */
const emoji = /\p{Emoji_Presentation}|\p{Emoji}\uFE0F|[\uFE0F\u200D]/gu;
const fonts = "'Noto Sans SC','PingFang SC','Microsoft YaHei',sans-serif";
let loading: Promise<unknown> | undefined;

/**
 * Makes "Noto Sans SC" known also where no Chinese font is installed: the usual characters, simplified and traditional, in
 * medium weight.
 */
async function loadFont(): Promise<void> {
  const fontfile = fileURLToPath(new URL('./stills/NotoSansSC.ttf', import.meta.url));
  loading ??= sharp({ text: { text: '字', font: 'Noto Sans SC', fontfile } }).toBuffer();
  await loading;
}
