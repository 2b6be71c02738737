import { effectiveCropRect } from '../../engine/geometry/cropGeometry.ts';
import type {
  CanvasRect,
  PersonalCanvasDocument,
  PersonalCanvasLayer,
} from '../../engine/document/PersonalCanvasDocument.ts';
import type { DocumentRenderer } from '../../engine/DocumentRenderer.ts';
import { copyIntoPsdLayer, documentHasActiveAdjustments, hasCustomAdjustments } from '../../engine/layers/psdLayers.ts';
import { createRaster } from '../../engine/pixels/RasterImage.ts';
import { encodeCanvas, openPixelContext, putRaster } from '../canvasPictures.ts';
import type { PersonalCanvasExportFormat } from '../editorProps.ts';
import { renderTiles } from '../renderTiles.ts';
import { assertPsdLimits } from './assertPsdLimits.ts';
import { type PsdLayer, writePersonalCanvasPsd } from './writePersonalCanvasPsd.ts';

/** The cropped picture at full size. */
export async function renderTiledExport(
  engine: DocumentRenderer,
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
  for await (const { tile, pixels, progress } of renderTiles(engine, document, region)) {
    const [x, y] = [tile.x - region.x, tile.y - region.y];
    putRaster(context, pixels, x, y);
    for (const { layer, raster } of psdLayers) {
      const isPlain = layer.kind === 'adjustment' && !hasCustomAdjustments(layer.adjustments);
      const alone = isPlain ? null : engine.renderLayerRegion(document, layer, tile);
      if (alone) copyIntoPsdLayer(raster, alone, x, y);
    }
    onProgress(progress);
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
