/*
 * Hands the tile files of absent layers to the steps that restore them, in `before` for undo and
 * in `after` for redo. Changed steps are copies; the given stacks stay as they are.
 */
import type { HistoryCommand, HistoryStacks } from '../engine/history/HistoryCommand.ts';
import type { RepairTile } from './PersonalCanvasNode.ts';

type TilesByLayer = ReadonlyMap<string, readonly RepairTile[]>;

/** Each step that brings an absent layer back names the files with its pixels. */
export const nameAbsentTiles = ({ undoStack, redoStack }: HistoryStacks, tiles: TilesByLayer): HistoryStacks => ({
  undoStack: nameInNextStep(undoStack, 'before', tiles),
  redoStack: nameInNextStep(redoStack, 'after', tiles),
});

function nameInNextStep(stack: HistoryCommand[], side: 'before' | 'after', tiles: TilesByLayer): HistoryCommand[] {
  // Ids leave this set at their first match from the end of the stack. If the third and the fifth
  // of five steps hold the layer, only the fifth gets its tiles.
  const missing = new Set(tiles.keys());
  return stack
    .toReversed()
    .map((command) => {
      if (command.kind !== 'document' || missing.size === 0) return command;
      const layers = command[side].layers.map((layer) =>
        layer.kind === 'raster' && missing.delete(layer.id) ? { ...layer, tiles: [...tiles.get(layer.id)!] } : layer,
      );
      return { ...command, [side]: { ...command[side], layers } };
    })
    .toReversed();
}
