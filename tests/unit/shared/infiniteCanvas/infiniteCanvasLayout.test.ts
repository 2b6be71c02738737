/*
 * Checks where canvas nodes are placed: whole templates, old templates that are laid out anew, and
 * single new nodes that need a free spot. Pictures stand in a grid whose columns are 372 apart and
 * whose rows are 598 apart, and the same steps return in the search for a free place.
 */
import { expect, test } from 'vitest';
import {
  findVacantInfiniteCanvasPosition,
  layoutInfiniteCanvasTemplateNodes,
  rectanglesOverlap,
  upgradeLegacyInfiniteCanvasTemplateLayout,
} from '../../../../shared/infiniteCanvas/infiniteCanvasLayout.ts';
import type { WorkflowNode } from '../../../../shared/records/workflow.ts';
import { makeNode } from '../../renderer/infinite-canvas/graph.ts';

function makeShots(count: number, place?: (index: number) => Partial<WorkflowNode>): WorkflowNode[] {
  return Array.from({ length: count }, (_, index) => makeNode(`${index}`, 'productShot', place?.(index)));
}

const queue = makeNode('queue', 'imageQueue', { width: 260, height: 220 });
const collection = makeNode('collection', 'collection', { width: 250, height: 180 });
const exporter = makeNode('export', 'export', { width: 170, height: 170 });

// Five pictures already fill three columns, and nine need no more. Eleven push the collection one
// column further: 1864 + 372 = 2236.
test.each([
  [1, 1264],
  [2, 1564],
  [5, 1864],
  [9, 1864],
  [11, 2236],
])('behind %d pictures the collection stands at x %d', (count, x) => {
  expect(layoutInfiniteCanvasTemplateNodes([...makeShots(count), collection]).at(-1)?.x).toBe(x);
});

test('places a template from the queue to the export; films stay where they are', () => {
  const film = makeNode('film', 'video', { x: 7.5, y: 9 });
  // Queue and collection share a middle line: 502 + 110 and 522 + 90 are both 612. The export
  // starts at the collection's top, 100 behind its right edge: 1864 + 250 + 100 = 2214.
  const nodes = layoutInfiniteCanvasTemplateNodes([queue, ...makeShots(5), collection, exporter, film]);
  expect(nodes.map(({ x, y }) => [x, y])).toEqual([
    [40, 502],
    [700, 48],
    [1072, 48],
    [1444, 48],
    [700, 646],
    [1072, 646],
    [1864, 522],
    [2214, 522],
    [7.5, 9],
  ]);
});

/**
 * Three to a row: index 4 stands at x 1030, y 340.
 */
const oldGrid = (index: number) => ({ x: 700 + (index % 3) * 330, y: 40 + Math.floor(index / 3) * 300 });

test.each([
  ['untouched', {}, true],
  ['moved by a hair', { x: 702 }, true],
  ['moved', { x: 703 }, false],
])('an old layout, %s, is laid out anew: %s', (_case, change, upgraded) => {
  // Just the first node is moved; spreading `false` adds nothing. Being 2 off still counts as
  // untouched, 3 does not, and a layout the user has changed must be left alone.
  const nodes = makeShots(5, (index) => ({ ...oldGrid(index), ...(index === 0 && change) }));
  const result = upgradeLegacyInfiniteCanvasTemplateLayout(nodes);
  expect(result.upgraded).toBe(upgraded);
  // A second pass must change nothing, whether or not the first one did.
  expect(upgradeLegacyInfiniteCanvasTemplateLayout(result.nodes)).toEqual({ nodes: result.nodes, upgraded: false });
});

test('a new node takes the first free place', () => {
  const [first, second] = makeShots(2) as [WorkflowNode, WorkflowNode];
  // The wanted point is rounded to whole numbers even on an empty canvas.
  expect(findVacantInfiniteCanvasPosition([], first, { x: 0.4, y: 0.6 })).toEqual({ x: 0, y: 1 });
  expect(findVacantInfiniteCanvasPosition([first], second, { x: 0, y: 0 })).toEqual({ x: 372, y: 0 });
  const wall = makeNode('wall', 'note', { width: 1e5, height: 1e5 });
  // With a wall this large the search ends and settles for the wanted point moved down by one row.
  expect(findVacantInfiniteCanvasPosition([wall], first, { x: 10, y: 0 })).toEqual({ x: 10, y: 598 });
});

test('touching rectangles overlap only when a gap is asked for', () => {
  const left = { x: 0, y: 0, width: 10, height: 10 };
  // The edges meet at 10. With a gap of 28 the second rectangle would have to start at 38 to be
  // clear.
  expect(rectanglesOverlap(left, { ...left, x: 10 })).toBe(false);
  expect(rectanglesOverlap(left, { ...left, x: 10 }, 28)).toBe(true);
});
