/*
 * Turns a picked file into a JPEG data URL short enough for the settings. The order goes from
 * cheap to costly: type and file size, then the dimensions in the header, then decoding, drawing
 * and compressing. Each failure is thrown as an Error whose message can be shown to the user.
 */
import { MEBIBYTE } from '../../../shared/imageFileValidation.ts';
import { decodeImageFile } from '../../utils/decodeImage.ts';
import { type PersonalizationImageKind, validatePersonalizationImage } from './personalizationImage.ts';
import { type ImageSize, readImageHeaderSize } from './readImageHeaderSize.ts';

const acceptedTypes = ['image/png', 'image/jpeg', 'image/webp'];
const maxFileSize = 8 * MEBIBYTE;
const maxSide = 16_384;
/**
 * Both limits apply: 16,384 × 1,000 passes with about 16.4 million pixels, while 8,000 × 5,000 has
 * short enough sides but fails with 40 million.
 */
const maxPixels = 32_000_000;
const avatarEdge = 256;
const backgroundEdge = 1600;
const qualities = [0.86, 0.72, 0.55];
const unreadable = '图片读取失败，请选择另一张图片。';

/** Makes a small JPEG of a picked picture: the middle square for an avatar, the whole picture for a background. */
export async function preparePersonalizationImage(file: File, kind: PersonalizationImageKind): Promise<string> {
  if (!acceptedTypes.includes(file.type)) throw new Error('请选择 JPG、PNG 或 WebP 图片。');
  if (file.size < 1 || file.size > maxFileSize) throw new Error('图片大小需在 8 MB 以内。');
  // The header tells of too many pixels before they take up memory.
  const bytes = await file.arrayBuffer().catch(() => {
    throw new Error(unreadable);
  });
  assertImageDimensions(readImageHeaderSize(new Uint8Array(bytes), file.type));

  const image = await decodeImageFile(file, unreadable);
  // The header is just what the file claims, so the decoded size that the drawing uses must pass
  // the same limits.
  assertImageDimensions({ width: image.naturalWidth, height: image.naturalHeight });
  const canvas = kind === 'avatar' ? drawAvatar(image) : drawBackground(image);
  // Goes from the best quality down. The check returns an empty text for a data URL over the limit
  // of its kind, 200,000 characters for an avatar, and the next quality is tried.
  for (const quality of qualities) {
    const result = validatePersonalizationImage(canvas.toDataURL('image/jpeg', quality), kind);
    if (result) return result;
  }
  throw new Error('压缩后的图片仍然过大，请选择更简单或更小的图片。');
}

export function assertImageDimensions(size: ImageSize | null | undefined): void {
  if (!size || size.width < 1 || size.height < 1) {
    throw new Error('无法识别图片，请选择有效的 JPG、PNG 或 WebP 图片。');
  }
  if (Math.max(size.width, size.height) > maxSide || size.width * size.height > maxPixels) {
    throw new Error('图片分辨率过大，请先缩小到 3200 万像素以内。');
  }
}

function drawAvatar(image: HTMLImageElement): HTMLCanvasElement {
  const { naturalWidth: width, naturalHeight: height } = image;
  // Cuts the middle square: 4000 × 3000 gives a side of 3000 starting at x = 500, drawn at 256 ×
  // 256. A side under 256 keeps its size.
  const side = Math.min(width, height);
  const edge = Math.min(avatarEdge, side);
  const { canvas, context } = createCanvas(edge, edge);
  context.drawImage(image, (width - side) / 2, (height - side) / 2, side, side, 0, 0, edge, edge);
  return canvas;
}

function drawBackground(image: HTMLImageElement): HTMLCanvasElement {
  const { naturalWidth: width, naturalHeight: height } = image;
  // Shrinks but never enlarges: 4000 × 3000 gets the scale 0.4 and becomes 1600 × 1200.
  const scale = Math.min(1, backgroundEdge / Math.max(width, height));
  const { canvas, context } = createCanvas(Math.round(width * scale), Math.round(height * scale));
  context.drawImage(image, 0, 0, canvas.width, canvas.height);
  return canvas;
}

function createCanvas(width: number, height: number) {
  const canvas = document.createElement('canvas');
  // Rounding can give zero for a narrow picture: 16000 × 4 scales to 1600 × 0.4, so the height is
  // raised to 1.
  canvas.width = Math.max(1, width);
  canvas.height = Math.max(1, height);
  const context = canvas.getContext('2d');
  if (!context) throw new Error('图片处理失败，请重试。');
  // JPEG knows no transparency.
  context.fillStyle = '#fffaf3';
  context.fillRect(0, 0, canvas.width, canvas.height);
  return { canvas, context };
}
