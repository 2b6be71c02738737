import type { CanvasRect } from '../../../shared/infiniteCanvas/infiniteCanvasLayout.ts';
import type { WorkflowEdge } from '../../../shared/records/workflow.ts';
import { keepReferences } from '../../utils/keepReferences.ts';
import type { CanvasState } from '../CanvasState.ts';
import { createDerivation } from '../createDerivation.ts';
import { getInfiniteNodeCardSize } from '../nodes/getInfiniteNodeCardSize.ts';
import type { DisplayedCanvasNode } from '../runs/displayedNodes.ts';
import { deriveDisplayedNodes } from '../runs/displayedNodes.ts';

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
  (state: CanvasState) => [deriveDisplayedNodes(state), deriveConnectedInputPorts(state)] as const,
  createStageNodeKeeper(),
);

/** Of a thousand nodes a gesture moves a few: all others stay the objects that they were. */
function createStageNodeKeeper() {
  let known = new Map<string, StageNode & { source: DisplayedCanvasNode }>();
  return (nodes: readonly DisplayedCanvasNode[], inputPorts: ReadonlyMap<string, readonly string[]>): StageNodes => {
    known = new Map(
      nodes.map((source) => {
        const old = known.get(source.id);
        const connectedInputPorts = inputPorts.get(source.id) ?? noPorts;
        if (old?.source === source && old.connectedInputPorts === connectedInputPorts) return [source.id, old];
        const node = keepReferences(old?.node, { ...source, x: 0, y: 0 });
        const size = getInfiniteNodeCardSize(node, { promptInputConnected: connectedInputPorts.includes('prompt') });
        return [source.id, { source, node, rect: { x: source.x, y: source.y, ...size }, connectedInputPorts }];
      }),
    );
    return known;
  };
}
