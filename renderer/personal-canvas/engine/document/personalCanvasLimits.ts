export const maxPersonalCanvasSide = 8192;
export const maxPersonalCanvasPixels = 32_000_000;
export const proxyMaxSide = 1536;

/** Bounds of the undo and redo stacks together. */
export const historyMaxCommands = 100_000;
export const historyBudgetBytes = 128 * 1024 * 1024;

export const psdMaxPixels = 16_000_000;
/** Bounds the pixels of all layers of a PSD, its composite included. */
export const psdMaxTotalPixels = 64_000_000;

export function assertPersonalCanvasSize(width: number, height: number): void {
  if (!Number.isInteger(width) || !Number.isInteger(height) || width <= 0 || height <= 0) {
    throw new RangeError('AI修图图片尺寸必须是正整数。');
  }
  if (Math.max(width, height) > maxPersonalCanvasSide) {
    throw new RangeError(`个人画布图片最长边不能超过 ${maxPersonalCanvasSide}px。`);
  }
  if (width * height > maxPersonalCanvasPixels) {
    throw new RangeError(`个人画布图片不能超过 ${maxPersonalCanvasPixels} 像素。`);
  }
}

/** The size of the reduced copy on which all interactive drawing happens. */
export function fitProxySize(
  width: number,
  height: number,
  maxSide = proxyMaxSide,
): { width: number; height: number; scale: number } {
  const scale = Math.min(1, maxSide / Math.max(width, height));
  return {
    width: Math.max(1, Math.round(width * scale)),
    height: Math.max(1, Math.round(height * scale)),
    scale,
  };
}
