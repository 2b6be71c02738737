/*
 * Renders the cropped document tile by tile and joins the tiles on one canvas of the crop's size.
 * For a PSD the same pass also fills the rasters of the separate layers, so that no second run
 * over the tiles is needed. Flat formats are encoded straight from the canvas, whereas a PSD reads
 * its composite back from it.
 */
import { effectiveCropRect } from '../../engine/geometry/cropGeometry.ts';
import type { PersonalCanvasDocument } from '../../engine/document/PersonalCanvasDocument.ts';
import type { DocumentRenderer } from '../../engine/DocumentRenderer.ts';
import { copyIntoPsdLayer, documentHasActiveAdjustments } from '../../engine/layers/psdLayers.ts';
import { createRaster } from '../../engine/pixels/RasterImage.ts';
import { encodeCanvas, openPixelContext, putRaster } from '../canvasPictures.ts';
import type { PersonalCanvasExportFormat } from '../editorProps.ts';
import { renderTiles } from '../renderTiles.ts';
import { createPsdLayers } from './createPsdLayers.ts';
import { writePersonalCanvasPsd } from './writePersonalCanvasPsd.ts';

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
  // Handed to both the layer setup and the writer, which have to agree: when it is true, the
  // writer hides the separate layers in a group and shows the composite above them.
  const useCompositePreview = documentHasActiveAdjustments(document.layers);
  const psdLayers = format === 'psd' ? createPsdLayers(engine, document, region, useCompositePreview) : [];

  const context = openPixelContext(width, height);
  if (!context) throw new Error('当前环境无法导出图片。');
  for await (const { tile, pixels, progress } of renderTiles(engine, document, region)) {
    // Tiles are placed in the document, the canvas begins at the crop: a tile at x 1024 in a crop
    // from x 1000 goes to column 24.
    const [x, y] = [tile.x - region.x, tile.y - region.y];
    putRaster(context, pixels, x, y);
    for (const { layer, raster, isEmpty } of psdLayers) {
      // Empty layers must be skipped, as drawing into the raster they share would show up in each
      // of them.
      const alone = isEmpty ? null : engine.renderLayerRegion(document, layer, tile);
      if (alone) copyIntoPsdLayer(raster, alone, x, y);
    }
    onProgress(progress);
  }
  if (format !== 'psd') return encodeCanvas(context.canvas, format);
  // Copies the whole canvas once more, so it waits until the flat formats have returned.
  const composite = createRaster(width, height, context.getImageData(0, 0, width, height).data);
  const bytes = await writePersonalCanvasPsd({ width, height, composite, layers: psdLayers, useCompositePreview });
  return new Blob([bytes], { type: 'image/vnd.adobe.photoshop' });
}
