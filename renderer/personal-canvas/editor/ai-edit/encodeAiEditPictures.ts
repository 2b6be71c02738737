import { MAX_GENERATION_IMAGE_BYTES } from '../../../../shared/imageFileValidation.ts';
import { fitProxySize } from '../../engine/document/personalCanvasLimits.ts';
import type { RasterImage } from '../../engine/pixels/RasterImage.ts';
import { resizeRasterBilinear } from '../../engine/pixels/resizeRasterBilinear.ts';
import { encodeCanvas, encodeRasterAs } from '../canvasPictures.ts';
import type { AiEditRunRequest } from '../editorProps.ts';
import { drawReferenceBoard } from './drawReferenceBoard.ts';
import { type AiEditInput, listReferences } from './prepareAiEditInput.ts';

/** The pictures of an edit as they are sent; the mask has the size of the source. */
export async function encodeAiEditPictures(
  { raster, mask, annotations }: Pick<AiEditInput, 'raster' | 'mask' | 'annotations'>,
  maxBytes = MAX_GENERATION_IMAGE_BYTES,
): Promise<Pick<AiEditRunRequest, 'sourceBlob' | 'referenceBlob' | 'maskBlob'>> {
  const { width, height, sourceBlob } = await encodeSource(raster, maxBytes);
  if (sourceBlob.size > maxBytes) throw new Error('AI 输入 PNG 超过 20MB，请缩小画布或裁剪后重试。');
  const references = listReferences(annotations);
  const referenceBlob = references.length > 0 ? await encodeCanvas(await drawReferenceBoard(references), 'png') : null;
  if (referenceBlob && referenceBlob.size > maxBytes) throw new Error('参考图超过 20MB，请换用尺寸更小的图片。');
  if (mask && !hasClearPixel(mask)) throw new Error('当前选区在裁剪范围内没有可编辑像素，请重新选择修改区域。');
  const maskBlob = mask && (await encodeRasterAs(resizeRasterBilinear(mask, width, height), 'png'));
  return { sourceBlob, ...(referenceBlob && { referenceBlob }), ...(maskBlob && { maskBlob }) };
}

/** A photo in full size is often too large to be sent; it is sent as large as the editor draws it. */
async function encodeSource(
  raster: RasterImage,
  maxBytes: number,
): Promise<{ width: number; height: number; sourceBlob: Blob }> {
  const sourceBlob = await encodeRasterAs(raster, 'png');
  const { width, height, scale } = fitProxySize(raster.width, raster.height);
  return sourceBlob.size > maxBytes && scale < 1
    ? encodeSource(resizeRasterBilinear(raster, width, height), maxBytes)
    : { width: raster.width, height: raster.height, sourceBlob };
}

/** Whether the model may change anything at all. */
function hasClearPixel({ data }: RasterImage): boolean {
  for (let offset = 3; offset < data.length; offset += 4) if (data[offset]! < 250) return true;
  return false;
}
