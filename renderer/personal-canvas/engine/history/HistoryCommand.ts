import { snapshotDocument } from '../document/cloneDocument.ts';
import { measureDocumentText } from '../document/documentText.ts';
import type { CanvasRect, PersonalCanvasDocument } from '../document/PersonalCanvasDocument.ts';
import { historyBudgetBytes, historyMaxCommands } from '../document/personalCanvasLimits.ts';

/** One step of the undo history; never changed once it is made. */
export type HistoryCommand = DocumentCommand | RasterPatchCommand<PatchPixels>;

interface CommandBase {
  id: string;
  label: string;
  createdAt: number;
  mergeKey?: string;
}

export interface DocumentCommand extends CommandBase {
  kind: 'document';
  before: PersonalCanvasDocument;
  after: PersonalCanvasDocument;
}

export interface RasterPatchCommand<Pixels = Uint8ClampedArray> extends CommandBase {
  kind: 'raster-patch';
  patch: RasterPatch<Pixels>;
  /** What else the stroke has touched: a long one is kept in parts, as the rect around it is mostly untouched. */
  otherPatches?: RasterPatch<Pixels>[];
}

export const listPatches = <Pixels>({
  patch,
  otherPatches = [],
}: RasterPatchCommand<Pixels>): RasterPatch<Pixels>[] => [patch, ...otherPatches];

export function withPatches<Pixels>(
  { patch: _patch, otherPatches: _others, ...command }: RasterPatchCommand<PatchPixels>,
  [patch, ...otherPatches]: RasterPatch<Pixels>[],
): RasterPatchCommand<Pixels> {
  return { ...command, patch: patch!, ...(otherPatches.length > 0 && { otherPatches }) };
}

/** The pixels of one rectangle of a raster layer before and after a stroke. */
export interface RasterPatch<Pixels = Uint8ClampedArray> {
  layerId: string;
  /** Whether `rect` counts full-size or proxy pixels; the latter when absent. */
  resolution?: 'document' | 'proxy';
  rect: CanvasRect;
  before: Pixels;
  after: Pixels;
}

/** Those of an earlier session stay among the project's files until their step is undone or redone. */
export type PatchPixels = Uint8ClampedArray | StoredPixels;
export interface StoredPixels {
  path: string;
  byteLength: number;
}

export const isStored = (pixels: PatchPixels): pixels is StoredPixels => 'path' in pixels;

export interface HistoryStacks {
  undoStack: HistoryCommand[];
  redoStack: HistoryCommand[];
}

const documentCommandCosts = new WeakMap<DocumentCommand, number>();

/** The bytes that the command takes; those of a document command are counted once. */
export function historyCommandCost(command: HistoryCommand): number {
  if (command.kind !== 'document') {
    return listPatches(command).reduce((sum, { before, after }) => sum + before.byteLength + after.byteLength + 512, 0);
  }
  const known = documentCommandCosts.get(command);
  if (known !== undefined) return known;
  const cost = 2 * (measureDocumentText(command.before) + measureDocumentText(command.after)) + 512;
  documentCommandCosts.set(command, cost);
  return cost;
}

export const sumHistoryCost = (commands: readonly HistoryCommand[]): number =>
  commands.reduce((sum, command) => sum + historyCommandCost(command), 0);

/** Copies both stacks and drops their oldest commands until they keep the bounds; undo steps go before redo steps. */
export function trimHistory({ undoStack = [], redoStack = [] }: Partial<HistoryStacks>): HistoryStacks {
  const commands = [...undoStack, ...redoStack];
  const dropped = countExcess(commands);
  return {
    undoStack: undoStack.slice(dropped).map(copyCommand),
    redoStack: redoStack.slice(Math.max(0, dropped - undoStack.length)).map(copyCommand),
  };
}

export const trimUndoStack = (commands: readonly HistoryCommand[]): HistoryCommand[] =>
  commands.slice(countExcess(commands));

/** How many of the first commands must go for the rest to keep the bounds. */
function countExcess(commands: readonly HistoryCommand[]): number {
  let count = Math.max(0, commands.length - historyMaxCommands);
  let cost = sumHistoryCost(commands.slice(count));
  while (cost > historyBudgetBytes) {
    cost -= historyCommandCost(commands[count]!);
    count += 1;
  }
  return count;
}

function copyCommand(command: HistoryCommand): HistoryCommand {
  if (command.kind !== 'document') {
    const patches = listPatches(command).map((patch) => ({ ...patch, rect: { ...patch.rect } }));
    return withPatches(command, patches);
  }
  const copy = { ...command, before: snapshotDocument(command.before), after: snapshotDocument(command.after) };
  documentCommandCosts.set(copy, historyCommandCost(command));
  return copy;
}
