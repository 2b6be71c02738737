import { snapshotDocument } from '../document/cloneDocument.ts';
import { writeContent } from '../document/documentText.ts';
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
interface StoredPixels {
  path: string;
  byteLength: number;
}

export const isStored = (pixels: PatchPixels): pixels is StoredPixels => 'path' in pixels;

export interface HistoryStacks {
  undoStack: HistoryCommand[];
  redoStack: HistoryCommand[];
}

/** A run or point list from this length on is counted once for all steps: their snapshots share it. */
const longList = 10_000;

interface DocumentCost {
  total: number;
  /** What the total contains for each long list. */
  longLists: { list: object; cost: number }[];
}

const documentCosts = new WeakMap<DocumentCommand, DocumentCost>();

/** The bytes that the command takes by itself. */
export function historyCommandCost(command: HistoryCommand): number {
  if (command.kind === 'document') return measureDocuments(command).total;
  return listPatches(command).reduce((sum, { before, after }) => sum + before.byteLength + after.byteLength + 512, 0);
}

/** Measures each command once. */
function measureDocuments(command: DocumentCommand): DocumentCost {
  const known = documentCosts.get(command);
  if (known) return known;
  const measured: DocumentCost = { total: 512, longLists: [] };
  for (const { outline, lists, sources } of [writeContent(command.before), writeContent(command.after)]) {
    measured.total += 2 * outline.length;
    for (const [index, { length }] of lists.entries()) {
      const cost = 2 * (length - 1);
      measured.total += cost;
      if (length >= longList) measured.longLists.push({ list: sources[index]!, cost });
    }
  }
  documentCosts.set(command, measured);
  return measured;
}

/** Answers what all commands cost together that it has been given. */
function createHistoryCounter(): (command: HistoryCommand) => number {
  const counted = new Set<object>();
  let sum = 0;
  return (command) => {
    sum += historyCommandCost(command);
    if (command.kind !== 'document') return sum;
    for (const { list, cost } of measureDocuments(command).longLists) {
      if (counted.has(list)) sum -= cost;
      counted.add(list);
    }
    return sum;
  };
}

export function sumHistoryCost(commands: readonly HistoryCommand[]): number {
  const addCost = createHistoryCounter();
  return commands.reduce((_, command) => addCost(command), 0);
}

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
  const addCost = createHistoryCounter();
  const first = Math.max(0, commands.length - historyMaxCommands);
  for (let index = commands.length - 1; index >= first; index -= 1) {
    if (addCost(commands[index]!) > historyBudgetBytes) return index + 1;
  }
  return first;
}

function copyCommand(command: HistoryCommand): HistoryCommand {
  if (command.kind !== 'document') {
    const patches = listPatches(command).map((patch) => ({ ...patch, rect: { ...patch.rect } }));
    return withPatches(command, patches);
  }
  const copy = { ...command, before: snapshotDocument(command.before), after: snapshotDocument(command.after) };
  documentCosts.set(copy, measureDocuments(command));
  return copy;
}
