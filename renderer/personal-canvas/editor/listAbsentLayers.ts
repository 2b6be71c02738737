/*
 * Searches the document states before and after each command in the history for painted layers
 * that the current document lacks.
 */
import type { PersonalCanvasDocument, RasterLayer } from '../engine/document/PersonalCanvasDocument.ts';
import { isOriginalLayer } from '../engine/document/layerEdits.ts';
import type { HistoryStacks } from '../engine/history/HistoryCommand.ts';
import type { PersonalCanvasRasterEngine } from '../engine/PersonalCanvasRasterEngine.ts';

/** The painted layers that only an undo or a redo brings back, as far as their pixels are open. */
export function listAbsentLayers(
  engine: PersonalCanvasRasterEngine,
  { layers }: PersonalCanvasDocument,
  { undoStack, redoStack }: HistoryStacks,
): RasterLayer[] {
  // Keyed by id, so a layer found in several commands is listed once, as it was in the last one
  // searched.
  const absent = new Map<string, RasterLayer>();
  for (const command of [...undoStack, ...redoStack]) {
    if (command.kind !== 'document') continue;
    for (const layer of [...command.before.layers, ...command.after.layers]) {
      if (layer.kind === 'raster' && !isOriginalLayer(layer) && engine.getRaster(layer.id)) absent.set(layer.id, layer);
    }
  }
  // Layers that are still in the document aren't absent, whatever the history holds.
  for (const { id } of layers) absent.delete(id);
  return [...absent.values()];
}
