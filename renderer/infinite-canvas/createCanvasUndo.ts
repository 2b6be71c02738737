/*
 * Keeps the undo and redo stacks of the canvas and restores project content, view and selection
 * from them. A change first pushes a snapshot through withUndoStep; step later moves between the
 * stacks, saving the present on the opposite one. Restoring passes through keepNewerResults, so
 * going back in the graph does not lose results generated in the meantime. Snapshots hold
 * references to the project's arrays, so nodes and edges must be replaced, never mutated, or the
 * history changes with them.
 */
import { indexNodes } from '../../shared/infiniteCanvas/indexNodes.ts';
import { reachNodes } from '../../shared/infiniteCanvas/reachNodes.ts';
import { listNodeFields, withoutOwnTicks } from '../../shared/infiniteCanvas/workflowNodeFields.ts';
import type { WorkflowNode } from '../../shared/records/workflow.ts';
import type { CanvasContext } from './CanvasContext.ts';
import type { CanvasState, CanvasUndoSnapshot, OpenCanvasProject } from './CanvasState.ts';
import type { RunGuards } from './createRunGuards.ts';
import type { CanvasContent } from './project/mergeCanvasProjects.ts';
import { choiceFields, staleConfigFields } from './runs/markStaleNodes.ts';

/** So many changes can be taken back. */
const undoLimit = 40;

/** Takes the changes of the open project back, and makes them again. */
export function createCanvasUndo(
  { store, showCanvasMessage, tellFailure }: CanvasContext,
  { refuseWhileLocalGenerations, refuseDuringRunTransition }: RunGuards,
) {
  const captureUndoSnapshot = (): CanvasUndoSnapshot => captureSnapshot(store.get());
  const pushUndoSnapshot = (snapshot?: CanvasUndoSnapshot): void => store.set((state) => withUndoStep(state, snapshot));
  const restoreUndoSnapshot = (snapshot: CanvasUndoSnapshot): void =>
    store.set((state) => withSnapshot(state, snapshot));

  /** Goes to the newest entry of one stack and puts the present onto the other. */
  function step(from: 'undoStack' | 'redoStack', to: 'undoStack' | 'redoStack'): void {
    const snapshot = store.get()[from].at(-1);
    if (!snapshot) return;
    const { elsewhere } = snapshot;
    // The outside part travels with the entry, so that a change undone elsewhere can also be
    // redone there.
    const present = { ...captureUndoSnapshot(), elsewhere };
    store.set((state) => ({
      [from]: state[from].slice(0, -1),
      [to]: [...state[to], present],
      ...withSnapshot(state, snapshot),
    }));
    showCanvasMessage(''); // it told of what has just been taken back
    // Runs after the canvas is already restored; a failure here is only reported and does not roll
    // the canvas back.
    if (elsewhere) tellFailure(from === 'undoStack' ? elsewhere.undo() : elsewhere.redo());
  }

  function undoCanvasChange(): void {
    // The first refusal ends the check, so only one message is shown.
    if (refuseWhileLocalGenerations('撤销画布操作') || refuseDuringRunTransition('撤销')) return;
    step('undoStack', 'redoStack');
  }

  function redoCanvasChange(): void {
    if (refuseWhileLocalGenerations('重做画布操作') || refuseDuringRunTransition('重做')) return;
    step('redoStack', 'undoStack');
  }

  return { captureUndoSnapshot, pushUndoSnapshot, restoreUndoSnapshot, undoCanvasChange, redoCanvasChange };
}

// Each answers what changes in the state: what a large canvas shows is worked out anew with every change.

export const withProject = ({ project }: CanvasState, change: Partial<OpenCanvasProject>): Partial<CanvasState> => ({
  project: { ...project, ...change, updatedAt: new Date().toISOString() },
  dirty: true,
});

/**
 * With 40 entries stored, the next one pushes out the oldest. The redo entries are dropped because
 * they lead on from a state that the new change has left.
 */
export const withUndoStep = (state: CanvasState, snapshot = captureSnapshot(state)): Partial<CanvasState> => ({
  undoStack: [...state.undoStack, snapshot].slice(-undoLimit),
  redoStack: [],
  dirty: true,
});

function captureSnapshot({ project, viewport, selectedNodeId, selectedNodeIds }: CanvasState): CanvasUndoSnapshot {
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

function withSnapshot(state: CanvasState, snapshot: CanvasUndoSnapshot): Partial<CanvasState> {
  // Takes elsewhere out of the rest, which is spread into the project and would otherwise carry it
  // along.
  const { viewport, selectedNodeId, selectedNodeIds, elsewhere: _, ...content } = snapshot;
  // Selected ids are checked against the restored nodes, so the selection cannot point at a node
  // that the snapshot lacks.
  const nodeIds = new Set(content.workflowNodes.map(({ id }) => id));
  const workflowNodes = keepNewerResults(content, state.project);
  return {
    ...withProject(state, { ...content, workflowNodes }),
    viewport,
    viewInitialized: true,
    selectedNodeId: selectedNodeId !== null && nodeIds.has(selectedNodeId) ? selectedNodeId : null,
    selectedNodeIds: selectedNodeIds.filter((id) => nodeIds.has(id)),
    connectingPort: null,
  };
}

const resultFields = [...listNodeFields('run', 'work', 'result'), 'manualOverrides' as const];
/**
 * A difference in one of these fields makes a node a starting point for marking results as
 * outdated.
 */
const changeFields = [...staleConfigFields, ...choiceFields];

/** Earlier nodes with the results that were made, and paid for, since. Those are marked that lie behind a change. */
function keepNewerResults(earlier: CanvasContent, current: CanvasContent): WorkflowNode[] {
  const nodesNow = indexNodes(current.workflowNodes);
  const isChanged = (node: WorkflowNode): boolean => {
    // A node that no longer exists has no present side, so any field set in the snapshot counts as
    // changed.
    const [now, then] = [nodesNow.get(node.id), node].map((one) => one && withoutOwnTicks(one));
    return changeFields.some((field) => now?.[field] !== then?.[field]);
  };
  // Finds edges that only one side has: with e1 and e2 earlier and e2 and e3 now, e1 and e3 are
  // rewired, and the nodes they lead to have a changed input.
  const edgeIds = [earlier, current].map(({ workflowEdges }) => new Set(workflowEdges.map(({ id }) => id)));
  const rewired = [...earlier.workflowEdges, ...current.workflowEdges].filter(
    ({ id }) => !edgeIds.every((ids) => ids.has(id)),
  );
  const changedIds = earlier.workflowNodes.filter(isChanged).map(({ id }) => id);
  // Follows the earlier edges, since that is the graph being restored.
  const outdated = reachNodes(
    [...changedIds, ...rewired.map(({ toNodeId }) => toNodeId)],
    earlier.workflowEdges,
    'from',
  );
  return earlier.workflowNodes.map((node) => {
    const newer = nodesNow.get(node.id);
    // The snapshot's node stands as it is when it is gone from the present, has no run there, or
    // carries identical results.
    if (!newer?.runId || resultFields.every((field) => newer[field] === node[field])) return node;
    // Of films the newest stays. Earlier choices come back only with a change that they may follow from.
    const isConcerned = node.passedResults && outdated.has(node.id);
    // A concerned node keeps the choices of the snapshot; the others take over the present choices
    // along with the results.
    const fields = isConcerned ? resultFields : [...resultFields, ...choiceFields];
    // Fields that the present node lacks are copied as undefined, so old and new results do not
    // mix.
    const results = Object.fromEntries(fields.map((field) => [field, newer[field]]));
    return { ...node, ...results, stale: outdated.has(node.id) || newer.stale };
  });
}
