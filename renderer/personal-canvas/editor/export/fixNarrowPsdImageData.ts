import type { RasterImage } from '../../engine/pixels/RasterImage.ts';

const headerLength = 26;
const channelCountOffset = 12;
/** Below this width, packed rows of the merged image are not read everywhere. */
const narrowWidth = 3;

/** Writes the merged image of a very narrow file unpacked. */
export function fixNarrowPsdImageData(bytes: Uint8Array<ArrayBuffer>, composite: RasterImage): Uint8Array<ArrayBuffer> {
  if (composite.width >= narrowWidth) return bytes;
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  const channelCount = view.getUint16(channelCountOffset);
  let imageOffset = headerLength;
  // Colour mode, image resources, layers and masks: each begins with its length.
  for (let section = 0; section < 3; section += 1) imageOffset += 4 + view.getUint32(imageOffset);
  imageOffset += imageOffset % 2;

  const pixelCount = composite.width * composite.height;
  const fixed = new Uint8Array(imageOffset + 2 + channelCount * pixelCount);
  fixed.set(bytes.subarray(0, imageOffset));
  let offset = imageOffset + 2; // the two zeros say that nothing is packed
  for (let channel = 0; channel < channelCount; channel += 1) {
    for (let pixel = 0; pixel < pixelCount; pixel += 1) {
      fixed[offset] = composite.data[pixel * 4 + channel]!;
      offset += 1;
    }
  }
  return fixed;
}
