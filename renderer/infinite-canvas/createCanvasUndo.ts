import { listNodeFields } from '../../shared/infiniteCanvas/workflowNodeFields.ts';
import type { WorkflowNode } from '../../shared/records/workflow.ts';
import type { CanvasContext } from './CanvasContext.ts';
import type { CanvasUndoSnapshot, OpenCanvasProject } from './CanvasState.ts';
import type { RunGuards } from './createRunGuards.ts';
import { choiceFields, staleConfigFields } from './runs/markStaleNodes.ts';

/** So many changes can be taken back. */
const undoLimit = 40;

/** Takes the changes of the open project back, and makes them again. */
export function createCanvasUndo(
  { store, showCanvasMessage, tellFailure }: CanvasContext,
  { refuseWhileLocalGenerations, refuseDuringRunTransition }: RunGuards,
  changeProject: (change: Partial<OpenCanvasProject>) => void,
) {
  function captureUndoSnapshot(): CanvasUndoSnapshot {
    const { project, viewport, selectedNodeId, selectedNodeIds } = store.get();
    const { title, workflowNodes, workflowEdges, workflowQueue, workflowSettings } = project;
    return {
      title,
      workflowNodes,
      workflowEdges,
      workflowQueue,
      workflowSettings,
      viewport,
      selectedNodeId,
      selectedNodeIds,
    };
  }

  function pushUndoSnapshot(snapshot = captureUndoSnapshot()): void {
    store.set(({ undoStack }) => ({
      undoStack: [...undoStack, snapshot].slice(-undoLimit),
      redoStack: [],
      dirty: true,
    }));
  }

  function restoreUndoSnapshot(snapshot: CanvasUndoSnapshot): void {
    const { viewport, selectedNodeId, selectedNodeIds, elsewhere: _, ...content } = snapshot;
    const nodeIds = new Set(content.workflowNodes.map(({ id }) => id));
    const workflowNodes = keepNewerResults(content.workflowNodes, store.get().project.workflowNodes);
    changeProject({ ...content, workflowNodes });
    store.set({
      viewport,
      viewInitialized: true,
      selectedNodeId: selectedNodeId !== null && nodeIds.has(selectedNodeId) ? selectedNodeId : null,
      selectedNodeIds: selectedNodeIds.filter((id) => nodeIds.has(id)),
      connectingPort: null,
    });
  }

  /** Goes to the newest entry of one stack and puts the present onto the other. */
  function step(from: 'undoStack' | 'redoStack', to: 'undoStack' | 'redoStack'): void {
    const snapshot = store.get()[from].at(-1);
    if (!snapshot) return;
    const { elsewhere } = snapshot;
    const present = { ...captureUndoSnapshot(), elsewhere };
    store.set((state) => ({
      [from]: state[from].slice(0, -1),
      [to]: [...state[to], present],
      historySteps: state.historySteps + 1,
    }));
    restoreUndoSnapshot(snapshot);
    showCanvasMessage(''); // it told of what has just been taken back
    if (elsewhere) tellFailure(from === 'undoStack' ? elsewhere.undo() : elsewhere.redo());
  }

  function undoCanvasChange(): void {
    if (refuseWhileLocalGenerations('撤销画布操作') || refuseDuringRunTransition('撤销')) return;
    step('undoStack', 'redoStack');
  }

  function redoCanvasChange(): void {
    if (refuseWhileLocalGenerations('重做画布操作') || refuseDuringRunTransition('重做')) return;
    step('redoStack', 'undoStack');
  }

  return { captureUndoSnapshot, pushUndoSnapshot, restoreUndoSnapshot, undoCanvasChange, redoCanvasChange };
}

const resultFields = listNodeFields('result');

/** Earlier nodes with the results that were made, and paid for, since. */
function keepNewerResults(earlier: readonly WorkflowNode[], current: readonly WorkflowNode[]): WorkflowNode[] {
  const currentById = new Map(current.map((node) => [node.id, node]));
  return earlier.map((node) => {
    const newer = currentById.get(node.id);
    if (!newer?.runId || resultFields.every((field) => newer[field] === node[field])) return node;
    const results = Object.fromEntries([...resultFields, ...choiceFields].map((field) => [field, newer[field]]));
    const isOutdated = staleConfigFields.some((field) => newer[field] !== node[field]);
    return { ...node, ...results, stale: isOutdated || newer.stale };
  });
}
