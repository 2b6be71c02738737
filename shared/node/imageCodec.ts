import { toNamespacedPath } from 'node:path';
import sharp, { type Sharp } from 'sharp';

// Files that were read must stay deletable and replaceable on every system.
sharp.cache(false);

/** In this form Windows opens paths of more than 260 characters too. */
const locate = (source: string | Uint8Array) => (typeof source === 'string' ? toNamespacedPath(source) : source);

/**
 * The one way to decode pictures in the main process: upright by their EXIF orientation, broken files refused.
 * Sizes, previews and exports agree because all of them start here.
 */
export function decodeImage(source: string | Uint8Array): Sharp {
  return sharp(locate(source), { failOn: 'error', limitInputPixels: false }).autoOrient();
}

/** The upright size of a picture, read from its header. */
export async function readImageSize(source: string | Uint8Array): Promise<{ width: number; height: number }> {
  const { autoOrient } = await sharp(locate(source), { limitInputPixels: false }).metadata();
  return { width: autoOrient.width, height: autoOrient.height };
}

/** A scaled PNG copy for display, always `width` pixels wide. */
export async function createPreviewDataUrl(source: string | Uint8Array, width = 720): Promise<string> {
  const png = await decodeImage(source).resize({ width }).png().toBuffer();
  return `data:image/png;base64,${png.toString('base64')}`;
}

/** A copy of `width` pixels for lists; null for a picture that is no wider, moves, or is drawn at any size. */
export async function createSmallCopy(source: Uint8Array, width: number): Promise<Uint8Array | null> {
  const { autoOrient, format, pages = 1 } = await sharp(source, { limitInputPixels: false }).metadata();
  if (autoOrient.width <= width || pages > 1 || format === 'svg') return null;
  return decodeImage(source).resize({ width }).webp({ quality: 85, effort: 2 }).toBuffer();
}
