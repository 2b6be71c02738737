/*
 * Finds a picture's width and height by walking the header structures of PNG, JPEG and WebP. Each
 * reader checks its own signature and returns null for foreign, truncated or malformed data, so
 * they can be tried in turn.
 */
import type { ImageDimensions } from '../../shared/records/images.ts';

const pngSignature = Buffer.from([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a]);
/**
 * The JPEG markers that start a frame and carry its size. 0xc4, 0xc8 and 0xcc lie in the same
 * range but mean other things.
 */
const frameMarkers = new Set([0xc0, 0xc1, 0xc2, 0xc3, 0xc5, 0xc6, 0xc7, 0xc9, 0xca, 0xcb, 0xcd, 0xce, 0xcf]);

const sizeOf = (width: number, height: number): ImageDimensions => ({ width, height });

function readPngDimensions(bytes: Buffer): ImageDimensions | null {
  // 24 bytes cover the signature, the first chunk's length and type, and the two four-byte sizes
  // at 16 and 20.
  if (bytes.length < 24 || !bytes.subarray(0, 8).equals(pngSignature)) return null;
  return sizeOf(bytes.readUInt32BE(16), bytes.readUInt32BE(20));
}

function readJpegDimensions(bytes: Buffer): ImageDimensions | null {
  if (bytes.length < 4 || bytes[0] !== 0xff || bytes[1] !== 0xd8) return null;
  let position = 2;
  while (position + 4 <= bytes.length) {
    if (bytes[position] !== 0xff) {
      position += 1;
      continue;
    }
    // A marker may be preceded by any number of 0xff fill bytes.
    while (bytes[position] === 0xff) position += 1;
    const marker = bytes[position];
    position += 1;
    if (marker === undefined || marker === 0xd9 || marker === 0xda) return null; // the picture's data begins or ends
    if (marker === 0x01 || (marker >= 0xd0 && marker <= 0xd8)) continue; // markers without a segment
    if (position + 2 > bytes.length) return null;
    const length = bytes.readUInt16BE(position);
    if (length < 2 || position + length > bytes.length) return null;
    // After the two length bytes come one of precision, then height, then width; hence 7 bytes at
    // least, and width read from the later place.
    if (frameMarkers.has(marker) && length >= 7) {
      return sizeOf(bytes.readUInt16BE(position + 5), bytes.readUInt16BE(position + 3));
    }
    // The length counts its own two bytes, so this lands on the next marker.
    position += length;
  }
  return null;
}

function readWebpChunk(type: string, payload: Buffer): ImageDimensions | null {
  if (type === 'VP8X' && payload.length >= 10) {
    // Stored less one, in three bytes each: 799 means 800 pixels.
    return sizeOf(1 + payload.readUIntLE(4, 3), 1 + payload.readUIntLE(7, 3));
  }
  if (type === 'VP8L' && payload.length >= 5 && payload[0] === 0x2f) {
    const packed = payload.readUInt32LE(1); // two fields of 14 bits
    return sizeOf(1 + (packed & 0x3fff), 1 + ((packed >>> 14) & 0x3fff));
  }
  if (type === 'VP8 ' && payload.length >= 10 && payload.readUIntBE(3, 3) === 0x9d012a) {
    // The upper two bits of each field are a scaling hint, not part of the size.
    return sizeOf(payload.readUInt16LE(6) & 0x3fff, payload.readUInt16LE(8) & 0x3fff);
  }
  return null;
}

function readWebpDimensions(bytes: Buffer): ImageDimensions | null {
  const isWebp = bytes.length >= 20 && bytes.toString('latin1', 0, 4) + bytes.toString('latin1', 8, 12) === 'RIFFWEBP';
  if (!isWebp) return null;
  let position = 12;
  while (position + 8 <= bytes.length) {
    const length = bytes.readUInt32LE(position + 4);
    const start = position + 8;
    if (start + length > bytes.length) return null;
    const size = readWebpChunk(bytes.toString('latin1', position, position + 4), bytes.subarray(start, start + length));
    if (size) return size;
    // Chunks are padded to even length: one of 5 bytes occupies 6.
    position = start + length + (length % 2);
  }
  return null;
}

/** The size that a PNG, JPEG or WebP file states in its header, even an impossible one. Decodes nothing. */
export function readStatedDimensions(bytes: Uint8Array): ImageDimensions | null {
  // A view on the same memory; respecting the offset matters when `bytes` is a slice of a larger
  // buffer.
  const buffer = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  return readPngDimensions(buffer) ?? readJpegDimensions(buffer) ?? readWebpDimensions(buffer);
}

/** As `readStatedDimensions`, but null for a size that no picture has. */
export function parseImageDimensions(bytes: Uint8Array): ImageDimensions | null {
  const size = readStatedDimensions(bytes);
  return size && size.width > 0 && size.height > 0 ? size : null;
}
