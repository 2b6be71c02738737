/*
 * Turns the undo and redo stacks into the form that a project stores. Documents become text, and
 * pixels become files through `write`, unless an earlier save or the step itself already knows
 * their path. The cost of the steps decides the format: plain texts as version 1, or version 3, in
 * which texts hold numbers that point into a shared list. loadPersistedHistory reads both.
 */
import { mapWithLimit, requireAll } from '../../../shared/mapWithLimit.ts';
import { serializeDocument } from '../engine/document/documentText.ts';
import { historyBudgetBytes } from '../engine/document/personalCanvasLimits.ts';
import {
  type HistoryCommand,
  historyCommandCost,
  type HistoryStacks,
  isStored,
  type PatchPixels,
  type RasterPatchCommand,
} from '../engine/history/HistoryCommand.ts';
import { sameRect } from '../engine/geometry/rects.ts';
import { listFilePaths } from '../../../shared/filePathsInJson.ts';
import { splitStrokes } from './strokeParts.ts';
import type { PersistedHistoryCommand, PersistedPersonalCanvasHistory } from './PersistedPersonalCanvasHistory.ts';

/** Stores the pixels of one half of a patch and answers where. */
type HistoryPatchWriter = (
  pixels: Uint8ClampedArray,
  width: number,
  height: number,
  commandId: string,
  half: 'before' | 'after',
) => Promise<string>;

/**
 * Counted for each stack. Both stacks run side by side, so up to 8 steps are in work, each with
 * two halves to write or read.
 */
export const historyCommandsAtOnce = 4;
/**
 * What documents may cost that hold each brushed area again. More would make every save slow, and the cloud refuses the
 * project in the end: then they name the areas by numbers.
 */
const plainDocuments = 16 * 1024 * 1024;

/** The stacks as the project stores them. Pixels that an earlier save has stored are not written again. */
export async function persistHistory(
  { undoStack, redoStack }: HistoryStacks,
  stored: PersistedPersonalCanvasHistory | null | undefined,
  write: HistoryPatchWriter,
): Promise<PersistedPersonalCanvasHistory> {
  // Both stacks go into one map, because a step that was undone since the last save lies in the
  // other one now. Without a stored history the map is empty.
  const known = new Map(stored && [...stored.undoStack, ...stored.redoStack].map((entry) => [entry.id, entry]));
  const lists = new Map<string, number>();
  const numberList = (text: string): string => {
    // The texts A, B, A get 0, 1, 0. Setting a known key keeps its place in the map, so the number
    // is also the index in the stored list.
    const number = lists.get(text) ?? lists.size;
    lists.set(text, number);
    return String(number);
  };
  // Decided once for both stacks, as all texts of a history have to be in the same format.
  const isPlain = isCheap([...undoStack, ...redoStack]);
  const writeList = isPlain ? undefined : numberList;
  const persist = async (command: HistoryCommand): Promise<PersistedHistoryCommand> => {
    const { id, label, createdAt, mergeKey } = command;
    const common = { id, label, createdAt, ...(mergeKey && { mergeKey }) };
    if (command.kind === 'document') {
      const beforeJson = serializeDocument(command.before, writeList);
      const afterJson = serializeDocument(command.after, writeList);
      // The loader lists the paths of the same two texts and pairs them with these by index, so
      // both sides must pass before and after in this order.
      const assetPaths = listFilePaths(beforeJson, afterJson);
      return { ...common, kind: 'document', beforeJson, afterJson, ...(assetPaths.length > 0 && { assetPaths }) };
    }
    const entry = known.get(id);
    // The id alone isn't enough, as the step may cover another area by now. On a match the stored
    // paths are taken over and nothing is written.
    if (canReusePersistedPatch(entry, command)) {
      return { ...common, kind: 'raster-patch', patch: { ...entry.patch, rect: { ...entry.patch.rect } } };
    }
    const { layerId, resolution, rect, before, after } = command.patch;
    // Each half is decided by itself: one that was left in its file gives its path, the other is
    // written.
    const [beforePath, afterPath] = await Promise.all([
      isStored(before) ? before.path : write(before, rect.width, rect.height, id, 'before'),
      isStored(after) ? after.path : write(after, rect.width, rect.height, id, 'after'),
    ]);
    const byteLength = before.byteLength + after.byteLength;
    const place = { layerId, ...(resolution && { resolution }), rect: { ...rect } };
    return { ...common, kind: 'raster-patch', patch: { ...place, beforePath, afterPath, byteLength } };
  };
  const [undo, redo] = await Promise.all(
    [undoStack, redoStack].map((stack) => mapWithLimit(splitStrokes(stack), historyCommandsAtOnce, persist)),
  );
  const stacks = { undoStack: requireAll(undo!), redoStack: requireAll(redo!) };
  // The list may be read only here, because it grows while the steps are being persisted.
  return isPlain ? { schemaVersion: 1, ...stacks } : { schemaVersion: 3, ...stacks, lists: [...lists.keys()] };
}

/**
 * Both limits have to hold, and reaching one exactly still passes. Documents that cost 17 MiB lead
 * to numbers even when the whole history is within its budget.
 */
function isCheap(steps: readonly HistoryCommand[]): boolean {
  const sum = (commands: readonly HistoryCommand[]): number =>
    commands.reduce((total, command) => total + historyCommandCost(command), 0);
  return sum(steps) <= historyBudgetBytes && sum(steps.filter(({ kind }) => kind === 'document')) <= plainDocuments;
}

export function canReusePersistedPatch(
  stored: PersistedHistoryCommand | undefined,
  { patch }: RasterPatchCommand<PatchPixels>,
): stored is Extract<PersistedHistoryCommand, { kind: 'raster-patch' }> {
  if (stored?.kind !== 'raster-patch') return false;
  // A missing resolution means 'proxy' on both sides, so an entry without one matches a patch that
  // names it.
  const { layerId, resolution = 'proxy', rect, beforePath, afterPath, byteLength } = stored.patch;
  return (
    layerId === patch.layerId &&
    resolution === (patch.resolution ?? 'proxy') &&
    sameRect(rect, patch.rect) &&
    byteLength === patch.before.byteLength + patch.after.byteLength &&
    Boolean(beforePath && afterPath)
  );
}
