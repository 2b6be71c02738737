import { readAsDataUrl } from '../../utils/readAsDataUrl.ts';
import { fitProxySize } from '../engine/document/personalCanvasLimits.ts';

/** Enough for the largest card on a fine screen; each save of the project carries it. */
const longestSide = 640;

/** What the list of projects shows of one, as a data URL. */
export async function drawCardPicture(preview: Blob): Promise<string> {
  const picture = await createImageBitmap(preview);
  const { width, height } = fitProxySize(picture.width, picture.height, longestSide);
  const canvas = new OffscreenCanvas(width, height);
  const context = canvas.getContext('2d', { willReadFrequently: true });
  if (!context) throw new Error('当前浏览器无法创建 Canvas 2D 上下文。');
  context.imageSmoothingQuality = 'high';
  context.drawImage(picture, 0, 0, width, height);
  picture.close();
  return readAsDataUrl(await canvas.convertToBlob());
}
