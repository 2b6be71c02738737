import { open } from 'node:fs/promises';
import type { ImageDimensions } from '../../shared/records/images.ts';

/** The part of an MP4 file that says what is in it; it stands before or behind the film itself. */
const largestIndex = 16 * 1024 * 1024;

/** The size that an MP4 file states, or null. */
export async function readFilmSize(path: string): Promise<ImageDimensions | null> {
  const file = await open(path);
  try {
    const head = Buffer.alloc(16);
    for (let position = 0; (await file.read(head, 0, 16, position)).bytesRead === 16;) {
      const shortLength = head.readUInt32BE(0);
      const length = shortLength === 1 ? Number(head.readBigUInt64BE(8)) : shortLength;
      if (length < 8) return null;
      if (head.toString('latin1', 4, 8) === 'moov') {
        const index = Buffer.alloc(Math.min(length, largestIndex));
        await file.read(index, 0, index.length, position);
        return findTrackSize(index);
      }
      position += length;
    }
    return null;
  } finally {
    await file.close();
  }
}

/** Each track's header ends with its width and height; those of sound are zero. */
function findTrackSize(index: Buffer): ImageDimensions | null {
  for (let name = index.indexOf('tkhd'); name >= 4; name = index.indexOf('tkhd', name + 4)) {
    const end = name - 4 + index.readUInt32BE(name - 4);
    if (end > index.length || end < name + 12) continue;
    const [width, height] = [index.readUInt16BE(end - 8), index.readUInt16BE(end - 4)];
    if (width > 0 && height > 0) return { width, height };
  }
  return null;
}
