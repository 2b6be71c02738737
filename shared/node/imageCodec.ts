import { readFile } from 'node:fs/promises';
import { toNamespacedPath } from 'node:path';
import sharp, { type Sharp } from 'sharp';
import { hasTooManyScans } from './hasTooManyScans.ts';

// Files that were read must stay deletable and replaceable on every system.
sharp.cache(false);

/**
 * The longest side of a copy, which is all that WebP knows. A strip one pixel wide would else be drawn millions high, for
 * minutes.
 */
const longestSide = 16_383;
/** More than any camera makes; a file of a few bytes can claim any number. It is refused by its header. */
const limitInputPixels = longestSide ** 2;

/** In this form Windows opens paths of more than 260 characters too. */
const locate = (source: string | Uint8Array) => (typeof source === 'string' ? toNamespacedPath(source) : source);

/**
 * The one way to decode pictures in the main process: upright by their EXIF orientation, broken files refused.
 * Sizes, previews and exports agree because all of them start here.
 */
export async function decodeImage(source: string | Uint8Array): Promise<Sharp> {
  const bytes = typeof source === 'string' ? await readFile(source) : source;
  if (hasTooManyScans(bytes)) throw new Error('The picture has too many scans.');
  return sharp(bytes, { failOn: 'error', limitInputPixels }).autoOrient();
}

/** The upright size of a picture, read from its header. */
export async function readImageSize(source: string | Uint8Array): Promise<{ width: number; height: number }> {
  const { autoOrient } = await sharp(locate(source), { limitInputPixels }).metadata();
  return { width: autoOrient.width, height: autoOrient.height };
}

/** The same, but fails for a picture that is cut off or damaged anywhere. */
export async function readWholeImageSize(source: string | Uint8Array): Promise<{ width: number; height: number }> {
  const picture = await decodeImage(source);
  await picture.resize(1, 1, { fit: 'fill' }).raw().toBuffer();
  return readImageSize(source);
}

const fitWidth = (width: number) => ({ width, height: longestSide, fit: 'inside' }) as const;

/** A scaled PNG copy for display, `width` pixels wide unless it would be too high. */
export async function createPreviewDataUrl(source: string | Uint8Array, width = 720): Promise<string> {
  const picture = await decodeImage(source);
  const png = await picture.resize(fitWidth(width)).png().toBuffer();
  return `data:image/png;base64,${png.toString('base64')}`;
}

/** A copy of `width` pixels for lists; null for a picture that is no wider, moves, or is drawn at any size. */
export async function createSmallCopy(source: Uint8Array, width: number): Promise<Uint8Array | null> {
  const { autoOrient, format, pages = 1 } = await sharp(source, { limitInputPixels }).metadata();
  if (autoOrient.width <= width || pages > 1 || format === 'svg') return null;
  const picture = await decodeImage(source);
  return picture.resize(fitWidth(width)).webp({ quality: 85, effort: 2 }).toBuffer();
}

/**
 * A copy in the colours of screens; null for a picture that has those. Print shops deliver CMYK: browsers guess what it
 * means, and show neon.
 */
export async function createScreenCopy(source: string | Uint8Array): Promise<Uint8Array | null> {
  const { space } = await sharp(locate(source), { limitInputPixels }).metadata();
  if (space !== 'cmyk') return null;
  return (await decodeImage(source)).jpeg({ quality: 97, chromaSubsampling: '4:4:4' }).toBuffer();
}
