/*
 * Turns the workflow's edges into curves between laid-out cards and picks those worth drawing.
 * Each edge gets a path, its bounds and a motion, which depends on how many of its ends are
 * selected; one selector per motion then filters by the drawn area and the drawn cards. Edges and
 * sets whose inputs are unchanged keep their identity, so whoever compares by reference sees no
 * change. Separately, the ids of edges that touch a running node are derived.
 */
import type { CanvasPoint, CanvasRect } from '../../../shared/infiniteCanvas/infiniteCanvasLayout.ts';
import type { CanvasRunStep, WorkflowEdge, WorkflowPortType } from '../../../shared/records/workflow.ts';
import type { CanvasState } from '../CanvasState.ts';
import { createDerivation } from '../createDerivation.ts';
import { findActiveRunId } from '../runs/runSelection.ts';
import { type CanvasPort, isPortVisible, nodePortDescriptors, portAnchorFraction } from './canvasPorts.ts';
import { deriveChosenCards, deriveSelectedIds } from './chosenCards.ts';
import { deriveHiddenNodeIds } from './collapsedGroupNodeIds.ts';
import { keepSet } from './keepSet.ts';
import { rectFromPoints, rectsIntersect } from './rectangles.ts';
import { deriveStageNodes, type StageNode, type StageNodes } from './stageNodes.ts';
import { deriveDrawnArea, deriveDrawnCards } from './stageView.ts';

/** An edge as the stage draws it, in the world. */
interface StageEdge {
  id: string;
  /** What it was drawn from, its cards among them. */
  ends: readonly unknown[];
  path: string;
  /**
   * Wide enough for the curve's sideways swing, not just for its two ends.
   */
  bounds: CanvasRect;
  motion: EdgeMotion;
}

/** What becomes of an edge when the selected cards move: on their common layer it moves along, else it is stretched. */
export type EdgeMotion = 'still' | 'moved' | 'stretched';

/** The edges between nodes that are drawn. */
export const deriveStageEdges = createDerivation(
  (state: CanvasState) =>
    [
      state.project.workflowEdges,
      deriveStageNodes(state),
      deriveHiddenNodeIds(state),
      state.connectingPort?.dataType,
      deriveSelectedIds(state),
      deriveChosenCards(state).cards,
    ] as const,
  createEdgeKeeper(),
);

/** Edges whose nodes stay where they are stay the same objects. */
function createEdgeKeeper() {
  // Replaced at every call, so an edge that is not drawn once is built anew when it returns.
  let known = new Map<string, StageEdge>();
  return (
    edges: readonly WorkflowEdge[],
    nodes: StageNodes,
    hiddenNodeIds: ReadonlySet<string>,
    connectingType: WorkflowPortType | undefined,
    selectedIds: ReadonlySet<string | null>,
    chosen: StageNodes,
  ): StageEdge[] => {
    const findMotion = ({ fromNodeId, toNodeId }: WorkflowEdge): EdgeMotion => {
      if (!selectedIds.has(fromNodeId) && !selectedIds.has(toNodeId)) return 'still';
      // One selected end is not enough to move along: both cards must be among the chosen ones.
      return chosen.has(fromNodeId) && chosen.has(toNodeId) ? 'moved' : 'stretched';
    };
    const drawn = edges.flatMap((edge) => {
      const motion = findMotion(edge);
      // A moved edge takes its ends from `chosen`, so changes to the same cards in `nodes` alone
      // do not redraw it.
      const places = motion === 'moved' ? chosen : nodes;
      const from = places.get(edge.fromNodeId);
      const to = places.get(edge.toNodeId);
      if (!from || !to || hiddenNodeIds.has(edge.fromNodeId) || hiddenNodeIds.has(edge.toNodeId)) return [];
      // Everything the path depends on, compared entry by entry. The connecting type belongs here
      // because it can show or hide ports, which shifts the anchors of the others.
      const ends = [edge, from, to, connectingType, motion];
      const old = known.get(edge.id);
      if (old && ends.every((end, index) => end === old.ends[index])) return [old];
      const start = getPortAnchorPosition(from, edge.fromPort, 'out', connectingType);
      const end = getPortAnchorPosition(to, edge.toPort, 'in', connectingType);
      return [{ id: edge.id, ends, motion, ...drawEdge(start, end) }];
    });
    known = new Map(drawn.map((edge) => [edge.id, edge]));
    return drawn;
  };
}

/**
 * An edge outside the area still stays while one of its cards is drawn. That test is by identity
 * and works because the cards in `ends` are the very objects that the stage nodes hold. Moved
 * edges pass wherever they lie, and a null area lets all edges through.
 */
const createEdgeSelector = (wanted: EdgeMotion): ((state: CanvasState) => ReadonlySet<StageEdge>) =>
  createDerivation(
    (state: CanvasState) => [deriveDrawnArea(state), deriveStageEdges(state), deriveDrawnCards(state)] as const,
    keepSet((area, edges, cards: ReadonlySet<unknown>) =>
      edges.filter(
        ({ motion, bounds, ends }) =>
          motion === wanted &&
          (area === null || motion === 'moved' || rectsIntersect(area, bounds) || ends.some((end) => cards.has(end))),
      ),
    ),
  );

/**
 * Each selector remembers a set of its own, so a change among the stretched edges leaves the set
 * of still ones the same object.
 */
export const selectEdgesInView: Record<EdgeMotion, (state: CanvasState) => ReadonlySet<StageEdge>> = {
  still: createEdgeSelector('still'),
  moved: createEdgeSelector('moved'),
  stretched: createEdgeSelector('stretched'),
};

/** Where an edge meets a card. */
export function getPortAnchorPosition(
  { node, rect, connectedInputPorts }: StageNode,
  portId: string,
  fallbackDirection: CanvasPort['direction'],
  connectingType?: WorkflowPortType,
): CanvasPoint {
  // The direction is looked up among all ports, while the height counts the visible ones only. A
  // port the node's kind does not know uses the fallback. On a card at x 100 with width 200,
  // inputs sit at 100 and outputs at 300.
  const ports = nodePortDescriptors(node.kind);
  const direction = ports.find(({ id }) => id === portId)?.direction ?? fallbackDirection;
  const visiblePorts = ports.filter((port) => isPortVisible(port, connectedInputPorts, connectingType));
  return {
    x: rect.x + (direction === 'in' ? 0 : rect.width),
    y: rect.y + rect.height * portAnchorFraction(visiblePorts, portId, direction),
  };
}

/** Leaves and reaches the cards sideways. */
function drawEdge(start: CanvasPoint, end: CanvasPoint): Pick<StageEdge, 'path' | 'bounds'> {
  // Ends 400 apart give a reach of 180; below 160 apart the minimum of 72 holds, so that close or
  // stacked cards still get a visible bend.
  const reach = Math.max(72, Math.abs(end.x - start.x) * 0.45);
  // A cubic curve stays within the hull of its four points, and the inner two lie at most `reach`
  // beyond the ends, at the same heights. So widening sideways is enough: from 0 to 400 the bounds
  // run from -180 to 580.
  const bounds = rectFromPoints(start, end);
  return {
    path: `M ${start.x} ${start.y} C ${start.x + reach} ${start.y}, ${end.x - reach} ${end.y}, ${end.x} ${end.y}`,
    bounds: { ...bounds, x: bounds.x - reach, width: bounds.width + 2 * reach },
  };
}

/** Nodes that the workflow or the page itself is working on. */
export const runningNodeIds = (
  liveSteps: readonly CanvasRunStep[],
  localRunningNodeIds: readonly string[],
): Set<string> =>
  new Set([
    ...liveSteps.filter(({ status }) => status === 'running').map(({ nodeId }) => nodeId),
    ...localRunningNodeIds,
  ]);

/**
 * One end in the set is enough, and an edge with both ends in it is listed once.
 */
export const edgesTouchingNodes = (edges: readonly WorkflowEdge[], nodeIds: ReadonlySet<string>): Set<string> =>
  new Set(
    edges.filter(({ fromNodeId, toNodeId }) => nodeIds.has(fromNodeId) || nodeIds.has(toNodeId)).map(({ id }) => id),
  );

/**
 * One shared list, since a fresh empty one at each call would look like a changed input.
 */
const noSteps: CanvasRunStep[] = [];

/** The edges along which something is flowing. */
export const deriveRunningEdgeIds = createDerivation(
  (state: CanvasState) => {
    const runId = findActiveRunId(state);
    const liveSteps = (runId && state.stepsByRunId[runId]) || noSteps;
    return [state.project.workflowEdges, liveSteps, state.localRunningNodeIds] as const;
  },
  (edges, liveSteps, localRunningNodeIds) => edgesTouchingNodes(edges, runningNodeIds(liveSteps, localRunningNodeIds)),
);
