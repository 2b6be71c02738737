import { decodeImageFile } from '../../utils/decodeImage.ts';

const unreadablePicture = '无法读取图片文件，请确认文件仍然存在。';

/** Reads a picture of the app's own folder and decodes it beside the page's work. */
export async function loadCanvasImageElement(
  filePath: string,
  failureMessage = unreadablePicture,
): Promise<HTMLImageElement> {
  return decodeImageFile(await readPicture(filePath), failureMessage);
}

/** For reading the pixels: an element would be decoded once more for that, and hold up the page. */
export async function loadCanvasBitmap(filePath: string, failureMessage = unreadablePicture): Promise<ImageBitmap> {
  const picture = await readPicture(filePath);
  return createImageBitmap(picture).catch(() => {
    throw new Error(failureMessage);
  });
}

async function readPicture(filePath: string): Promise<Blob> {
  const { bytes, mimeType } = await window.lensmora.readLocalImageForCanvas(filePath);
  return new Blob([bytes as BlobPart], { type: mimeType });
}
