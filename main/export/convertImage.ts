import type { Sharp } from 'sharp';
import { decodeImage } from '../../shared/node/imageCodec.ts';

/** The picture upright, as a file of the wanted format. */
export async function convertImage(imagePath: string, format: string): Promise<Buffer> {
  const { data, info } = await encode(await decodeImage(imagePath), format).toBuffer({ resolveWithObject: true });
  if (info.format !== (format === 'jpg' ? 'jpeg' : format) || data.length === 0) {
    throw new Error('图片导出格式转换失败，未写入目标文件。');
  }
  return data;
}

function encode(image: Sharp, format: string): Sharp {
  if (format === 'png') return image.png();
  // JPEG knows no transparency, which would turn black.
  if (format === 'jpg') return image.flatten({ background: 'white' }).jpeg({ quality: 95, chromaSubsampling: '4:4:4' });
  return image.webp({ quality: 95 });
}
