/*
 * Turns clicks on ports into edges and removes edges again. A click either picks an output,
 * completes a connection at an input, or, with several nodes selected, connects them all to the
 * clicked port. Between two clicks the picked output lives in the store as `connectingPort`. New
 * edges are checked for matching types and for cycles, then pass through `insertEdges`, which
 * makes room at the input, before `editing.commitGraphChange` receives the whole list.
 */
import { areInfiniteCanvasPortsCompatible } from '../../../shared/infiniteCanvas/infiniteCanvasPorts.ts';
import { wouldCreateInfiniteCanvasCycle } from '../../../shared/infiniteCanvas/validateInfiniteCanvasGraph.ts';
import type { WorkflowEdge, WorkflowNode } from '../../../shared/records/workflow.ts';
import type { CanvasCore } from '../createCanvasWorkspace.ts';
import { markStaleNodes } from '../runs/markStaleNodes.ts';
import { type CanvasPort, createEdge, nodePortDescriptors } from './canvasPorts.ts';
import type { CanvasSelection } from './createCanvasSelection.ts';

/** Connects nodes by their ports. */
export function createConnections(
  { store, editing, guards, showCanvasMessage }: CanvasCore,
  { closeMenus }: CanvasSelection,
) {
  /** An output is picked first; the input that is clicked next takes it. */
  function handlePortClick(node: Pick<WorkflowNode, 'id' | 'title'>, port: CanvasPort): void {
    closeMenus();
    store.set({ selectedEdgeId: null });
    if (guards.refuseDuringRunTransition('修改连线')) return;
    const { selectedNodeIds } = store.get();
    // Needs at least two selected nodes and a port outside of them; an output picked earlier plays
    // no part in this case.
    if (selectedNodeIds.length > 1 && !selectedNodeIds.includes(node.id)) return connectSelectedNodes(node.id, port);
    if (port.direction === 'in') return connectPickedOutput(node.id, port);
    store.set({ connectingPort: { nodeId: node.id, port: port.id, dataType: port.dataType } });
    showCanvasMessage(`已选择输出端口：${node.title} / ${port.label}`);
  }

  function connectPickedOutput(nodeId: string, port: CanvasPort): void {
    const { connectingPort: picked, project } = store.get();
    const { workflowNodes, workflowEdges } = project;
    // The node of the picked output may have been deleted since the first click.
    if (!picked || !workflowNodes.some(({ id }) => id === picked.nodeId)) {
      return showCanvasMessage('请先点击一个输出端口，再连接到输入端口。');
    }
    if (picked.nodeId === nodeId) {
      store.set({ connectingPort: null });
      return showCanvasMessage('不能把节点连接到自己。');
    }
    // The picked output is kept here, so another input can be tried at once. After a connection to
    // itself or one that would close a cycle, it must be picked again.
    if (!areInfiniteCanvasPortsCompatible(picked.dataType, port.dataType)) return showCanvasMessage('端口类型不匹配。');
    store.set({ connectingPort: null });
    const edge = createEdge(picked.nodeId, { id: picked.port, dataType: picked.dataType }, nodeId, port.id);
    if (wouldCreateInfiniteCanvasCycle(workflowNodes, workflowEdges, edge)) {
      return showCanvasMessage('这条连线会形成循环，已阻止连接。');
    }
    const edges = insertEdges(workflowEdges, [{ edge, input: port }]);
    commitEdges(edges, nodeId);
    showCanvasMessage(''); // it told of the output
  }

  /** Connects each selected node with a port of a node outside the selection. */
  function connectSelectedNodes(nodeId: string, port: CanvasPort): void {
    const { project, selectedNodeIds } = store.get();
    const { workflowNodes, workflowEdges } = project;
    const isInput = port.direction === 'in';
    // Candidates follow the order of the nodes in the project, not the order of selection. Nodes
    // without a fitting port drop out.
    const candidates = workflowNodes
      .filter(({ id }) => selectedNodeIds.includes(id))
      .flatMap(({ id, kind }): NewEdge[] => {
        // The first fitting port in the order of the descriptors wins, whether it is required or
        // not.
        const partner = nodePortDescriptors(kind).find((candidate) =>
          isInput ? canConnect(candidate, port) : canConnect(port, candidate),
        );
        if (!partner) return [];
        return isInput
          ? [{ edge: createEdge(id, partner, nodeId, port.id), input: port }]
          : [{ edge: createEdge(nodeId, port, id, partner.id), input: partner }];
      });
    const accepted: NewEdge[] = [];
    // An input for one edge can't serve several nodes, so only the first candidate is tried. With
    // three candidates, a `multiple` input or an output tries all three.
    for (const candidate of isInput && !port.multiple ? candidates.slice(0, 1) : candidates) {
      // Edges accepted earlier in this loop count as existing for the next check, though nothing
      // is committed yet.
      const known = [...workflowEdges, ...accepted.map(({ edge }) => edge)];
      if (!wouldCreateInfiniteCanvasCycle(workflowNodes, known, candidate.edge)) accepted.push(candidate);
    }
    if (accepted.length === 0) return showCanvasMessage('所选节点与该端口没有可用的兼容连线。');
    editing.commitGraphChange(workflowNodes, insertEdges(workflowEdges, accepted));
    showCanvasMessage(`已为 ${accepted.length} 个节点批量建立连线。`);
  }

  /** What flows into a node has changed with its edges. */
  function commitEdges(edges: WorkflowEdge[], changedNodeId: string): void {
    const nodes = store.get().project.workflowNodes;
    // Stale nodes are found along the new edges, starting with the node whose input changed, and
    // both lists are committed together.
    editing.commitGraphChange(markStaleNodes({ nodes, edges, changedNodeId, scope: 'self-and-downstream' }), edges);
  }

  function deleteCanvasEdge(edgeId: string): void {
    // A refusal leaves menu and selection as they are. Past this point both are cleared, even if
    // the edge no longer exists.
    if (guards.refuseDuringRunTransition('删除连线')) return;
    const { workflowEdges } = store.get().project;
    const edge = workflowEdges.find(({ id }) => id === edgeId);
    closeMenus();
    store.set({ selectedEdgeId: null });
    if (!edge) return;
    // The receiving node is the one passed on, since it has lost an input; the sender's own inputs
    // are unchanged.
    commitEdges(
      workflowEdges.filter((candidate) => candidate !== edge),
      edge.toNodeId,
    );
    showCanvasMessage('连线已删除。');
  }

  return { handlePortClick, deleteCanvasEdge };
}

/**
 * The edge stores only the id of its input port. The descriptor travels along because
 * `insertEdges` needs its `multiple`.
 */
interface NewEdge {
  edge: WorkflowEdge;
  input: CanvasPort;
}

/**
 * Directions are checked as well, because the descriptors of a kind list inputs and outputs
 * together.
 */
const canConnect = (output: CanvasPort, input: CanvasPort): boolean =>
  output.direction === 'out' &&
  input.direction === 'in' &&
  areInfiniteCanvasPortsCompatible(output.dataType, input.dataType);

/** An input that takes one edge loses the one that it had; no two ports are connected twice. */
function insertEdges(edges: readonly WorkflowEdge[], newEdges: readonly NewEdge[]): WorkflowEdge[] {
  // Say a leads to an input of t, and b is now connected there. If the input takes one edge, a's
  // edge goes; if it is `multiple`, both stay. Connecting the same output of a again replaces its
  // old edge by one with a new id.
  const isReplaced = ({ fromNodeId, fromPort, toNodeId, toPort }: WorkflowEdge): boolean =>
    newEdges.some(
      ({ edge, input }) =>
        edge.toNodeId === toNodeId &&
        edge.toPort === toPort &&
        (!input.multiple || (edge.fromNodeId === fromNodeId && edge.fromPort === fromPort)),
    );
  return [...edges.filter((edge) => !isReplaced(edge)), ...newEdges.map(({ edge }) => edge)];
}
