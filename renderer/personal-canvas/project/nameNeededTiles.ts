/*
 * Thins out the file names in the history before it is stored. First the tiles of all known
 * painted layers are dropped from the document steps, then each absent layer gets its tiles back
 * in at most one step per stack. The order matters: absent layers count as known, so dropping last
 * would remove the names just added.
 */
import { isOriginalLayer } from '../engine/document/layerEdits.ts';
import type { PersonalCanvasDocument } from '../engine/document/PersonalCanvasDocument.ts';
import type { HistoryCommand, HistoryStacks } from '../engine/history/HistoryCommand.ts';
import type { RepairTile } from './PersonalCanvasNode.ts';

type TilesByLayer = ReadonlyMap<string, readonly RepairTile[]>;
type Side = 'before' | 'after';

/**
 * The steps as they are stored: the project names the files of painted layers, and a step only those of the absent ones
 * that it brings back. Where neither knows a layer's files, they stay named as they were.
 */
export function nameNeededTiles(
  { undoStack, redoStack }: HistoryStacks,
  { layers }: PersonalCanvasDocument,
  absentTiles: TilesByLayer,
): HistoryStacks {
  // With layer A in the document and B absent, a step that also holds C keeps the tiles of C,
  // since nothing else would name them.
  const known = new Set([...layers.map(({ id }) => id), ...absentTiles.keys()]);
  return {
    undoStack: nameInNextStep(forgetTiles(undoStack, known), 'before', absentTiles),
    redoStack: nameInNextStep(forgetTiles(redoStack, known), 'after', absentTiles),
  };
}

const forgetTiles = (stack: HistoryCommand[], layerIds: ReadonlySet<string>): HistoryCommand[] =>
  stack.map((command) => {
    if (command.kind !== 'document') return command;
    const forget = (document: PersonalCanvasDocument): PersonalCanvasDocument => ({
      ...document,
      layers: document.layers.map((layer) => {
        // The original layer keeps its fields even when its id is known.
        if (layer.kind !== 'raster' || isOriginalLayer(layer) || !layerIds.has(layer.id)) return layer;
        const { tiles: _tiles, tilePaths: _paths, ...rest } = layer;
        return rest;
      }),
    });
    return { ...command, before: forget(command.before), after: forget(command.after) };
  });

function nameInNextStep(stack: HistoryCommand[], side: Side, tiles: TilesByLayer): HistoryCommand[] {
  // The walk starts at the end of the stack. delete answers true only for the first match of an
  // id, so steps further from the end stay without that layer's tiles.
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
