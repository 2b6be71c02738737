/*
 * Ties MIME types, file endings and actual bytes together for the code that stores or exports
 * canvas pictures. The checks look at the leading signature and the size, not at whether the
 * picture can be decoded.
 */
import { detectImageMimeType, MEBIBYTE } from '../../../shared/imageFileValidation.ts';
import type { ImageMimeType } from '../../../shared/records/images.ts';

// What the canvases send as pictures, and whether it is what it claims to be.

type ImageFormat = 'png' | 'jpg' | 'webp';

/**
 * Both the list of accepted types and their endings; a type that is not a key here is refused by
 * formatOfMimeType.
 */
const formats: Record<ImageMimeType, ImageFormat> = { 'image/png': 'png', 'image/jpeg': 'jpg', 'image/webp': 'webp' };
const maximumPsdBytes = 512 * MEBIBYTE;
/** Signature and version of a layered file. */
const psdHead = Buffer.from([0x38, 0x42, 0x50, 0x53, 0x00, 0x01]);
const psdHeaderLength = 26;

export function formatOfMimeType(mimeType: string): ImageFormat {
  if (!Object.hasOwn(formats, mimeType)) throw new Error('Unsupported managed canvas image type.');
  return formats[mimeType as ImageMimeType];
}

export function normalizeFormat(name: string): string {
  // Replaces only the whole name, so 'JPEG' becomes 'jpg' and '' stays ''.
  return name.toLowerCase().replace(/^jpeg$/, 'jpg');
}

export function assertImageBytes(bytes: Uint8Array, mimeType: string): void {
  if (!(bytes instanceof Uint8Array) || bytes.length === 0) throw new Error('Canvas image bytes are missing.');
  // Everything but PNG and JPEG is held against WebP; refusing an unknown type by name is left to
  // formatOfMimeType.
  const expected = mimeType === 'image/png' || mimeType === 'image/jpeg' ? mimeType : 'image/webp';
  if (detectImageMimeType(bytes) !== expected) throw new Error('Canvas image bytes do not match their MIME type.');
}

export function assertPsdBytes(bytes: Uint8Array): void {
  if (!(bytes instanceof Uint8Array) || bytes.length < psdHeaderLength || bytes.length > maximumPsdBytes) {
    throw new Error('PSD 文件为空、损坏或超过 512MB。请缩小画布后重试。');
  }
  // The length was checked above, so the slice has all six bytes; subarray makes no copy of the
  // file.
  if (!psdHead.equals(bytes.subarray(0, psdHead.length))) throw new Error('导出内容不是有效的 PSD 文件。');
}

export function decodeImageDataUrl(dataUrl: string): { bytes: Buffer; format: string } {
  // Without a match head is '', the buffer stays empty and the check below throws, just as for a
  // matching head with no data after it.
  const [head = '', format = ''] = /^data:image\/(png|jpe?g|webp);base64,/i.exec(dataUrl) ?? [];
  const bytes = Buffer.from(head && dataUrl.slice(head.length), 'base64');
  if (bytes.length === 0) throw new Error('Unsupported canvas image payload.');
  return { bytes, format: normalizeFormat(format) };
}
