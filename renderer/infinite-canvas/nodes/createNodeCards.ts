import type { WorkflowNode } from '../../../shared/records/workflow.ts';
import type { CanvasCore } from '../createCanvasWorkspace.ts';
import type { CanvasUndoSnapshot } from '../CanvasState.ts';
import { createNodePictures } from './createNodePictures.ts';
import { createNodeResults } from './createNodeResults.ts';
import { createOutputChoices } from './createOutputChoices.ts';

/** What the cards do besides being moved and run: take edits and pictures, and offer the results. */
export function createNodeCards(core: CanvasCore) {
  const { store, editing } = core;
  /** The text that is being typed, and the history as its first letter left it. */
  let typing: { nodeId: string; undoStack: CanvasUndoSnapshot[] } | null = null;

  /** Typing a text is one step back: its letters would soon push all other steps out of the history. */
  function changeNode(nodeId: string, patch: Partial<WorkflowNode>, options: { remember?: boolean } = {}): void {
    const isTyping = 'prompt' in patch && document.activeElement instanceof HTMLTextAreaElement;
    const goesOn = isTyping && typing?.nodeId === nodeId && typing.undoStack === store.get().undoStack;
    editing.patchCanvasNode(nodeId, patch, goesOn ? { remember: false } : options);
    typing = isTyping ? { nodeId, undoStack: store.get().undoStack } : null;
  }

  return { changeNode, ...createNodePictures(core), ...createNodeResults(core), ...createOutputChoices(core) };
}
