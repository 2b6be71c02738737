import { psdMaxPixels, psdMaxTotalPixels } from '../../engine/document/personalCanvasLimits.ts';

/** Refuses a layered file that would take more memory than the page has; to be asked before anything is drawn for it. */
export function assertPsdLimits(width: number, height: number, layerCount: number, withCompositePreview = false): void {
  if (!Number.isSafeInteger(width) || !Number.isSafeInteger(height) || width <= 0 || height <= 0) {
    throw new RangeError('PSD 文档尺寸无效。');
  }
  if (width * height > psdMaxPixels) {
    throw new RangeError('PSD 分层导出最多支持 1600 万像素，请先裁剪画布后重试。');
  }
  if (
    !Number.isSafeInteger(layerCount) ||
    layerCount < 0 ||
    !fitsPsd(width, height, layerCount, withCompositePreview)
  ) {
    throw new RangeError('PSD 图层总像素过多，请缩小裁剪范围或减少图层后重试。');
  }
}

/** The merged picture takes room as well, and the preview that is a layer. */
export const fitsPsd = (width: number, height: number, layerCount: number, withCompositePreview: boolean): boolean =>
  width * height * (layerCount + (withCompositePreview ? 2 : 1)) <= psdMaxTotalPixels;
