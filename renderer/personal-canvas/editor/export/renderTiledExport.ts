import { effectiveCropRect } from '../../engine/geometry/cropGeometry.ts';
import { defaultTileSize, listGridTiles } from '../../engine/geometry/listGridTiles.ts';
import type {
  CanvasRect,
  PersonalCanvasDocument,
  PersonalCanvasLayer,
} from '../../engine/document/PersonalCanvasDocument.ts';
import type { PersonalCanvasRasterEngine } from '../../engine/PersonalCanvasRasterEngine.ts';
import { copyIntoPsdLayer, documentHasActiveAdjustments, hasCustomAdjustments } from '../../engine/layers/psdLayers.ts';
import { createRaster } from '../../engine/pixels/RasterImage.ts';
import { encodeCanvas, openPixelContext, putRaster } from '../canvasPictures.ts';
import type { PersonalCanvasExportFormat } from '../editorProps.ts';
import { assertPsdLimits } from './assertPsdLimits.ts';
import { type PsdLayer, writePersonalCanvasPsd } from './writePersonalCanvasPsd.ts';

/** A tile with wide soft edges takes as long as dozens of plain ones. */
const longestWork = 30;

/** The cropped picture at full size, drawn tile by tile so that the page stays responsive. */
export async function renderTiledExport(
  engine: PersonalCanvasRasterEngine,
  document: PersonalCanvasDocument,
  format: PersonalCanvasExportFormat,
  /** Gets the fraction of the tiles that are drawn. */
  onProgress: (progress: number) => void = () => undefined,
): Promise<Blob> {
  const region = effectiveCropRect(document.cropRect, document.width, document.height);
  const { width, height } = region;
  const useCompositePreview = documentHasActiveAdjustments(document.layers);
  if (format === 'psd') assertPsdLimits(width, height, document.layers.length, useCompositePreview);
  const psdLayers = format === 'psd' ? document.layers.map((layer) => createPsdLayer(layer, region)) : [];

  const context = openPixelContext(width, height);
  if (!context) throw new Error('当前环境无法导出图片。');
  const places = listGridTiles({ x: 0, y: 0, width, height }, defaultTileSize, width, height);
  let workStart = performance.now();
  for (const [index, place] of places.entries()) {
    const tile = { ...place, x: region.x + place.x, y: region.y + place.y };
    putRaster(context, engine.renderFullResolutionRegion(document, tile), place.x, place.y);
    for (const { layer, raster } of psdLayers) {
      const isPlain = layer.kind === 'adjustment' && !hasCustomAdjustments(layer.adjustments);
      const pixels = isPlain ? null : engine.renderLayerRegion(document, layer, tile);
      if (pixels) copyIntoPsdLayer(raster, pixels, place.x, place.y);
    }
    onProgress((index + 1) / places.length);
    if (performance.now() - workStart > longestWork) {
      await pause();
      workStart = performance.now();
    }
  }
  if (format !== 'psd') return encodeCanvas(context.canvas, format);
  const composite = createRaster(width, height, context.getImageData(0, 0, width, height).data);
  const bytes = await writePersonalCanvasPsd({ width, height, composite, layers: psdLayers, useCompositePreview });
  return new Blob([bytes], { type: 'image/vnd.adobe.photoshop' });
}

function createPsdLayer(
  layer: PersonalCanvasLayer,
  { width, height }: CanvasRect,
): PsdLayer & { layer: PersonalCanvasLayer } {
  const { visible, opacity, blendMode } = layer;
  const name = layer.kind === 'adjustment' ? `${layer.name}（栅格快照）` : layer.name;
  return { layer, name, visible, opacity, blendMode, raster: createRaster(width, height) };
}

/** Not a frame: a window that is minimised gets none, and the export would wait for it. */
const pause = (): Promise<void> => new Promise((resolve) => setTimeout(resolve));
