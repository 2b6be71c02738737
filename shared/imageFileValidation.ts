import type { ImageMimeType } from './records/images.ts';

/** What the texts for users call 1 MB. */
export const MEBIBYTE = 1024 * 1024;
/** The largest image that a generation takes. */
export const MAX_GENERATION_IMAGE_BYTES = 20 * MEBIBYTE;
/** The most that all images of one generation weigh together. */
export const MAX_GENERATION_TASK_BYTES = 100 * MEBIBYTE;

/** The leading bytes of each type; null stands for any byte. */
const signatures: readonly [ImageMimeType, (number | null)[]][] = [
  ['image/png', [0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a]],
  ['image/jpeg', [0xff, 0xd8, 0xff]],
  // "RIFF", the size, "WEBP"
  ['image/webp', [0x52, 0x49, 0x46, 0x46, null, null, null, null, 0x57, 0x45, 0x42, 0x50]],
];

/** The type that the leading bytes show, whatever the file is called. */
export function detectImageMimeType(bytes: Uint8Array): ImageMimeType | null {
  const match = signatures.find(([, signature]) =>
    signature.every((byte, index) => byte === null || byte === bytes[index]),
  );
  return match?.[0] ?? null;
}

export function extensionForImageMimeType(mimeType: string | null | undefined): 'png' | 'webp' | 'jpg' {
  if (mimeType === 'image/png') return 'png';
  return mimeType === 'image/webp' ? 'webp' : 'jpg';
}
