/*
 * Computes the rectangle that surrounds the members of a node group and derives these rectangles
 * from the canvas state. The geometry takes its nodes and their sizes from the caller, so the
 * layout code can use it for nodes that aren't on the stage. The derivation first picks groups,
 * placed nodes and stage nodes from the state, then pairs each group with its rectangle and leaves
 * out groups without one.
 */
import {
  type CanvasRect,
  type CanvasSize,
  getInfiniteCanvasNodeLayoutFootprint,
} from '../../../shared/infiniteCanvas/infiniteCanvasLayout.ts';
import type { CanvasNodeGroup, WorkflowNode } from '../../../shared/records/workflow.ts';
import type { CanvasState } from '../CanvasState.ts';
import { createDerivation } from '../createDerivation.ts';
import { derivePlacedNodes, deriveStageNodes, type StageNodes } from '../stage/stageNodes.ts';

const headerHeight = 22;
const collapsedSize: CanvasSize = { width: 260, height: 54 };
const smallestSize: CanvasSize = { width: 220, height: 120 };

/** The frame around a group's members, in the world. A group whose members are all gone has none. */
export function getCanvasGroupFrameRect(
  { nodeIds, collapsed }: Pick<CanvasNodeGroup, 'nodeIds' | 'collapsed'>,
  nodes: readonly WorkflowNode[],
  margin = 34,
  getSize: (node: WorkflowNode) => CanvasSize = getInfiniteCanvasNodeLayoutFootprint,
): CanvasRect | null {
  const memberIds = new Set(nodeIds);
  const members = nodes
    .filter(({ id }) => memberIds.has(id))
    .map((node) => ({ x: node.x, y: node.y, size: getSize(node) }));
  if (members.length === 0) return null;
  const left = Math.min(...members.map(({ x }) => x));
  const top = Math.min(...members.map(({ y }) => y));
  const right = Math.max(...members.map(({ x, size }) => x + size.width));
  const bottom = Math.max(...members.map(({ y, size }) => y + size.height));
  // With the default margin, one member of 200 × 100 at 0, 0 gives a frame of 268 × 190 that
  // starts at -34, -56.
  const size = {
    width: Math.max(smallestSize.width, right - left + 2 * margin),
    height: Math.max(smallestSize.height, bottom - top + 2 * margin + headerHeight),
  };
  // A collapsed group keeps its top left corner; only the size changes.
  return { x: left - margin, y: top - margin - headerHeight, ...(collapsed ? collapsedSize : size) };
}

export interface CanvasGroupFrame {
  group: CanvasNodeGroup;
  rect: CanvasRect;
}

type Placed = [groups: readonly CanvasNodeGroup[], nodes: readonly WorkflowNode[], stageNodes: StageNodes];

/**
 * Shared, so that a state without groups yields the same three values on each call.
 */
const nothing: Placed = [[], [], new Map()];

export const deriveGroupFrames = createDerivation(
  (state: CanvasState): Placed => {
    const { groups = [] } = state.project.workflowSettings;
    return groups.length > 0 ? [groups, derivePlacedNodes(state), deriveStageNodes(state)] : nothing;
  },
  (groups, nodes, stageNodes): CanvasGroupFrame[] =>
    groups.flatMap((group) => {
      // The undefined keeps the default margin. Each member among the placed nodes needs an entry
      // in stageNodes, else this throws.
      const rect = getCanvasGroupFrameRect(group, nodes, undefined, ({ id }) => stageNodes.get(id)!.rect);
      return rect ? [{ group, rect }] : [];
    }),
);
