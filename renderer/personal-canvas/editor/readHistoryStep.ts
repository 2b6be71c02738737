/*
 * Sees to it that an undo or redo step has its pixels in memory before it is taken. For a stroke,
 * the half that is about to be shown is decoded from its stored files. For a document step, the
 * layers it brings back are loaded into the engine and their strokes painted over them. The caller
 * gets null or a promise of the command to apply, which is rejected when something cannot be read.
 */
import { mapWithLimit, requireAll } from '../../../shared/mapWithLimit.ts';
import type { PersonalCanvasLayer } from '../engine/document/PersonalCanvasDocument.ts';
import {
  type HistoryCommand,
  type HistoryStacks,
  isStored,
  listPatches,
  type PatchPixels,
  type RasterPatchCommand,
  withPatches,
} from '../engine/history/HistoryCommand.ts';
import type { PersonalCanvasRasterEngine } from '../engine/PersonalCanvasRasterEngine.ts';
import { decodeHistoryPatchPng } from '../project/historyPatchPng.ts';
import { historyCommandsAtOnce } from '../project/persistHistory.ts';
import { wholeRect } from '../engine/pixels/rasterRegions.ts';
import type { EditorState } from './EditorState.ts';
import { loadLayerPixels } from './loadLayerPixels.ts';

type Direction = 'undo' | 'redo';
type StoredStroke = RasterPatchCommand<PatchPixels>;

/**
 * Undo shows the pixels from before a stroke and redo those from after it, so only one half has to
 * be read.
 */
const halves = { undo: 'before', redo: 'after' } as const;

/**
 * Reads what a step of an earlier session needs: its pixels, or the layers that it brings back. Null when the step can
 * be taken at once.
 */
export function readHistoryStep(
  { rasterEngine: engine, undoStack, redoStack, props }: EditorState,
  command: HistoryCommand,
  direction: Direction,
): Promise<HistoryCommand> | null {
  if (command.kind === 'raster-patch') {
    const isMissing = engine?.missingTiles.has(command.patch.layerId);
    if (isMissing) return Promise.reject(new Error('A part of the layer is missing.'));
    // A single patch that is still stored is enough to have the stroke read.
    const isRead = listPatches(command).every((patch) => !isStored(patch[halves[direction]]));
    return isRead ? null : readStroke(command, direction);
  }
  // The document that the step leads to decides which layers are needed.
  const { layers } = direction === 'undo' ? command.before : command.after;
  const missing = engine ? layers.filter((layer) => lacksPixels(engine, layer)) : [];
  if (!engine || missing.length === 0) return null;
  // The command comes back as it was, because here the pixels go into the engine.
  return bringBack(engine, missing, { undoStack, redoStack }, props.onLoadLayerRaster).then(() => command);
}

/**
 * Gives a new command and leaves the given one alone. Patches already in memory are taken over,
 * and the other half stays as it is, perhaps still stored.
 */
async function readStroke(command: StoredStroke, direction: Direction): Promise<StoredStroke> {
  const half = halves[direction];
  const parts = await mapWithLimit(listPatches(command), historyCommandsAtOnce, async (patch) => {
    const { [half]: pixels, rect } = patch;
    if (!isStored(pixels)) return patch;
    return { ...patch, [half]: await decodeHistoryPatchPng(pixels.path, rect.width, rect.height) };
  });
  return withPatches(command, requireAll(parts));
}

/**
 * Painted layers and pictures are looked up in different places in the engine; other kinds, such
 * as text, are never reported as lacking.
 */
function lacksPixels(engine: PersonalCanvasRasterEngine, { id, kind }: PersonalCanvasLayer): boolean {
  return (kind === 'raster' && !engine.getRaster(id)) || (kind === 'image' && !engine.getImageSource(id));
}

/** Older versions stored a deleted layer's newest pixels nowhere but in its strokes. */
async function bringBack(
  engine: PersonalCanvasRasterEngine,
  layers: readonly PersonalCanvasLayer[],
  stacks: HistoryStacks,
  onLoadLayerRaster: EditorState['props']['onLoadLayerRaster'],
): Promise<void> {
  for (const layer of layers) {
    // Strokes on the redo stack have been undone and must not be painted. The filter keeps the
    // order of the stack, so later strokes come to lie over earlier ones.
    const strokes = stacks.undoStack.filter(
      (command): command is StoredStroke => command.kind === 'raster-patch' && command.patch.layerId === layer.id,
    );
    try {
      // The strokes are decoded before the layer is loaded but applied only after it, as they
      // belong on top of the loaded pixels.
      const painted = await mapWithLimit(strokes, historyCommandsAtOnce, (stroke) => readStroke(stroke, 'redo'));
      await loadLayerPixels(engine, findStoredLayer(layer, stacks), onLoadLayerRaster);
      if (engine.missingTiles.has(layer.id)) throw new Error('A part of the layer is missing.');
      for (const stroke of requireAll(painted)) engine.applyRasterPatch(stroke, 'redo');
      // A save may have met it half read.
      if (layer.kind === 'raster') engine.markProxyDirty(layer.id, wholeRect(engine.proxy));
    } catch (error) {
      // A painted layer that was read only in part must not pass for loaded at the next attempt.
      engine.removeRaster(layer.id);
      throw error;
    }
  }
}

/** Those of a copied layer have no strokes to be painted again: only a snapshot made after a save knows its pixels. */
function findStoredLayer(layer: PersonalCanvasLayer, { undoStack, redoStack }: HistoryStacks): PersonalCanvasLayer {
  const isUsable = (other: PersonalCanvasLayer): boolean =>
    other.id === layer.id && other.kind === 'raster' && other.tiles !== undefined;
  if (layer.kind !== 'raster' || isUsable(layer)) return layer;
  // Document steps hold whole layer lists from before and after, and the first usable copy is
  // taken, from the undo stack before the redo stack. When there is none, the layer is loaded as
  // it stands.
  const documents = [...undoStack, ...redoStack].flatMap((command) =>
    command.kind === 'document' ? [command.before, command.after] : [],
  );
  return documents.flatMap(({ layers }) => layers).find(isUsable) ?? layer;
}
