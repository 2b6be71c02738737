import {
  type CanvasSize,
  getInfiniteCanvasNodeLayoutFootprint,
} from '../../../shared/infiniteCanvas/infiniteCanvasLayout.ts';
import { validateInfiniteCanvasGraph } from '../../../shared/infiniteCanvas/validateInfiniteCanvasGraph.ts';
import type { WorkflowEdge, WorkflowNode } from '../../../shared/records/workflow.ts';

const start = { x: 80, y: 70 };
const columnGap = 128;
const rowGap = 82;
const smallestCell: CanvasSize = { width: 220, height: 180 };
/** Above 1, tall columns are cut into wider blocks. */
const blockShape = 1.35;

/** Puts each node to the right of everything that it depends on. */
export function layoutCanvasByDependency(
  nodes: readonly WorkflowNode[],
  edges: readonly WorkflowEdge[],
  getSize: (node: WorkflowNode) => CanvasSize = getInfiniteCanvasNodeLayoutFootprint,
): WorkflowNode[] {
  const blocks = groupByDepth(nodes, edges).map((column) => layOutBlock(column.map(getSize), column));
  const tallest = Math.max(0, ...blocks.map(({ height }) => height));
  const places = new Map<string, { x: number; y: number }>();
  let { x } = start;
  for (const { cells, width, height } of blocks) {
    const top = start.y + (tallest - height) / 2;
    for (const cell of cells) places.set(cell.id, { x: Math.round(x + cell.x), y: Math.round(top + cell.y) });
    x += width + columnGap;
  }
  return nodes.map((node) => ({ ...node, ...places.get(node.id) }));
}

/** Columns of nodes that are equally far from the start, in the order in which they can run. */
function groupByDepth(nodes: readonly WorkflowNode[], edges: readonly WorkflowEdge[]): WorkflowNode[][] {
  const { valid, topologicalNodeIds } = validateInfiniteCanvasGraph(nodes, edges);
  const nodesById = new Map(nodes.map((node) => [node.id, node]));
  const order = valid ? topologicalNodeIds : [...nodesById.keys()];
  const successors = new Map<string, string[]>(order.map((id) => [id, []]));
  for (const { fromNodeId, toNodeId } of edges) successors.get(fromNodeId)?.push(toNodeId);
  const depths = new Map(order.map((id) => [id, 0]));
  for (const id of order) {
    const next = depths.get(id)! + 1;
    for (const successor of successors.get(id)!) depths.set(successor, Math.max(depths.get(successor) ?? 0, next));
  }
  const columns: WorkflowNode[][] = [];
  for (const id of order) (columns[depths.get(id)!] ??= []).push(nodesById.get(id)!);
  return columns.filter(Boolean);
}

interface Block extends CanvasSize {
  /** Relative to the block. */
  cells: { id: string; x: number; y: number }[];
}

/** Equal cells, filled column by column. */
function layOutBlock(sizes: readonly CanvasSize[], nodes: readonly WorkflowNode[]): Block {
  const rowCount = Math.ceil(nodes.length / Math.ceil(Math.sqrt(blockShape * nodes.length)));
  const columnCount = Math.ceil(nodes.length / rowCount);
  const width = Math.max(smallestCell.width, ...sizes.map((size) => size.width));
  const height = Math.max(smallestCell.height, ...sizes.map((size) => size.height));
  return {
    width: columnCount * (width + columnGap) - columnGap,
    height: rowCount * (height + rowGap) - rowGap,
    cells: nodes.map(({ id }, index) => ({
      id,
      x: Math.floor(index / rowCount) * (width + columnGap),
      y: (index % rowCount) * (height + rowGap),
    })),
  };
}
