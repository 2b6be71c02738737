/*
 * Works on sets of node ids: pickNodes turns them into nodes with the edges among them, and
 * insertCopies adds such a set to the current project under new ids. Copying stores the set in a
 * clipboard in this closure and pasting inserts it later, while duplicating does both at once and
 * leaves the clipboard alone. Deleting also withdraws the ticked images of the removed nodes and
 * registers a step that can return them.
 */
import { listTickedImages } from '../../../shared/infiniteCanvas/findProductWorkflow.ts';
import { withoutFields } from '../../../shared/infiniteCanvas/workflowNodeFields.ts';
import type { WorkflowEdge, WorkflowNode } from '../../../shared/records/workflow.ts';
import { removeFromGroups } from '../arrangement/removeFromGroups.ts';
import type { CanvasCore } from '../createCanvasWorkspace.ts';
import { createId } from '../../utils/createId.ts';
import { listSelectedNodeIds } from '../listSelectedNodeIds.ts';
import type { RunnerQueue } from '../runs/createRunnerQueue.ts';
import type { CanvasSelection } from './createCanvasSelection.ts';

interface CanvasNodeClipboard {
  nodes: WorkflowNode[];
  /** Between these nodes. */
  edges: WorkflowEdge[];
  pasteCount: number;
}

const pasteOffset = 36;

export type NodeCopies = ReturnType<typeof createNodeCopies>;

/** Copies, pastes, moves and deletes nodes. What was copied can be pasted into another project. */
export function createNodeCopies(
  { store, editing, guards, localGenerations, showCanvasMessage, tellFailure }: CanvasCore,
  { selectNodes, clearSelection }: CanvasSelection,
  { pushPhotoStep, withdrawPhotos, returnPhotos }: RunnerQueue,
) {
  // Kept outside the store's project, so switching projects does not empty it.
  let nodeClipboard: CanvasNodeClipboard = { nodes: [], edges: [], pasteCount: 0 };

  // Ids unknown to the project drop out, and the nodes come in the project's order, not in that of
  // the ids. An edge needs both ends in the set.
  function pickNodes(nodeIds: readonly string[]): Omit<CanvasNodeClipboard, 'pasteCount'> {
    const { workflowNodes, workflowEdges } = store.get().project;
    const ids = new Set(nodeIds);
    return {
      nodes: workflowNodes.filter(({ id }) => ids.has(id)),
      edges: workflowEdges.filter(({ fromNodeId, toNodeId }) => ids.has(fromNodeId) && ids.has(toNodeId)),
    };
  }

  function insertCopies({ nodes, edges }: Omit<CanvasNodeClipboard, 'pasteCount'>, offset: number): void {
    const { workflowNodes, workflowEdges } = store.get().project;
    // Old id to new id. The lookups below can't miss, since the nodes and edges come from
    // pickNodes, which keeps no edge with an end outside the set.
    const newIds = new Map(nodes.map(({ id }) => [id, createId()]));
    // A copy has no run of its own: the field is left out, and a status of running becomes ready,
    // as nothing would ever finish it.
    const copies = nodes.map((node): WorkflowNode => ({
      ...withoutFields(node, 'run'),
      id: newIds.get(node.id)!,
      x: node.x + offset,
      y: node.y + offset,
      status: node.status === 'running' ? 'ready' : node.status,
    }));
    const edgeCopies = edges.map((edge) => ({
      ...edge,
      id: createId(),
      fromNodeId: newIds.get(edge.fromNodeId)!,
      toNodeId: newIds.get(edge.toNodeId)!,
    }));
    editing.commitGraphChange([...workflowNodes, ...copies], [...workflowEdges, ...edgeCopies]);
    selectNodes(copies.map(({ id }) => id));
  }

  function copyCanvasNodes(nodeIds: readonly string[]): void {
    const picked = pickNodes(nodeIds);
    if (picked.nodes.length === 0) return showCanvasMessage('请先选择需要复制的节点。');
    nodeClipboard = { ...picked, pasteCount: 0 };
    showCanvasMessage(`已复制 ${picked.nodes.length} 个节点，按 Ctrl+V 粘贴。`);
  }

  function pasteCanvasNodes(): void {
    if (nodeClipboard.nodes.length === 0) return showCanvasMessage('剪贴板中没有可粘贴的节点。');
    // Checked before the count goes up, so a refused paste does not shift the next one.
    if (store.get().runTransitionActive) return;
    nodeClipboard.pasteCount += 1;
    // Each paste lands further from the copied positions: 36 for the first, 72 for the second, 108
    // for the third. Copying again starts over at 36.
    insertCopies(nodeClipboard, pasteOffset * nodeClipboard.pasteCount);
    showCanvasMessage(`已粘贴 ${nodeClipboard.nodes.length} 个节点。`);
  }

  function duplicateCanvasNodes(nodeIds: readonly string[]): void {
    const picked = pickNodes(nodeIds);
    if (picked.nodes.length === 0 || store.get().runTransitionActive) return;
    insertCopies(picked, pasteOffset);
    store.set({ nodeMenu: null });
    showCanvasMessage(`已复制 ${picked.nodes.length} 个节点。`);
  }

  function deleteCanvasNodes(nodeIds: readonly string[]): void {
    const { project } = store.get();
    const ids = new Set(pickNodes(nodeIds).nodes.map(({ id }) => id));
    if (ids.size === 0) return;
    // Generations are looked up by node id, so the project is compared too: one that belongs to
    // another project does not block the deletion.
    if ([...ids].some((id) => localGenerations.get(id)?.projectId === project.id)) {
      return showCanvasMessage('选中的节点仍在生成中；请等待完成或先取消，再删除节点。');
    }
    if (guards.refuseDuringRunTransition('删除节点')) return;
    const { workflowNodes, workflowEdges, workflowSettings } = project;
    // Gathered while the nodes are still in the project. The same list serves the registered step
    // and the withdrawal at the end.
    const photos = workflowNodes.flatMap((node) => (ids.has(node.id) ? listTickedImages(node) : []));
    pushPhotoStep(returnPhotos, withdrawPhotos, () => photos);
    // Here one deleted end is enough to remove an edge, or it would point to a node that is gone.
    editing.changeProject({
      workflowNodes: workflowNodes.filter(({ id }) => !ids.has(id)),
      workflowEdges: workflowEdges.filter(({ fromNodeId, toNodeId }) => !ids.has(fromNodeId) && !ids.has(toNodeId)),
      workflowSettings: { ...workflowSettings, groups: removeFromGroups(workflowSettings.groups, ids) },
    });
    clearSelection();
    showCanvasMessage(''); // it may have told of them
    tellFailure(withdrawPhotos(photos));
  }

  /** A key that is held down is one step back. */
  function nudgeSelectedNodes(x: number, y: number, isRepeated: boolean): void {
    const ids = new Set(listSelectedNodeIds(store.get()));
    const { workflowNodes } = store.get().project;
    // This pushes a snapshot even if nothing is selected, so callers check first, as the arrow
    // keys do.
    if (!isRepeated) editing.pushUndoSnapshot();
    editing.changeProject({
      workflowNodes: workflowNodes.map((node) => (ids.has(node.id) ? { ...node, x: node.x + x, y: node.y + y } : node)),
    });
  }

  return { copyCanvasNodes, pasteCanvasNodes, duplicateCanvasNodes, deleteCanvasNodes, nudgeSelectedNodes };
}
