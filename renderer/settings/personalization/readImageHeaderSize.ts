/**
 * Reads width and height from the first bytes of a PNG, JPEG or WebP without decoding the picture.
 * The given type selects the parser, which checks the format's own marks and lengths before it
 * reads numbers and returns null if they don't fit. A zero size can still come back, so callers
 * have to check the range.
 */
export interface ImageSize {
  width: number;
  height: number;
}

/** The pixel size that a file's header names; null when the bytes are not what their type says. */
export function readImageHeaderSize(bytes: Uint8Array, type: string): ImageSize | null {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  if (type === 'image/png') return readPngSize(view);
  if (type === 'image/jpeg') return readJpegSize(view);
  if (type === 'image/webp') return readWebpSize(view);
  return null;
}

/**
 * Callers check the length first, because a range past the end of the buffer throws.
 */
function hasText(view: DataView, offset: number, text: string): boolean {
  return text === String.fromCharCode(...new Uint8Array(view.buffer, view.byteOffset + offset, text.length));
}

function readPngSize(view: DataView): ImageSize | null {
  const isPng = view.byteLength >= 24 && hasText(view, 0, '\x89PNG\r\n\x1a\n') && hasText(view, 12, 'IHDR');
  return isPng ? { width: view.getUint32(16), height: view.getUint32(20) } : null;
}

function readJpegSize(view: DataView): ImageSize | null {
  const length = view.byteLength;
  if (length < 4 || view.getUint16(0) !== 0xffd8) return null;
  let position = 2;
  while (position + 4 <= length) {
    if (view.getUint8(position) !== 0xff) return null;
    // Several FF bytes may stand before a marker as padding; the first other byte is the marker.
    while (position < length && view.getUint8(position) === 0xff) position += 1;
    if (position >= length) return null;
    const marker = view.getUint8(position);
    position += 1;
    const isEndOrScan = marker === 0xd9 || marker === 0xda;
    // No frame header came before the picture data or the end, so the size stays unknown.
    if (isEndOrScan) return null;
    const standsAlone = marker === 0x01 || (marker >= 0xd0 && marker <= 0xd8);
    if (standsAlone) continue;

    if (position + 2 > length) return null;
    // The length counts its own two bytes, so less than 2 is invalid, and adding it to the
    // position lands on the next marker.
    const segmentLength = view.getUint16(position);
    if (segmentLength < 2 || position + segmentLength > length) return null;
    // The frame headers are C0 to CF but for the tables C4 and CC and the reserved C8.
    const isFrame = marker >= 0xc0 && marker <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(marker);
    if (isFrame && segmentLength >= 8) {
      // After the length come one byte of sample precision, the height and then the width.
      return { width: view.getUint16(position + 5), height: view.getUint16(position + 3) };
    }
    position += segmentLength;
  }
  return null;
}

function readWebpSize(view: DataView): ImageSize | null {
  if (view.byteLength < 30 || !hasText(view, 0, 'RIFF') || !hasText(view, 8, 'WEBP')) return null;
  // Three bytes, lowest first. VP8X stores each side less one: 7F 07 00 reads as 1919 and means
  // 1920.
  const readUint24 = (offset: number) => view.getUint16(offset, true) | (view.getUint8(offset + 2) << 16);
  if (hasText(view, 12, 'VP8X')) return { width: 1 + readUint24(24), height: 1 + readUint24(27) };
  if (hasText(view, 12, 'VP8 ') && hasText(view, 23, '\x9d\x01\x2a')) {
    // The low 14 bits are the size; the upper two hold a scaling hint and are masked off.
    return { width: view.getUint16(26, true) & 0x3fff, height: view.getUint16(28, true) & 0x3fff };
  }
  if (hasText(view, 12, 'VP8L') && view.getUint8(20) === 0x2f) {
    const bits = view.getUint32(21, true);
    // Width and height lie next to each other in 14 bits each, both stored less one.
    return { width: 1 + (bits & 0x3fff), height: 1 + ((bits >>> 14) & 0x3fff) };
  }
  return null;
}
