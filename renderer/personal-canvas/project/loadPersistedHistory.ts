import { mapWithLimit, requireAll } from '../../../shared/mapWithLimit.ts';
import type { CanvasProject } from '../../../shared/records/canvas.ts';
import { parseDocument } from '../engine/document/documentText.ts';
import type { HistoryCommand, HistoryStacks, PatchPixels } from '../engine/history/HistoryCommand.ts';
import { listFilePaths, replaceFilePaths } from '../../../shared/filePathsInJson.ts';
import {
  patchByteLength,
  type PersistedDocumentCommand,
  type PersistedHistoryCommand,
  type PersistedPersonalCanvasHistory,
  validatePersistedHistory,
} from './PersistedPersonalCanvasHistory.ts';
import { decodeHistoryPatchPng } from './historyPatchPng.ts';
import { historyCommandsAtOnce } from './persistHistory.ts';
import { joinStrokes } from './strokeParts.ts';

/** Answers the pixels of one half of a patch, or where they will be found. */
type HistoryPatchReader = (path: string, width: number, height: number) => Promise<PatchPixels>;

/** No undo or redo step yet. */
export const emptyPersonalCanvasHistory: HistoryStacks = { undoStack: [], redoStack: [] };

export async function loadPersistedHistory(
  stored: PersistedPersonalCanvasHistory | null | undefined,
  read: HistoryPatchReader,
): Promise<HistoryStacks> {
  if (!stored) return emptyPersonalCanvasHistory;
  validatePersistedHistory(stored);
  const knownLists = new Map<string, object>();
  const load = async (command: PersistedHistoryCommand): Promise<HistoryCommand> => {
    const { id, label, createdAt, mergeKey } = command;
    const common = { id, label, createdAt, ...(mergeKey && { mergeKey }) };
    if (command.kind === 'document')
      return { ...common, kind: 'document', ...readDocuments(command, knownLists, stored.lists) };
    const { layerId, resolution, rect, beforePath, afterPath } = command.patch;
    const halves = await Promise.all([beforePath, afterPath].map((path) => read(path, rect.width, rect.height)));
    const [before, after] = halves as [PatchPixels, PatchPixels];
    if (halves.some(({ byteLength }) => byteLength !== patchByteLength(rect.width, rect.height))) {
      throw new Error('Loaded raster history asset dimensions do not match its command.');
    }
    const place = { layerId, ...(resolution && { resolution }), rect: { ...rect } };
    return { ...common, kind: 'raster-patch', patch: { ...place, before, after } };
  };
  const [undo, redo] = await Promise.all(
    [stored.undoStack, stored.redoStack].map((stack) => mapWithLimit(stack, historyCommandsAtOnce, load)),
  );
  return { undoStack: joinStrokes(requireAll(undo!)), redoStack: joinStrokes(requireAll(redo!)) };
}

/** Both documents of a step, with their files where this computer keeps them. */
function readDocuments(
  { beforeJson, afterJson, assetPaths }: PersistedDocumentCommand,
  knownLists: Map<string, object>,
  numberedLists?: readonly string[],
) {
  const named = listFilePaths(beforeJson, afterJson);
  // The library takes a file off the list when it is deleted for good.
  if (assetPaths && assetPaths.length !== named.length) throw new Error('A file of the undo history is gone.');
  const places = new Map(assetPaths?.map((path, index) => [named[index]!, path]));
  const read = (text: string) => parseDocument(replaceFilePaths(text, places), knownLists, numberedLists);
  return { before: read(beforeJson), after: read(afterJson) };
}

/** For steps without their pixels, which can be hundreds of pictures: each is read when it is undone. */
export const leavePixelsStored: HistoryPatchReader = async (path, width, height) => ({
  path,
  byteLength: patchByteLength(width, height),
});

/** A project with an invalid history opens without. */
export async function loadSavedHistory(
  project: CanvasProject,
  read: HistoryPatchReader = decodeHistoryPatchPng,
): Promise<HistoryStacks> {
  try {
    const stored = project.personalCanvasHistory as PersistedPersonalCanvasHistory | undefined;
    return await loadPersistedHistory(stored, read);
  } catch {
    return emptyPersonalCanvasHistory;
  }
}
