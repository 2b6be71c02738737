import type { ManagedCanvasImageRequest } from '../../shared/records/canvas.ts';
import { decodeImage } from '../../shared/node/imageCodec.ts';
import { MAX_LOCAL_CANVAS_IMAGE_BYTES } from './readLocalCanvasImage.ts';

const qualities = [100, 97, 94, 90, 80];

/**
 * A finished picture in a file that the cloud library takes and the canvases open. One that is too large keeps all its
 * pixels in another format, with no more loss than must be.
 */
export async function fitForTravel<Picture extends Omit<ManagedCanvasImageRequest, 'projectId'>>(
  picture: Picture,
  maximumBytes = MAX_LOCAL_CANVAS_IMAGE_BYTES,
): Promise<Picture> {
  if (picture.bytes.length <= maximumBytes) return picture;
  const pixels = await decodeImage(picture.bytes);
  const fitted = { ...picture, mimeType: 'image/webp', extension: 'webp' };
  // More effort takes ten times as long, and saves a hundredth.
  fitted.bytes = await pixels.clone().webp({ lossless: true, effort: 0 }).toBuffer();
  if (fitted.bytes.length <= maximumBytes) return fitted;
  const { isOpaque } = await pixels.stats();
  if (isOpaque) Object.assign(fitted, { mimeType: 'image/jpeg', extension: 'jpg' });
  for (const quality of qualities) {
    const copy = pixels.clone();
    fitted.bytes = await (
      isOpaque ? copy.jpeg({ quality, chromaSubsampling: '4:4:4' }) : copy.webp({ quality, effort: 1 })
    ).toBuffer();
    if (fitted.bytes.length <= maximumBytes) break;
  }
  return fitted;
}
