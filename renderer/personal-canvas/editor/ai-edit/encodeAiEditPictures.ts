import { MAX_GENERATION_IMAGE_BYTES } from '../../../../shared/imageFileValidation.ts';
import { fitProxySize } from '../../engine/document/personalCanvasLimits.ts';
import type { CanvasSize } from '../../engine/document/PersonalCanvasDocument.ts';
import type { RasterImage } from '../../engine/pixels/RasterImage.ts';
import { resizeRasterBilinear } from '../../engine/pixels/resizeRasterBilinear.ts';
import { encodeCanvas, encodeRasterAs } from '../canvasPictures.ts';
import { drawReferenceBoard } from './drawReferenceBoard.ts';
import type { PendingAiEditQuote } from './PendingAiEditQuote.ts';
import { type AiEditInput, listReferences } from './prepareAiEditInput.ts';

/** After PNG, which keeps every pixel. WebP keeps all that can be seen, and what is transparent. */
const webpQualities = [0.98, 0.9, 0.8];

/** The pictures of an edit as they are sent; the mask has the size of the source. */
export async function encodeAiEditPictures(
  { raster, mask, annotations }: Pick<AiEditInput, 'raster' | 'mask' | 'annotations'>,
  maxBytes = MAX_GENERATION_IMAGE_BYTES,
): Promise<Pick<PendingAiEditQuote, 'sourceBlob' | 'referenceBlob' | 'maskBlob' | 'sentSize'>> {
  const { sourceBlob, sentSize } = await encodeSource(raster, maxBytes);
  const references = listReferences(annotations);
  const referenceBlob = references.length > 0 ? await encodeCanvas(await drawReferenceBoard(references), 'png') : null;
  if (referenceBlob && referenceBlob.size > maxBytes) throw new Error('参考图超过 20MB，请换用尺寸更小的图片。');
  if (mask && !hasClearPixel(mask)) throw new Error('当前选区在裁剪范围内没有可编辑像素，请重新选择修改区域。');
  const isWhole = mask?.width === sentSize.width && mask.height === sentSize.height;
  const sentMask = mask && !isWhole ? resizeRasterBilinear(mask, sentSize.width, sentSize.height) : mask;
  const maskBlob = sentMask && (await encodeRasterAs(sentMask, 'png'));
  return { sourceBlob, sentSize, ...(referenceBlob && { referenceBlob }), ...(maskBlob && { maskBlob }) };
}

/** With all its pixels wherever they fit, else with as many as fit, and never fewer than the editor draws. */
async function encodeSource(
  raster: RasterImage,
  maxBytes: number,
  smallest: CanvasSize = fitProxySize(raster.width, raster.height),
): Promise<{ sourceBlob: Blob; sentSize: CanvasSize }> {
  const { width, height } = raster;
  const isPng = await mayFitAsPng(raster, maxBytes);
  let sourceBlob = await encodeRasterAs(raster, isPng ? 'png' : 'webp', webpQualities[0]);
  for (const quality of isPng ? webpQualities : webpQualities.slice(1)) {
    if (sourceBlob.size <= maxBytes) break;
    sourceBlob = await encodeRasterAs(raster, 'webp', quality);
  }
  if (sourceBlob.size <= maxBytes) return { sourceBlob, sentSize: { width, height } };
  if (width <= smallest.width) throw new Error('AI 输入 PNG 超过 20MB，请缩小画布或裁剪后重试。');
  const scale = Math.max(smallest.width / width, 0.9 * Math.sqrt(maxBytes / sourceBlob.size));
  const [smallerWidth, smallerHeight] = [width, height].map((side) => Math.max(1, Math.round(side * scale)));
  return encodeSource(resizeRasterBilinear(raster, smallerWidth!, smallerHeight!), maxBytes, smallest);
}

/** The rows in the middle tell: as a PNG a photo of 24 megapixels takes many seconds, to be thrown away. */
async function mayFitAsPng({ width, height, data }: RasterImage, maxBytes: number): Promise<boolean> {
  const rows = Math.ceil(height / 8);
  const start = Math.floor((height - rows) / 2) * width * 4;
  const middle = { width, height: rows, data: data.subarray(start, start + rows * width * 4) };
  const { size } = await encodeRasterAs(middle, 'png');
  return (size * height) / rows < maxBytes * 1.3;
}

/** Whether the model may change anything at all. */
function hasClearPixel({ data }: RasterImage): boolean {
  for (let offset = 3; offset < data.length; offset += 4) if (data[offset]! < 250) return true;
  return false;
}
