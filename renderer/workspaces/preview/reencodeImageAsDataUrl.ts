/*
 * Draws a picture onto a canvas of its own size and reads it back as a data URL in the wanted
 * format. Loading must finish first, because the canvas takes its size from the loaded picture.
 */
import type { ImageExportFormat } from '../../../shared/records/generation.ts';
import { uiTexts } from '../../ui/uiTexts.ts';
import { decodeImage } from '../../utils/decodeImage.ts';

export const loadImageElement = (url: string): Promise<HTMLImageElement> => decodeImage(url, uiTexts.importFailed);

/** For pictures without a file of their own. */
export async function reencodeImageAsDataUrl(src: string, format: ImageExportFormat): Promise<string> {
  const image = await loadImageElement(src);
  const canvas = document.createElement('canvas');
  // Setting the size also clears a canvas, so it comes before any drawing.
  canvas.width = image.naturalWidth || image.width;
  canvas.height = image.naturalHeight || image.height;
  const context = canvas.getContext('2d');
  if (!context) throw new Error('Canvas is unavailable.');
  if (format === 'jpg') {
    // It knows no transparency, and would show black instead.
    context.fillStyle = 'white';
    // Has to come before drawImage, or it would cover the picture.
    context.fillRect(0, 0, canvas.width, canvas.height);
  }
  context.drawImage(image, 0, 0);
  // The quality counts for lossy formats such as JPEG; PNG ignores it.
  return canvas.toDataURL(format === 'jpg' ? 'image/jpeg' : `image/${format}`, 0.95);
}
