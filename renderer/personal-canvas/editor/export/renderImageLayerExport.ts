/*
 * Exports one image layer on its own, rasterized into the layer's bounds instead of the
 * document's. The pixels pass through a fixed chain: the picture as the layer places it, then the
 * strokes, then the layer's mask, then its opacity. Flat formats encode the faded result, while a
 * PSD gets the unfaded pixels as its layer and the faded ones as its composite.
 */
import { applyMaskToAlpha } from '../../engine/pixels/compositeLayers.ts';
import type {
  CanvasRect,
  ImageLayer,
  PersonalCanvasDocument,
  PersonalCanvasLayer,
} from '../../engine/document/PersonalCanvasDocument.ts';
import { maxPersonalCanvasPixels, maxPersonalCanvasSide } from '../../engine/document/personalCanvasLimits.ts';
import type { DocumentRenderer } from '../../engine/DocumentRenderer.ts';
import { transformSelection } from '../../engine/selections/PersonalCanvasSelection.ts';
import type { RasterImage } from '../../engine/pixels/RasterImage.ts';
import { rasterizeImageRegion } from '../../engine/layers/rasterizeLayer.ts';
import { rasterizeSelection } from '../../engine/selections/rasterizeSelection.ts';
import { roundHalfUp } from '../../engine/pixels/roundHalfUp.ts';
import { encodeRasterAs } from '../canvasPictures.ts';
import type { PersonalCanvasExportFormat } from '../editorProps.ts';
import { imageLayerBounds } from '../imageLayerBounds.ts';
import { paintStrokesOn } from '../paintStrokesOn.ts';
import { assertPsdLimits } from './assertPsdLimits.ts';
import { writePersonalCanvasPsd } from './writePersonalCanvasPsd.ts';

/** One picture of the document alone, as it was retouched, turned and warped there, also beyond the document's edges. */
export async function renderImageLayerExport(
  engine: DocumentRenderer,
  document: PersonalCanvasDocument,
  layer: ImageLayer,
  format: PersonalCanvasExportFormat,
): Promise<Blob> {
  const picture = engine.getImageSource(layer.id);
  if (!picture) throw new Error('当前图片元素尚未加载完成。');
  const region = imageLayerBounds(layer);
  const { width, height } = region;
  // Both size checks come before rasterizing, so a layer that is too large fails before memory is
  // spent on its pixels.
  if (format === 'psd') assertPsdLimits(width, height, 1);
  // Neither test covers the other: by the limits in the message, 8000 × 5000 passes the side test
  // but has 40 million pixels.
  if (Math.max(width, height) > maxPersonalCanvasSide || width * height > maxPersonalCanvasPixels) {
    throw new Error('当前图片元素尺寸过大，请缩小到 8192px 边长和 3200 万像素以内再导出。');
  }
  const retouched = rasterizeImageRegion(layer, picture, region);
  // Changes retouched in place. The mask has to follow, or strokes would show outside it.
  paintStrokesOn(retouched, region, layer, document, engine);
  const pixels = applyLayerMaskToRegion(retouched, layer, region);
  const composite = fade(pixels, layer.opacity);
  if (format !== 'psd') return encodeRasterAs(composite, format);
  const { name, visible, opacity } = layer;
  // Takes the unfaded pixels because the opacity is stored beside them. With composite here it
  // would count twice, and 0.5 would look like 0.25.
  const layers = [{ name, raster: pixels, visible, opacity }];
  const bytes = await writePersonalCanvasPsd({ width, height, composite, layers });
  return new Blob([bytes], { type: 'image/vnd.adobe.photoshop' });
}

/** Limits the pixels of any region, also of one outside the document, to the layer's mask. */
export function applyLayerMaskToRegion(
  raster: RasterImage,
  { mask, maskEnabled }: PersonalCanvasLayer,
  { x, y, width, height }: CanvasRect,
): RasterImage {
  // Only an explicit false switches the mask off; undefined leaves it on. Without a mask the
  // caller gets the same raster back, not a copy.
  if (!mask || maskEnabled === false) return raster;
  // The mask is in document coordinates, the raster starts at the region's corner. With x = -20
  // the mask moves right by 20, so document column 0 lands in raster column 20.
  return applyMaskToAlpha(raster, rasterizeSelection(transformSelection(mask, 1, 1, -x, -y), width, height));
}

/**
 * Scales only each fourth byte, the alpha: 255 at opacity 0.5 gives 127.5, which becomes 128. From
 * opacity 1 on the raster itself is returned.
 */
const fade = (raster: RasterImage, opacity: number): RasterImage =>
  opacity >= 1
    ? raster
    : {
        ...raster,
        data: raster.data.map((value, offset) => (offset % 4 === 3 ? roundHalfUp(value * opacity) : value)),
      };
