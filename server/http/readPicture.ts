/*
 * Pictures are admitted in two steps: checkPicture judges the declared type and size, and only
 * then does readPicture load the bytes and compare them with that declaration.
 */
import { detectImageMimeType, MAX_GENERATION_IMAGE_BYTES } from '../../shared/imageFileValidation.ts';
import { hasTooManyScans } from '../../shared/node/hasTooManyScans.ts';
import { HttpError } from './HttpError.ts';

/** The bytes of a picture that came in a form. */
export async function readPicture(file: File): Promise<Buffer> {
  checkPicture(file.type, file.size);
  const bytes = Buffer.from(await file.arrayBuffer());
  // A PNG declared as image/jpeg is refused here, though either type alone would be allowed.
  const isSound = detectImageMimeType(bytes) === file.type && !hasTooManyScans(bytes);
  if (!isSound) throw new HttpError(415, '图片内容与格式不符，请重新导出后重试。');
  return bytes;
}

export function checkPicture(mimeType: string, sizeBytes: number): void {
  if (!['image/png', 'image/jpeg', 'image/webp'].includes(mimeType)) {
    throw new HttpError(415, '仅支持常见格式的图片，请转换后重试。');
  }
  // A file of exactly the limit still passes.
  if (sizeBytes > MAX_GENERATION_IMAGE_BYTES) throw new HttpError(413, '图片文件过大，请压缩后重试。');
}
