/*
 * Makes a picture small enough in bytes and in pixels for a cloud model. The order matters: the
 * size stated in the header is read and bounded first, and only then is the picture read as a
 * whole. One that already fits goes back unchanged. Otherwise it is scaled to the permitted edge
 * and encoded, then shrunk step by step until the bytes fit or the smallest edge is reached. JPEG
 * stays JPEG; PNG and WebP both become PNG when encoded anew.
 */
import { basename, parse } from 'node:path';
import type { ImageDimensions, ImageMimeType } from '../../shared/records/images.ts';
import { encodeJpegWithin } from '../images/encodeJpegWithin.ts';
import { decodeImage, readWholeImageSize } from '../../shared/node/imageCodec.ts';
import { readStatedDimensions } from '../images/parseImageDimensions.ts';
import type { ValidatedImageFile } from '../images/readValidatedImageFile.ts';

/**
 * Base64 turns 3 bytes into 4 characters, so 7 MiB of source grow to about 9.3 MiB of text.
 */
export const MAX_DASHSCOPE_BASE64_SOURCE_BYTES = 7 * 1024 * 1024;
export const MAX_QWEN_INPUT_DIMENSION = 3072;
export const MAX_CLOUD_IMAGE_DECODE_PIXELS = 32_000_000;
const MAX_CLOUD_IMAGE_HEADER_DIMENSION = 16_384;
const shrinkFactor = 0.82;
const smallestLongEdge = 384;

export interface PreparedCloudImage {
  bytes: Uint8Array;
  mimeType: ImageMimeType;
  fileName: string;
  /** The bytes are a new encoding. */
  optimized: boolean;
}

/** Fits a picture to what a cloud model takes. The same picture always gives the same bytes. */
export async function prepareCloudImage(
  { path, bytes, mimeType }: ValidatedImageFile,
  options: { maximumBytes?: number; maximumDimension?: number } = {},
): Promise<PreparedCloudImage> {
  const maximumBytes = readLimit(options.maximumBytes, MAX_DASHSCOPE_BASE64_SOURCE_BYTES);
  const maximumDimension = readLimit(options.maximumDimension, MAX_QWEN_INPUT_DIMENSION);
  const stated = readStatedDimensions(bytes);
  if (!stated || !hasSoundHeader(bytes, mimeType)) {
    throw new Error('无法读取图片尺寸，请确认文件是完整的 PNG、JPEG 或 WebP 图片后重试。');
  }
  assertSafeImageDimensions(stated);
  // The size found here, not the one stated in the header, is the basis for all scaling below.
  const original = await readWholeImageSize(bytes).catch((cause: unknown) => {
    throw new Error('无法为云端模型读取这张图片，请确认图片未损坏后重试。', { cause });
  });

  const longEdge = Math.max(original.width, original.height);
  if (bytes.length <= maximumBytes && longEdge <= maximumDimension) {
    return { bytes, mimeType, fileName: basename(path), optimized: false };
  }
  const isJpeg = mimeType === 'image/jpeg';
  const encode = async (size: ImageDimensions): Promise<Buffer> => {
    // Each attempt starts from the source bytes, not from the previous result, so losses do not
    // add up.
    if (isJpeg) return encodeJpegWithin(maximumBytes, bytes, size);
    const picture = (await decodeImage(bytes)).resize({ ...size, fit: 'fill' });
    return picture.png().toBuffer();
  };

  let size = original;
  // For 6000 x 4000 and a limit of 3072 the factor is 0.512, which gives 3072 x 2048.
  if (longEdge > maximumDimension) size = scale(original, maximumDimension / longEdge, Math.round);
  let encoded = await encode(size);
  // Each round takes about 18 percent off the long edge, 3072 to roughly 2519, but aims no lower
  // than 384. The target is smaller than the current edge every time, so the loop ends. A picture
  // that starts at 384 or less and is still too heavy fails without being shrunk.
  while (encoded.length > maximumBytes) {
    const current = Math.max(size.width, size.height);
    if (current <= smallestLongEdge) throw new Error('图片自动优化后仍超过云端模型限制，请先压缩图片后重试。');
    const target = Math.max(smallestLongEdge, Math.floor(current * shrinkFactor));
    size = scale(size, target / current, Math.floor);
    encoded = await encode(size);
  }
  const extension = isJpeg ? '.jpg' : '.png';
  const fileName = parse(path).name + extension;
  return { bytes: encoded, mimeType: isJpeg ? 'image/jpeg' : 'image/png', fileName, optimized: true };
}

/** A PNG begins with the chunk that tells its size; a WebP tells its length, which a cut-off file doesn't reach. */
function hasSoundHeader(bytes: Uint8Array, mimeType: ImageMimeType): boolean {
  const head = Buffer.from(bytes.subarray(0, 16));
  if (mimeType === 'image/png') return head.toString('latin1', 8) === '\0\0\0\rIHDR';
  // The length field of a WebP leaves out the first 8 bytes of the file, hence the + 8. A JPEG
  // gets no check here and depends on the full read that follows.
  return mimeType === 'image/jpeg' || head.readUInt32LE(4) + 8 <= bytes.length;
}

function readLimit(value: number | undefined, fallback: number): number {
  // Zero, negative and fractional limits count as not given.
  return Number.isInteger(value) && value! > 0 ? value! : fallback;
}

/** Before anything is decoded: a few bytes can stand for a picture that fills the memory. */
function assertSafeImageDimensions({ width, height }: ImageDimensions): void {
  if (!(Number.isInteger(width) && Number.isInteger(height) && width > 0 && height > 0)) {
    throw new Error('图片尺寸无效，请重新导出图片后重试。');
  }
  // Both limits are needed: 16384 x 16384 passes the first but holds over 268 million pixels.
  // Exactly 8000 x 4000 is still accepted.
  if (Math.max(width, height) > MAX_CLOUD_IMAGE_HEADER_DIMENSION || width * height > MAX_CLOUD_IMAGE_DECODE_PIXELS) {
    throw new Error('图片像素尺寸过大，为保护设备内存，请先将图片缩小到单边 16384 像素、总量 3200 万像素以内后重试。');
  }
}

function scale({ width, height }: ImageDimensions, factor: number, round: (value: number) => number): ImageDimensions {
  // A very narrow strip would round to 0 on its short side, which is no valid size.
  return { width: Math.max(1, round(width * factor)), height: Math.max(1, round(height * factor)) };
}
