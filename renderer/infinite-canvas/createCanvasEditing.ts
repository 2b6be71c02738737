/*
 * Provides the write operations on the open project, on top of the undo functions it also returns.
 * Node and edge changes go through commitGraphChange, which refuses them during a run transition
 * and stores the undo entry together with the change. changeProject bypasses both, so its callers
 * must guard and take a snapshot themselves, as setCanvasGroups does.
 */
import type { CanvasNodeGroup, WorkflowEdge, WorkflowNode } from '../../shared/records/workflow.ts';
import type { CanvasContext } from './CanvasContext.ts';
import type { OpenCanvasProject } from './CanvasState.ts';
import { createCanvasUndo, withProject, withUndoStep } from './createCanvasUndo.ts';
import type { RunGuards } from './createRunGuards.ts';
import { markStaleNodes, nodeChangeScope } from './runs/markStaleNodes.ts';

interface CommitOptions {
  /** False: the change joins the last undo entry. */
  remember?: boolean;
}

export type CanvasEditing = ReturnType<typeof createCanvasEditing>;

/** Changes the open project, so that each change can be undone and is known to be unsaved. */
export function createCanvasEditing(context: CanvasContext, guards: RunGuards) {
  const { store } = context;
  const undo = createCanvasUndo(context, guards);

  /** Writes into the open project without an undo entry. */
  const changeProject = (change: Partial<OpenCanvasProject>): void => store.set((state) => withProject(state, change));

  function commitGraphChange(
    workflowNodes: WorkflowNode[],
    workflowEdges: WorkflowEdge[] = store.get().project.workflowEdges,
    { remember = true }: CommitOptions = {},
  ): void {
    if (guards.refuseDuringRunTransition('修改节点')) return;
    // The snapshot is taken from the state before the change, within the same update. With
    // remember false nothing is spread, so undoing returns to before the previous remembered
    // change.
    store.set((state) => ({
      ...(remember && withUndoStep(state)),
      ...withProject(state, { workflowNodes, workflowEdges }),
    }));
  }

  /** Results that the change outdates are marked. */
  function patchCanvasNode(nodeId: string, patch: Partial<WorkflowNode>, options?: CommitOptions): void {
    const { workflowNodes, workflowEdges } = store.get().project;
    const nodes = markStaleNodes({
      nodes: workflowNodes.map((node) => (node.id === nodeId ? { ...node, ...patch } : node)),
      edges: workflowEdges,
      changedNodeId: nodeId,
      scope: nodeChangeScope(patch),
    });
    // A refusal there drops the whole patch, stale marks included.
    commitGraphChange(nodes, workflowEdges, options);
  }

  function setCanvasGroups(groups: CanvasNodeGroup[]): void {
    if (store.get().runTransitionActive) return;
    // Must come before changeProject, or the entry would already hold the new groups and undoing
    // would change nothing.
    undo.pushUndoSnapshot();
    changeProject({ workflowSettings: { ...store.get().project.workflowSettings, groups } });
  }

  return { ...undo, changeProject, commitGraphChange, patchCanvasNode, setCanvasGroups };
}
