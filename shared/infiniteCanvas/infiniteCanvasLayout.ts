import type { WorkflowNode, WorkflowNodeKind } from '../records/workflow.ts';

export interface CanvasPoint {
  x: number;
  y: number;
}

export interface CanvasSize {
  width: number;
  height: number;
}

export type CanvasRect = CanvasPoint & CanvasSize;

export const infiniteCanvasMinimumZoom = 0.08;
export const infiniteCanvasMaximumZoom = 2.2;
/** Stored with each project, so that one placed by an older version is recognised. */
export const infiniteCanvasTemplateLayoutVersion = 2;

const generationStartX = 700;
const generationStartY = 48;
const generationHorizontalGap = 72;
const generationVerticalGap = 68;
const flowHorizontalGap = 120;
const vacantPlaceGap = 28;

/** Room for the results too, so that finished nodes neither move nor cover each other. */
const generationNodeSize: CanvasSize = { width: 300, height: 530 };

const minimumSizes: Partial<Record<WorkflowNodeKind, CanvasSize>> = {
  productShot: generationNodeSize,
  imageToImage: generationNodeSize,
  textToImage: generationNodeSize,
  upload: { width: 220, height: 180 },
  imageQueue: { width: 220, height: 180 },
  loop: { width: 210, height: 150 },
  collection: { width: 240, height: 170 },
  export: { width: 190, height: 180 },
  result: { width: 190, height: 180 },
};

/** The room that a node claims when nodes are arranged. */
export function getInfiniteCanvasNodeLayoutFootprint({ kind, width, height }: WorkflowNode): CanvasSize {
  const minimum = minimumSizes[kind] ?? { width: 190, height: 140 };
  return { width: Math.max(width, minimum.width), height: Math.max(height, minimum.height) };
}

export function getInfiniteCanvasLayoutRect(node: WorkflowNode): CanvasRect {
  return { x: node.x, y: node.y, ...getInfiniteCanvasNodeLayoutFootprint(node) };
}

/** Rectangles that only touch do not overlap, unless a gap is asked for. */
export function rectanglesOverlap(first: CanvasRect, second: CanvasRect, gap = 0): boolean {
  return (
    first.x + first.width + gap > second.x &&
    second.x + second.width + gap > first.x &&
    first.y + first.height + gap > second.y &&
    second.y + second.height + gap > first.y
  );
}

/** Puts the generation nodes into a grid, with the nodes that feed them on its left and those that gather on its right. */
export function layoutInfiniteCanvasTemplateNodes(nodes: readonly WorkflowNode[]): WorkflowNode[] {
  const generationNodes = nodes.filter(isGenerationNode);
  if (generationNodes.length === 0) return nodes.map((node) => ({ ...node }));

  const grid = layOutGrid(generationNodes.map(getInfiniteCanvasNodeLayoutFootprint));
  const places = new Map(generationNodes.map((node, index) => [node.id, grid.places[index]!]));

  const collection = nodes.find(({ kind }) => kind === 'collection');
  const collectionX = grid.right + flowHorizontalGap;
  const exportX =
    100 + (collection ? collectionX + getInfiniteCanvasNodeLayoutFootprint(collection).width : grid.right);
  const flow: [WorkflowNodeKind, number][] = [
    ['imageQueue', 40],
    ['loop', 360],
    ['collection', collectionX],
    ['export', exportX],
  ];
  for (const [kind, x] of flow) {
    const node = nodes.find((candidate) => candidate.kind === kind);
    if (node) places.set(node.id, { x, y: grid.middle - getInfiniteCanvasNodeLayoutFootprint(node).height / 2 });
  }

  return nodes.map((node) => {
    const place = places.get(node.id);
    return place ? { ...node, x: Math.round(place.x), y: Math.round(place.y) } : { ...node };
  });
}

/** Lays out anew what still stands exactly where an older version put it. */
export function upgradeLegacyInfiniteCanvasTemplateLayout(nodes: WorkflowNode[]): {
  nodes: WorkflowNode[];
  upgraded: boolean;
} {
  const generationNodes = nodes.filter(isGenerationNode);
  const isUntouched = generationNodes.every(
    ({ x, y }, index) =>
      Math.abs(x - (700 + (index % 3) * 330)) <= 2 && Math.abs(y - (40 + Math.floor(index / 3) * 300)) <= 2,
  );
  return generationNodes.length > 0 && isUntouched
    ? { nodes: layoutInfiniteCanvasTemplateNodes(nodes), upgraded: true }
    : { nodes, upgraded: false };
}

/** The first free place of a grid from the origin on, four columns wide. */
export function findVacantInfiniteCanvasPosition(
  nodes: readonly WorkflowNode[],
  candidate: WorkflowNode,
  origin: CanvasPoint,
): CanvasPoint {
  const size = getInfiniteCanvasNodeLayoutFootprint(candidate);
  const obstacles = nodes.map(getInfiniteCanvasLayoutRect);
  const columnStep = size.width + generationHorizontalGap;
  const rowStep = size.height + generationVerticalGap;
  for (let slot = 0; slot < 200; slot += 1) {
    const place = {
      x: Math.round(origin.x + (slot % 4) * columnStep),
      y: Math.round(origin.y + Math.floor(slot / 4) * rowStep),
    };
    if (!obstacles.some((obstacle) => rectanglesOverlap({ ...place, ...size }, obstacle, vacantPlaceGap))) return place;
  }
  return { x: Math.round(origin.x), y: Math.round(origin.y + obstacles.length * rowStep) };
}

/** Films are placed by hand. */
function isGenerationNode({ kind }: WorkflowNode): boolean {
  return kind === 'productShot' || kind === 'imageToImage' || kind === 'textToImage';
}

/** Columns as wide and rows as high as their largest member. */
function layOutGrid(sizes: readonly CanvasSize[]): { places: CanvasPoint[]; right: number; middle: number } {
  const columnCount = sizes.length >= 10 ? 4 : 3;
  const widths = Array.from({ length: columnCount }, (_, column) =>
    Math.max(0, ...sizes.filter((_size, index) => index % columnCount === column).map(({ width }) => width)),
  );
  const heights = Array.from({ length: Math.ceil(sizes.length / columnCount) }, (_, row) =>
    Math.max(...sizes.slice(row * columnCount, (row + 1) * columnCount).map(({ height }) => height)),
  );
  const columns = accumulatePositions(widths, generationStartX, generationHorizontalGap);
  const rows = accumulatePositions(heights, generationStartY, generationVerticalGap);
  return {
    places: sizes.map((_, index) => ({
      x: columns.starts[index % columnCount]!,
      y: rows.starts[Math.floor(index / columnCount)]!,
    })),
    right: columns.end,
    middle: (generationStartY + rows.end) / 2,
  };
}

function accumulatePositions(sizes: readonly number[], start: number, gap: number): { starts: number[]; end: number } {
  let next = start;
  const starts = sizes.map((size) => {
    const position = next;
    next += size + gap;
    return position;
  });
  return { starts, end: next - gap };
}
