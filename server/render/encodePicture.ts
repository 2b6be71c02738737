import type { Sharp } from 'sharp';
import type { ImageRequest } from './contract.ts';

/** Results are used as inputs again, which may have 20 MiB. */
const mostBytes = 19.5 * 1024 ** 2;

/** `otherwise` encodes a picture that is too large as PNG; without it that one loses colours. */
export async function encodePicture(
  picture: Sharp,
  format: ImageRequest['format'],
  otherwise?: () => Promise<Buffer>,
): Promise<Buffer> {
  if (format === 'jpeg')
    return encodeBelowLimit([95, 88, 75], (quality) =>
      picture.clone().flatten({ background: '#fff' }).jpeg({ quality, chromaSubsampling: '4:4:4' }),
    );
  if (format === 'webp')
    return encodeBelowLimit([94, 85, 70], (quality) => picture.clone().webp({ quality, effort: 2 }));
  const whole = await picture.clone().png({ compressionLevel: 5 }).toBuffer();
  if (whole.length <= mostBytes) return whole;
  return otherwise ? otherwise() : picture.png({ palette: true, effort: 1 }).toBuffer();
}

async function encodeBelowLimit(qualities: number[], encode: (quality: number) => Sharp): Promise<Buffer> {
  let bytes = Buffer.alloc(0);
  for (const quality of qualities) {
    bytes = await encode(quality).toBuffer();
    if (bytes.length <= mostBytes) break;
  }
  return bytes;
}
