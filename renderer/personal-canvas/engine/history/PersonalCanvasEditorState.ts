/*
 * Holds the editor's state with its undo and redo stacks, and the steps that move it on. An edit
 * is made on a snapshot, wrapped with its before and after into a command, compared, and only then
 * committed to the undo stack. Undo and redo move the top command from one stack to the other and
 * take the document from it. The state passed in is not changed: a new one comes back, or the same
 * one when there is nothing to do.
 */
import { cloneDocument, snapshotDocument } from '../document/cloneDocument.ts';
import { createPersonalCanvasId } from '../document/createPersonalCanvasId.ts';
import { isSameContent, writeContent } from '../document/documentText.ts';
import {
  sumHistoryCost,
  trimHistory,
  trimUndoStack,
  type DocumentCommand,
  type HistoryCommand,
  type HistoryStacks,
} from './HistoryCommand.ts';
import type { PersonalCanvasDocument } from '../document/PersonalCanvasDocument.ts';

/**
 * Both stacks have their newest command at the end.
 */
export interface PersonalCanvasEditorState extends HistoryStacks {
  document: PersonalCanvasDocument;
  /** What both stacks cost together. */
  historyBytes: number;
  zoom: number;
  /** The editor shows the untouched picture. */
  compareOriginal: boolean;
  /** The document has changes that are not saved. */
  dirty: boolean;
}

export function createEditorState(
  document: PersonalCanvasDocument,
  history: Partial<HistoryStacks> = {},
): PersonalCanvasEditorState {
  // Trimmed before the cost is summed, so `historyBytes` counts only the commands that were kept.
  const { undoStack, redoStack } = trimHistory(history);
  return {
    document: cloneDocument(document),
    undoStack,
    redoStack,
    historyBytes: sumHistoryCost([...undoStack, ...redoStack]),
    zoom: 1,
    compareOriginal: false,
    dirty: false,
  };
}

type Direction = 'undo' | 'redo';

/** The document after a step. A snapshot brings its revision back, so a later edit can have one that was there before. */
export function applyHistoryToDocument(
  document: PersonalCanvasDocument,
  command: HistoryCommand,
  direction: Direction,
): PersonalCanvasDocument {
  // Other kinds carry no document to bring back, so the fields stay and only the revision rises,
  // in either direction: from 7, an undo gives 8 and a redo after it 9.
  if (command.kind !== 'document') return { ...document, revision: document.revision + 1 };
  return snapshotDocument(direction === 'undo' ? command.before : command.after);
}

/** One command for two edits with the same key, or null. */
export function mergeHistoryCommands(previous: HistoryCommand, next: HistoryCommand): DocumentCommand | null {
  // The check for a missing key comes first; otherwise two edits without one would match as
  // undefined and melt into one step.
  if (!previous.mergeKey || previous.mergeKey !== next.mergeKey) return null;
  if (previous.kind !== 'document' || next.kind !== 'document') return null;
  // Spans both edits: opacity 1 to 0.8, then 0.8 to 0.5, becomes one step from 1 to 0.5. The label
  // is that of the later edit, the id and time those of the first.
  return {
    ...next,
    id: previous.id,
    createdAt: previous.createdAt,
    before: snapshotDocument(previous.before),
    after: snapshotDocument(next.after),
  };
}

/**
 * Puts a command on the undo stack. A caller that already has the resulting document passes it in;
 * otherwise it is derived by applying the command forwards.
 */
export function commitHistoryCommand(
  state: PersonalCanvasEditorState,
  command: HistoryCommand,
  nextDocument = applyHistoryToDocument(state.document, command, 'redo'),
): PersonalCanvasEditorState {
  // Only the top command can take in the new one, so an edit with another key in between ends the
  // run.
  const top = state.undoStack.at(-1);
  const merged = top ? mergeHistoryCommands(top, command) : null;
  const undoStack = trimUndoStack(merged ? [...state.undoStack.slice(0, -1), merged] : [...state.undoStack, command]);
  // A new edit empties the redo stack, which is why the cost is that of the undo stack alone.
  return {
    ...state,
    document: nextDocument,
    undoStack,
    redoStack: [],
    historyBytes: sumHistoryCost(undoStack),
    dirty: true,
  };
}

/** Changes a document in place; selections are replaced, never changed. */
export type DocumentEdit = (document: PersonalCanvasDocument) => void;

export function buildDocumentCommand(
  state: PersonalCanvasEditorState,
  label: string,
  edit: DocumentEdit,
  mergeKey?: string,
): DocumentCommand {
  // Two separate snapshots: `edit` changes the second in place, while `before` and the live
  // document must stay as they were.
  const before = snapshotDocument(state.document);
  const after = snapshotDocument(state.document);
  edit(after);
  // Set after the edit, so the revision is one above the old whatever the edit did.
  after.revision = before.revision + 1;
  return {
    id: createPersonalCanvasId('command'),
    kind: 'document',
    label,
    createdAt: Date.now(),
    mergeKey,
    before,
    after,
  };
}

/** Commits an edit as one undo step, or returns the very same state when it changes nothing. */
export function applyDocumentEdit(
  state: PersonalCanvasEditorState,
  label: string,
  edit: DocumentEdit,
  mergeKey?: string,
): PersonalCanvasEditorState {
  const command = buildDocumentCommand(state, label, edit, mergeKey);
  const { before, after } = command;
  // The revision is levelled out first: 5 and 6 would differ even when the edit did nothing.
  if (isSameContent(writeContent(before), writeContent({ ...after, revision: before.revision }))) return state;
  // `after` becomes the live document and stays in the command too, so the live document must not
  // be changed in place.
  return commitHistoryCommand(state, command, after);
}

export const peekUndo = (state: PersonalCanvasEditorState): HistoryCommand | null => state.undoStack.at(-1) ?? null;

export const peekRedo = (state: PersonalCanvasEditorState): HistoryCommand | null => state.redoStack.at(-1) ?? null;

/** Selecting is no step: what is selected now stays so. */
const takeStep = (
  document: PersonalCanvasDocument,
  command: HistoryCommand,
  direction: Direction,
): PersonalCanvasDocument => ({
  ...applyHistoryToDocument(document, command, direction),
  selection: document.selection,
});

/**
 * `historyBytes` is carried over, since the command only changes stacks and their sum stays the
 * same.
 */
export function undoLastCommand(state: PersonalCanvasEditorState): PersonalCanvasEditorState {
  const command = peekUndo(state);
  if (!command) return state;
  return {
    ...state,
    document: takeStep(state.document, command, 'undo'),
    undoStack: state.undoStack.slice(0, -1),
    redoStack: [...state.redoStack, command],
    dirty: true,
  };
}

/**
 * Unlike a new edit, this keeps the rest of the redo stack, so several steps can be redone in a
 * row.
 */
export function redoLastCommand(state: PersonalCanvasEditorState): PersonalCanvasEditorState {
  const command = peekRedo(state);
  if (!command) return state;
  return {
    ...state,
    document: takeStep(state.document, command, 'redo'),
    undoStack: trimUndoStack([...state.undoStack, command]),
    redoStack: state.redoStack.slice(0, -1),
    dirty: true,
  };
}
