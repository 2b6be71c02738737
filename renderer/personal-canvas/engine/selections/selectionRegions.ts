import { applyMaskToAlpha } from '../pixels/compositeLayers.ts';
import { cropMask, type CoverageMask } from '../pixels/CoverageMask.ts';
import type { CanvasRect, PersonalCanvasLayer } from '../document/PersonalCanvasDocument.ts';
import { transformSelection, type PersonalCanvasSelection } from './PersonalCanvasSelection.ts';
import type { RasterImage } from '../pixels/RasterImage.ts';
import { rasterizeSelection } from './rasterizeSelection.ts';
import { growRect } from '../geometry/rects.ts';

export const scaleSelection = <Selection extends PersonalCanvasSelection | null>(
  selection: Selection,
  scaleX: number,
  scaleY: number,
): Selection => transformSelection(selection, scaleX, scaleY);

/** The selection in the region's own coordinates, without the runs that cannot reach it. */
export function clipSelectionToRegion(
  selection: PersonalCanvasSelection | null,
  region: CanvasRect,
): PersonalCanvasSelection | null {
  if (selection?.type === 'pixels') {
    const runs = selection.runs
      .filter(
        (run) =>
          run.y >= region.y &&
          run.y < region.y + region.height &&
          run.x < region.x + region.width &&
          run.x + run.width > region.x,
      )
      .map((run) => ({ x: run.x - region.x, y: run.y - region.y, width: run.width }));
    return { ...selection, runs };
  }
  return transformSelection(selection, 1, 1, -region.x, -region.y);
}

/** The selection's coverage of one region: the same bytes as that part of the whole document's coverage. */
export function rasterizeSelectionRegion(
  selection: PersonalCanvasSelection,
  region: CanvasRect,
  documentWidth: number,
  documentHeight: number,
): CoverageMask {
  const reach = Math.ceil(2 * selection.feather); // what lies further away does not blur into the region
  const area = growRect(region, reach, documentWidth, documentHeight);
  const mask = rasterizeSelection(clipSelectionToRegion(selection, area)!, area.width, area.height);
  return reach === 0 ? mask : cropMask(mask, area.width, { ...region, x: region.x - area.x, y: region.y - area.y });
}

/** The raster of a whole document, of any resolution, with its alpha limited to the layer's mask. */
export function applyLayerMask(
  raster: RasterImage,
  layer: PersonalCanvasLayer,
  documentWidth: number,
  documentHeight: number,
): RasterImage {
  if (!layer.mask || layer.maskEnabled === false) return raster;
  const mask = scaleSelection(layer.mask, raster.width / documentWidth, raster.height / documentHeight);
  return applyMaskToAlpha(raster, rasterizeSelection(mask, raster.width, raster.height));
}
