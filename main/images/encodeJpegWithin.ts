/*
 * Makes a JPEG that fits a byte limit by trying falling qualities until one fits. The result can
 * still exceed the limit, so callers must check its length.
 */
import type { ImageDimensions } from '../../shared/records/images.ts';
import { decodeImage } from '../../shared/node/imageCodec.ts';

const qualities = [92, 88, 84, 80, 76, 72, 68, 62, 56];

/** The best quality that fits the limit, else the lowest. What was transparent becomes white. */
export async function encodeJpegWithin(
  maximumBytes: number,
  bytes: Uint8Array,
  size?: ImageDimensions,
): Promise<Buffer> {
  const picture = (await decodeImage(bytes)).flatten({ background: 'white' });
  // Flattening and resizing happen once, into a lossless PNG from which each attempt starts.
  // `fill` stretches to exactly the given size.
  const pixels = await (size ? picture.resize({ ...size, fit: 'fill' }) : picture)
    .png({ compressionLevel: 0 })
    .toBuffer();
  let encoded = Buffer.alloc(0);
  for (const quality of qualities) {
    encoded = await (await decodeImage(pixels)).jpeg({ quality }).toBuffer();
    if (encoded.length <= maximumBytes) break;
  }
  return encoded;
}
