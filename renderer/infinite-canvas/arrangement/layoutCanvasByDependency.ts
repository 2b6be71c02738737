/*
 * Arranges a workflow in columns from left to right, so that edges lead to the right as long as
 * they form no cycle. Nodes and groups are first reduced to units and sorted into columns by
 * depth. Each column then becomes a block: its single nodes in a grid, with its groups stacked
 * below. A group's inside is laid out by the same function, called without groups, so the
 * recursion ends after one level. Blocks use coordinates of their own, which become world
 * coordinates only when the columns are put side by side.
 */
import {
  type CanvasPoint,
  type CanvasSize,
  getInfiniteCanvasNodeLayoutFootprint,
} from '../../../shared/infiniteCanvas/infiniteCanvasLayout.ts';
import { validateInfiniteCanvasGraph } from '../../../shared/infiniteCanvas/validateInfiniteCanvasGraph.ts';
import type { CanvasNodeGroup, WorkflowEdge, WorkflowNode } from '../../../shared/records/workflow.ts';
import { getCanvasGroupFrameRect } from './groupFrames.ts';

const start = { x: 80, y: 70 };
const columnGap = 128;
const rowGap = 82;
const smallestCell: CanvasSize = { width: 220, height: 180 };
/** Above 1, tall columns are cut into wider blocks. */
const blockShape = 1.35;

type SizeOf = (node: WorkflowNode) => CanvasSize;

/** Puts each node to the right of everything that it depends on. The members of a group stand together, alone. */
export function layoutCanvasByDependency(
  nodes: readonly WorkflowNode[],
  edges: readonly WorkflowEdge[],
  getSize: SizeOf = getInfiniteCanvasNodeLayoutFootprint,
  groups: readonly CanvasNodeGroup[] = [],
): WorkflowNode[] {
  const columns = listColumns(nodes, edges, groups).map((ids) => {
    // A column mixes ids of nodes and groups; ids that belong to no node drop out here and are
    // picked up as groups below.
    const singles = ids.flatMap((id) => nodes.find((node) => node.id === id) ?? []);
    const members = groups
      .filter(({ id }) => ids.includes(id))
      .map((group) => layOutGroup(group, nodes, edges, getSize));
    return stackBlocks(singles.length > 0 ? [layOutCells(singles, getSize), ...members] : members);
  });
  const tallest = Math.max(0, ...columns.map(({ height }) => height));
  const places = new Map<string, CanvasPoint>();
  let { x } = start;
  for (const { cells, width, height } of columns) {
    // Centres shorter columns on the tallest one: beside a column of 600, one of 200 starts 200
    // lower.
    const top = start.y + (tallest - height) / 2;
    for (const cell of cells) places.set(cell.id, { x: Math.round(x + cell.x), y: Math.round(top + cell.y) });
    x += width + columnGap;
  }
  // A node without a place keeps its position, as spreading undefined adds nothing.
  return nodes.map((node) => ({ ...node, ...places.get(node.id) }));
}

/** The ids of single nodes and of whole groups that are equally far from the start, in the order in which they can run. */
function listColumns(
  nodes: readonly WorkflowNode[],
  edges: readonly WorkflowEdge[],
  groups: readonly CanvasNodeGroup[],
): string[][] {
  const { topologicalNodeIds } = validateInfiniteCanvasGraph(nodes, edges);
  const hasCycle = topologicalNodeIds.length < nodes.length;
  // Nodes on a cycle have no topological order, so the given order stands in. The number of passes
  // below is fixed, so a cycle can't keep them running.
  const order = hasCycle ? nodes.map(({ id }) => id) : topologicalNodeIds;
  const groupIds = new Map(groups.flatMap(({ id, nodeIds }) => nodeIds.map((nodeId) => [nodeId, id])));
  const findUnit = (nodeId: string): string => groupIds.get(nodeId) ?? nodeId;
  const successors = new Map<string, string[]>(order.map((id) => [id, []]));
  for (const { fromNodeId, toNodeId } of edges) {
    // Edges within a group are left out, or the group would push itself to the right. The keys are
    // node ids, the values are units.
    if (findUnit(fromNodeId) !== findUnit(toNodeId)) successors.get(fromNodeId)?.push(findUnit(toNodeId));
  }
  const depths = new Map(order.map((id) => [findUnit(id), 0]));
  // Its last member may move a group on after what stands behind it was placed: one more pass for each group.
  for (let pass = 0; pass <= groups.length; pass += 1) {
    for (const id of order) {
      // In topological order one pass is enough for single nodes: A → B → C gets the depths 0, 1
      // and 2.
      const next = depths.get(findUnit(id))! + 1;
      for (const unit of successors.get(id)!) depths.set(unit, Math.max(depths.get(unit) ?? 0, next));
    }
  }
  const columns: string[][] = [];
  // The set lists a group once, at the position of its first member. Depths can leave holes: two
  // nodes that point at each other end at 2 and 1, so column 0 is missing and is filtered out
  // below.
  for (const unit of new Set(order.map(findUnit))) (columns[depths.get(unit)!] ??= []).push(unit);
  return columns.filter(Boolean);
}

interface Block extends CanvasSize {
  /** Relative to the block. */
  cells: (CanvasPoint & { id: string })[];
}

/** Equal cells, filled column by column. */
function layOutCells(nodes: readonly WorkflowNode[], getSize: SizeOf): Block {
  const sizes = nodes.map(getSize);
  // Needs at least one node, as zero would divide by zero. Four nodes ask for 3 columns, since the
  // root of 5.4 is about 2.3; that makes 2 rows, and 2 rows need only 2 columns, hence the second
  // count.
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

/** As large as the group's frame. */
function layOutGroup(
  { nodeIds }: CanvasNodeGroup,
  nodes: readonly WorkflowNode[],
  edges: readonly WorkflowEdge[],
  getSize: SizeOf,
): Block {
  const isMember = (id: string): boolean => nodeIds.includes(id);
  const members = layoutCanvasByDependency(
    nodes.filter(({ id }) => isMember(id)),
    edges.filter(({ fromNodeId, toNodeId }) => isMember(fromNodeId) && isMember(toNodeId)),
    getSize,
  );
  // A group becomes a unit only through a node that exists, so there is a member and thus a frame.
  // Subtracting the frame's corner leaves room for margin and header: the leftmost member lands at
  // x 34, the highest at y 56.
  const frame = getCanvasGroupFrameRect({ nodeIds, collapsed: false }, members, undefined, getSize)!;
  const { width, height } = frame;
  return { width, height, cells: members.map(({ id, x, y }) => ({ id, x: x - frame.x, y: y - frame.y })) };
}

function stackBlocks(blocks: readonly Block[]): Block {
  // The negative height cancels the gap before the first block: blocks of 180 and 190 start at 0
  // and 262 and make a stack of 452.
  const stack: Block = { width: 0, height: -rowGap, cells: [] };
  for (const { width, height, cells } of blocks) {
    const top = stack.height + rowGap;
    stack.cells.push(...cells.map((cell) => ({ ...cell, y: top + cell.y })));
    stack.width = Math.max(stack.width, width);
    stack.height = top + height;
  }
  return stack;
}
