import type { CanvasPoint, CanvasRect, CanvasSize } from '../../../shared/infiniteCanvas/infiniteCanvasLayout.ts';
import type { WorkflowEdge, WorkflowNode } from '../../../shared/records/workflow.ts';
import type { CanvasState } from '../CanvasState.ts';
import { createDerivation } from '../createDerivation.ts';
import { getFinishedNodeCardSize, getInfiniteNodeCardSize } from '../nodes/getInfiniteNodeCardSize.ts';
import { deriveDisplayedNodes, type DisplayedCanvasNode } from '../runs/displayedNodes.ts';

/** A node as the stage lays it out. While it is only moved, nothing but its place changes. */
export interface StageNode {
  /** Without its place, which stands in `rect`. */
  node: DisplayedCanvasNode;
  /** The card in the world. */
  rect: CanvasRect;
  connectedInputPorts: readonly string[];
}

export type StageNodes = ReadonlyMap<string, StageNode>;

const noPorts: readonly string[] = [];

const deriveConnectedInputPorts = createDerivation(
  ({ project }: CanvasState) => [project.workflowEdges] as const,
  (edges: readonly WorkflowEdge[]) => {
    const ports = new Map<string, string[]>();
    for (const { toNodeId, toPort } of edges) ports.set(toNodeId, [...(ports.get(toNodeId) ?? []), toPort]);
    return ports;
  },
);

/** Every node of the project by its id, also those that a folded group hides. */
export const deriveStageNodes: (state: CanvasState) => StageNodes = createDerivation(
  (state: CanvasState) =>
    [deriveDisplayedNodes(state), state.project.workflowNodes, deriveConnectedInputPorts(state)] as const,
  createStageNodeKeeper(),
);

/** Of a thousand nodes a gesture moves a few: all others stay the objects that they were. */
function createStageNodeKeeper() {
  let known = new Map<string, StageNode>();
  return (
    nodes: readonly DisplayedCanvasNode[],
    places: readonly CanvasPoint[],
    inputPorts: ReadonlyMap<string, readonly string[]>,
  ): StageNodes => {
    known = new Map(
      nodes.map((node, index) => {
        const { x, y } = places[index]!;
        const old = known.get(node.id);
        const connectedInputPorts = inputPorts.get(node.id) ?? noPorts;
        if (old?.node === node && old.connectedInputPorts === connectedInputPorts) {
          const isInPlace = old.rect.x === x && old.rect.y === y;
          return [node.id, isInPlace ? old : { ...old, rect: { ...old.rect, x, y } }];
        }
        const size = getInfiniteNodeCardSize(node, { promptInputConnected: connectedInputPorts.includes('prompt') });
        return [node.id, { node, rect: { x, y, ...size }, connectedInputPorts }];
      }),
    );
    return known;
  };
}

/** As the stage shows it, with room for what it has yet to make. */
export const measureFinishedCard = ({ node, connectedInputPorts }: StageNode): CanvasSize =>
  getFinishedNodeCardSize(node, { promptInputConnected: connectedInputPorts.includes('prompt') });

/** For whatever measures nodes where they lie. */
export const derivePlacedNodes = createDerivation(
  (state: CanvasState) => [deriveStageNodes(state)] as const,
  (nodes) => Array.from(nodes.values(), ({ node, rect: { x, y } }): WorkflowNode => ({ ...node, x, y })),
);
