/*
 * Helpers for turning canvas layers into PSD layers: they tell whether adjustments have any
 * effect, place tiles in a layer-sized raster, check that raster against the document size, and
 * shape its pixels and blend mode name. The two size checks throw a RangeError instead of clipping
 * or padding.
 */
import { defaultImageAdjustments } from '../adjustments/defaultImageAdjustments.ts';
import type {
  ImageAdjustments,
  PersonalCanvasBlendMode,
  PersonalCanvasLayer,
} from '../document/PersonalCanvasDocument.ts';
import type { RasterImage } from '../pixels/RasterImage.ts';
import { pasteRasterRegion, wholeRect } from '../pixels/rasterRegions.ts';

/**
 * Compares with strict inequality over the keys of the defaults, so a key that the defaults lack
 * is not noticed.
 */
export const hasCustomAdjustments = (adjustments: ImageAdjustments): boolean =>
  (Object.keys(defaultImageAdjustments) as (keyof ImageAdjustments)[]).some(
    (name) => adjustments[name] !== defaultImageAdjustments[name],
  );

export const documentHasActiveAdjustments = (layers: readonly PersonalCanvasLayer[]): boolean =>
  layers.some(
    (layer) =>
      layer.kind === 'adjustment' && layer.visible && layer.opacity > 0 && hasCustomAdjustments(layer.adjustments),
  );

/** Puts a tile into the raster of a whole layer, in place. */
export function copyIntoPsdLayer(layerRaster: RasterImage, tile: RasterImage, x: number, y: number): void {
  const isPlaced = Number.isInteger(x) && Number.isInteger(y) && x >= 0 && y >= 0;
  // Checked here because pasteRasterRegion would silently cut off whatever lies outside the layer.
  if (!isPlaced || x + tile.width > layerRaster.width || y + tile.height > layerRaster.height) {
    throw new RangeError('PSD 图层分块超出画布范围。');
  }
  pasteRasterRegion(layerRaster, wholeRect(layerRaster), tile, { ...wholeRect(tile), x, y });
}

export function assertPsdLayerSize(raster: RasterImage, width: number, height: number): void {
  if (raster.width !== width || raster.height !== height || raster.data.length !== width * height * 4) {
    throw new RangeError('PSD 图层尺寸与文档尺寸不一致。');
  }
}

/**
 * The bytes are copied, so later edits to the raster do not reach the result.
 */
export const toPsdImageData = (raster: RasterImage) => ({
  width: raster.width,
  height: raster.height,
  data: new Uint8ClampedArray(raster.data),
  colorSpace: 'srgb' as const,
});

/**
 * Just the two hyphenated light modes are respelled; 'multiply', for instance, passes through
 * unchanged.
 */
export function psdBlendModeName(blendMode: PersonalCanvasBlendMode): string {
  if (blendMode === 'soft-light') return 'soft light';
  return blendMode === 'hard-light' ? 'hard light' : blendMode;
}
