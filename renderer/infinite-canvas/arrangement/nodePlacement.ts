/*
 * Finds positions for new nodes and returns them without changing the nodes passed in. A single
 * card can be centred on a point, put beside another card, or pushed down until it covers nothing.
 * Several nodes are moved by one common offset, which keeps their arrangement; candidate offsets
 * are tried from the centre outwards until one keeps clear of the existing nodes.
 */
import {
  type CanvasPoint,
  type CanvasRect,
  type CanvasSize,
  rectanglesOverlap,
} from '../../../shared/infiniteCanvas/infiniteCanvasLayout.ts';
import type { WorkflowNode } from '../../../shared/records/workflow.ts';

// Where new nodes go. What is already there never moves.

const ringCount = 8;
const rowGap = 40;

export const centerNodeOnPoint = (point: CanvasPoint, { width, height }: CanvasSize): CanvasPoint => ({
  x: Math.round(point.x - width / 2),
  y: Math.round(point.y - height / 2),
});

/**
 * Centres the new card vertically on the old one. Beside a node of 200 × 100 at 0, 0, a card of
 * 100 × 60 goes to 296, 20 on the right or to -196, 20 on the left.
 */
export function placeBesideNode(
  node: CanvasPoint,
  nodeSize: CanvasSize,
  newSize: CanvasSize,
  side: 'left' | 'right',
  gap = 96,
): CanvasPoint {
  return {
    x: Math.round(side === 'right' ? node.x + nodeSize.width + gap : node.x - newSize.width - gap),
    y: Math.round(node.y + (nodeSize.height - newSize.height) / 2),
  };
}

/** The place itself, or the next one below the cards that lie there already. */
export function findFreePlaceBelow(
  place: CanvasPoint,
  size: CanvasSize,
  obstacles: readonly CanvasRect[],
): CanvasPoint {
  const covered = obstacles.filter((obstacle) => rectanglesOverlap({ ...place, ...size }, obstacle));
  if (covered.length === 0) return place;
  // Jumps below the lowest card that is covered, then checks again, as other cards may lie there.
  // If that card ends at 300, the next try is at 340.
  const bottom = Math.max(...covered.map(({ y, height }) => y + height));
  return findFreePlaceBelow({ x: place.x, y: Math.round(bottom + rowGap) }, size, obstacles);
}

/** Moves new nodes together: centred on the point, else to the next free place on the rings around it. */
export function placeNodesNearPoint(
  existingNodes: readonly WorkflowNode[],
  newNodes: readonly WorkflowNode[],
  point: CanvasPoint,
  getSize: (node: WorkflowNode) => CanvasSize,
  clearance = 72,
): WorkflowNode[] {
  if (newNodes.length === 0) return [];
  const toRect = (node: WorkflowNode): CanvasRect => ({ x: node.x, y: node.y, ...getSize(node) });
  const obstacles = existingNodes.map(toRect);
  const rects = newNodes.map(toRect);
  const left = Math.min(...rects.map(({ x }) => x));
  const top = Math.min(...rects.map(({ y }) => y));
  const width = Math.max(...rects.map((rect) => rect.x + rect.width)) - left;
  const height = Math.max(...rects.map((rect) => rect.y + rect.height)) - top;
  // An offset, not a position: nodes that span 100 to 300 and are to be centred on 500 get 300,
  // and then span 400 to 600.
  const base = { x: Math.round(point.x - width / 2 - left), y: Math.round(point.y - height / 2 - top) };

  const offsets = listRingCells().map(({ x, y }) => ({
    x: Math.round(base.x + x * (width + clearance)),
    y: Math.round(base.y + y * (height + clearance)),
  }));
  // Tests the new nodes one by one instead of their common bounding box, so an existing node may
  // end up in a gap between them.
  const isFree = (offset: CanvasPoint): boolean =>
    rects.every((rect) => {
      const moved = { ...rect, x: rect.x + offset.x, y: rect.y + offset.y };
      return obstacles.every((obstacle) => !rectanglesOverlap(moved, obstacle, clearance));
    });
  // If all cells are taken, the last one is used, the lower right corner of the outermost ring,
  // even though nodes may overlap there.
  const offset = offsets.find(isFree) ?? offsets.at(-1)!;
  return newNodes.map((node) => ({ ...node, x: Math.round(node.x + offset.x), y: Math.round(node.y + offset.y) }));
}

/** From the centre outwards, each ring row by row. */
function listRingCells(): CanvasPoint[] {
  const cells = [{ x: 0, y: 0 }];
  for (let ring = 1; ring <= ringCount; ring += 1) {
    for (let y = -ring; y <= ring; y += 1) {
      // Keeps only the border of the square, as the inner cells belong to earlier rings: ring 1
      // adds 8 cells, ring 2 adds 16.
      for (let x = -ring; x <= ring; x += 1) if (Math.max(Math.abs(x), Math.abs(y)) === ring) cells.push({ x, y });
    }
  }
  return cells;
}
