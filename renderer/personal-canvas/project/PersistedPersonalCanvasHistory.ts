import type { RasterPatch } from '../engine/history/HistoryCommand.ts';
import { historyBudgetBytes } from '../engine/document/personalCanvasLimits.ts';

/** The undo and redo stacks as a project stores them. */
export interface PersistedPersonalCanvasHistory {
  /** 3 when the documents name brushed areas, which many of them share, by their numbers in `lists`. */
  schemaVersion: 1 | 3;
  undoStack: PersistedHistoryCommand[];
  redoStack: PersistedHistoryCommand[];
  /** JSON texts. */
  lists?: string[];
}

export type PersistedHistoryCommand = PersistedDocumentCommand | PersistedPatchCommand;

interface PersistedCommandBase {
  id: string;
  label: string;
  createdAt: number;
  mergeKey?: string;
}

export interface PersistedDocumentCommand extends PersistedCommandBase {
  kind: 'document';
  beforeJson: string;
  afterJson: string;
  /**
   * The files that both texts name, in the order in which they appear. The library keeps the files of such a list, and
   * puts in their new places on another computer.
   */
  assetPaths?: string[];
}

export interface PersistedPatchCommand extends PersistedCommandBase {
  kind: 'raster-patch';
  patch: Omit<RasterPatch, 'before' | 'after'> & {
    beforePath: string;
    afterPath: string;
    /** Of both halves in memory. */
    byteLength: number;
  };
}

export const patchByteLength = (width: number, height: number): number => width * height * 4;

/** Fails for a history that can't be read back as a whole. */
export function validatePersistedHistory(history: PersistedPersonalCanvasHistory): void {
  const { schemaVersion, undoStack, redoStack, lists = [] } = history;
  const isKnown = schemaVersion === 1 || schemaVersion === 3;
  if (!isKnown || ![undoStack, redoStack, lists].every(Array.isArray)) {
    throw new Error('Invalid personal-canvas history payload.');
  }
  const listCost = lists.reduce((sum, { length }) => sum + 2 * length, 0);
  const cost = [...undoStack, ...redoStack].reduce((sum, command) => sum + validateCommand(command), listCost);
  if (cost > historyBudgetBytes) throw new Error('Persisted personal-canvas history exceeds the 128MB budget.');
}

/** Answers what the command costs. */
function validateCommand(command: PersistedHistoryCommand): number {
  if (!command.id || !command.label || !Number.isFinite(command.createdAt)) {
    throw new Error('Invalid personal-canvas history command.');
  }
  if (command.kind === 'document') return (command.beforeJson.length + command.afterJson.length) * 2 + 512;
  const { layerId, resolution = 'proxy', rect, beforePath, afterPath, byteLength } = command.patch;
  const { x, y, width, height } = rect;
  const isValid =
    layerId &&
    beforePath &&
    afterPath &&
    ['proxy', 'document'].includes(resolution) &&
    [x, y, width, height].every(Number.isInteger) &&
    Math.min(width, height) > 0;
  if (!isValid) throw new Error('Invalid persisted raster history patch.');
  if (byteLength !== patchByteLength(width, height) * 2) {
    throw new Error('Persisted raster history patch has an invalid byte length.');
  }
  return byteLength + 512;
}
