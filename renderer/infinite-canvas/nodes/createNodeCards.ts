import type { WorkflowNode } from '../../../shared/records/workflow.ts';
import type { CanvasCore } from '../createCanvasWorkspace.ts';
import type { CanvasUndoSnapshot } from '../CanvasState.ts';
import { createNodePictures } from './createNodePictures.ts';
import { createNodeResults } from './createNodeResults.ts';
import { createOutputChoices } from './createOutputChoices.ts';
import { getInfiniteNodeCardSize } from './getInfiniteNodeCardSize.ts';

/** What the cards do besides being moved and run: take edits and pictures, and offer the results. */
export function createNodeCards(core: CanvasCore) {
  const { store, editing, drawing } = core;
  /** The text that is being typed, and the history as its first letter left it. */
  let typing: { nodeId: string; undoStack: CanvasUndoSnapshot[] } | null = null;

  function changeNode(nodeId: string, patch: Partial<WorkflowNode>, options: { remember?: boolean } = {}): void {
    const field = 'prompt' in patch && document.activeElement;
    if (field instanceof HTMLTextAreaElement && field.value === patch.prompt) typeText(nodeId, patch, field);
    else editing.patchCanvasNode(nodeId, patch, options);
  }

  /** A typed text is one step back: its letters would soon push all other steps out of the history. */
  function typeText(nodeId: string, patch: Partial<WorkflowNode>, field: HTMLTextAreaElement): void {
    const { undoStack, dirty } = store.get();
    const goesOn = typing?.nodeId === nodeId && typing.undoStack === undoStack;
    const before = findNode(nodeId);
    const change = (): void => editing.patchCanvasNode(nodeId, patch, { remember: !goesOn });
    if (goesOn && dirty) drawing.putOff(change);
    else change();
    typing = { nodeId, undoStack: store.get().undoStack };
    const after = findNode(nodeId);
    if (after === before) field.value = before.prompt ?? ''; // refused
    if (getInfiniteNodeCardSize(after).height !== getInfiniteNodeCardSize(before).height) drawing.draw();
    field.addEventListener('blur', endTyping, { once: true });
  }

  /** What is pressed next goes by what is drawn. */
  function endTyping(): void {
    typing = null;
    drawing.draw();
  }

  const findNode = (nodeId: string): WorkflowNode => store.get().project.workflowNodes.find(({ id }) => id === nodeId)!;

  return { changeNode, ...createNodePictures(core), ...createNodeResults(core), ...createOutputChoices(core) };
}
