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

export const historyCommandsAtOnce = 4;
/** What all documents of a history may cost before each brushed area in them is written once. */
const largeDocuments = 4 * 1024 * 1024;

/** The stacks as the project stores them. Pixels that an earlier save has stored are not written again. */
export async function persistHistory(
  { undoStack, redoStack }: HistoryStacks,
  stored: PersistedPersonalCanvasHistory | null | undefined,
  write: HistoryPatchWriter,
): Promise<PersistedPersonalCanvasHistory> {
  const known = new Map([...(stored?.undoStack ?? []), ...(stored?.redoStack ?? [])].map((entry) => [entry.id, entry]));
  const isLarge = hasLargeDocuments([...undoStack, ...redoStack]);
  const lists = new Map<string, number>();
  const writeList = (text: string): string => {
    if (!isLarge) return text;
    const number = lists.get(text) ?? lists.size;
    lists.set(text, number);
    return String(number);
  };
  const persist = async (command: HistoryCommand): Promise<PersistedHistoryCommand> => {
    const { id, label, createdAt, mergeKey } = command;
    const common = { id, label, createdAt, ...(mergeKey && { mergeKey }) };
    if (command.kind === 'document') {
      const beforeJson = serializeDocument(command.before, writeList);
      const afterJson = serializeDocument(command.after, writeList);
      const assetPaths = listFilePaths(beforeJson, afterJson);
      return { ...common, kind: 'document', beforeJson, afterJson, ...(assetPaths.length > 0 && { assetPaths }) };
    }
    const entry = known.get(id);
    if (canReusePersistedPatch(entry, command)) {
      return { ...common, kind: 'raster-patch', patch: { ...entry.patch, rect: { ...entry.patch.rect } } };
    }
    const { layerId, resolution, rect, before, after } = command.patch;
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
  return isLarge ? { schemaVersion: 3, ...stacks, lists: [...lists.keys()] } : { schemaVersion: 1, ...stacks };
}

/** Also when it would only be too large for those who count what each step costs by itself. */
function hasLargeDocuments(commands: HistoryCommand[]): boolean {
  const addUp = (steps: HistoryCommand[]): number => steps.reduce((sum, step) => sum + historyCommandCost(step), 0);
  const documents = commands.filter(({ kind }) => kind === 'document');
  return addUp(documents) > largeDocuments || addUp(commands) > historyBudgetBytes;
}

export function canReusePersistedPatch(
  stored: PersistedHistoryCommand | undefined,
  { patch }: RasterPatchCommand<PatchPixels>,
): stored is Extract<PersistedHistoryCommand, { kind: 'raster-patch' }> {
  if (stored?.kind !== 'raster-patch') return false;
  const { layerId, resolution = 'proxy', rect, beforePath, afterPath, byteLength } = stored.patch;
  return (
    layerId === patch.layerId &&
    resolution === (patch.resolution ?? 'proxy') &&
    sameRect(rect, patch.rect) &&
    byteLength === patch.before.byteLength + patch.after.byteLength &&
    Boolean(beforePath && afterPath)
  );
}
