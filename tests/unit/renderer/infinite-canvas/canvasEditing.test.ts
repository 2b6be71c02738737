/*
 * Checks how nodes are arranged, grouped, viewed and edited on the canvas. The pure functions get
 * hand-made nodes and edges and return positions, which mean a node's top left corner. The other
 * tests open a canvas from a library, change it through editing, arrangement and guards, and read
 * the outcome from the store that these share.
 */
import { expect, test } from 'vitest';
import { getCanvasGroupFrameRect } from '../../../../renderer/infinite-canvas/arrangement/groupFrames.ts';
import { layoutCanvasByDependency } from '../../../../renderer/infinite-canvas/arrangement/layoutCanvasByDependency.ts';
import {
  placeBesideNode,
  placeNodesNearPoint,
} from '../../../../renderer/infinite-canvas/arrangement/nodePlacement.ts';
import {
  fitInfiniteCanvasView,
  minimapViewportRect,
  normalizeCanvasViewport,
} from '../../../../renderer/infinite-canvas/stage/canvasViewport.ts';
import { deriveStageNodes } from '../../../../renderer/infinite-canvas/stage/stageNodes.ts';
import { rectanglesOverlap } from '../../../../shared/infiniteCanvas/infiniteCanvasLayout.ts';
import { createQueueItem, createStep } from '../../main/library/canvasRecords.ts';
import { makeEdge, makeNode } from './graph.ts';
import { openCanvasLibrary } from './openCanvasLibrary.ts';

/**
 * getSize gives every node this one size, so the expected coordinates can be worked out as plain
 * sums.
 */
const size = { width: 300, height: 200 };
const getSize = () => size;
const places = (nodes: readonly { x: number; y: number }[]): number[][] => nodes.map(({ x, y }) => [x, y]);

test('nodes stand to the right of what they depend on, in blocks centred on the tallest', () => {
  const chain = ['a', 'b', 'c'].map((id) => makeNode(id, 'productShot'));
  const edges = [makeEdge('a.image > b.sourceImage'), makeEdge('b.image > c.sourceImage')];
  // Columns are 428 apart, the width of 300 and a gap of 128: 80, 508, 936.
  expect(places(layoutCanvasByDependency(chain, edges, getSize))).toEqual([
    [80, 70],
    [508, 70],
    [936, 70],
  ]);
  const sources = ['a', 'b', 'c', 'd'].map((id) => makeNode(id, 'productShot'));
  const collected = [...sources, makeNode('all', 'collection')];
  // The four sources form a block of two by two, with rows 282 apart (200 high, 82 between). It
  // reaches from 70 to 552, so its middle is 311, and the collection, 200 high, starts at 211.
  expect(places(layoutCanvasByDependency(collected, [makeEdge('a.image > all.items')], getSize))).toEqual([
    [80, 70],
    [80, 352],
    [508, 70],
    [508, 352],
    [936, 211],
  ]);
  // In a circle no node comes first, but the layout must still end and return all three nodes.
  const circle = [makeEdge('a.image > b.sourceImage'), makeEdge('b.image > a.sourceImage')];
  expect(layoutCanvasByDependency(chain, circle, getSize)).toHaveLength(3);
});

test('nodes that are put in order leave a group alone in its frame, and stand behind what they depend on', () => {
  const nodes = ['end', 'b', 'other', 'a', 'start'].map((id) => makeNode(id, 'productShot'));
  // "start > a" becomes "start.image > a.sourceImage".
  const edges = ['start > a', 'a > b', 'start > other', 'b > end', 'other > end'].map((ends) =>
    makeEdge(ends.replace(' >', '.image >').concat('.sourceImage')),
  );
  const groups = [{ id: 'group', title: '', nodeIds: ['a', 'b'], collapsed: false }];
  const placed = layoutCanvasByDependency(nodes, edges, getSize, groups);
  const frame = getCanvasGroupFrameRect(groups[0]!, placed, undefined, getSize)!;
  // "other" depends on start just as a does, so it could land beside a within the frame. The ids
  // come in the order of the input, where b stands before a.
  expect(placed.filter((node) => rectanglesOverlap({ ...node, ...size }, frame)).map(({ id }) => id)).toEqual([
    'b',
    'a',
  ]);
  const order = placed.toSorted((one, other) => one.x - other.x).map(({ id }) => id);
  expect(order).toEqual(['start', 'other', 'a', 'b', 'end']);
});

test('nodes that are put in order have room for the results that they are yet to make', async () => {
  const { store, editing, arrangement } = (await openCanvasLibrary()).openCanvas();
  const ids = ['a', 'b', 'c', 'd'];
  editing.commitGraphChange(ids.map((id) => makeNode(id, 'productShot')));
  arrangement.tidyCanvasLayout();
  // The results arrive after the tidying, which isn't repeated, so the room for three pictures per
  // node must have been left beforehand.
  store.set({
    queueItems: [createQueueItem('p', 'cup', { activeRunId: 'run' })],
    stepsByRunId: {
      run: ids.map((id) => createStep('run', id, { status: 'completed', outputPaths: ['1', '2', '3'] })),
    },
  });
  const cards = [...deriveStageNodes(store.get()).values()].map(({ rect }) => rect);
  // Each card is compared only with those after it, which covers each pair once and no card with
  // itself.
  const isCovered = cards.some((card, index) => cards.slice(index + 1).some((other) => rectanglesOverlap(card, other)));
  expect(isCovered).toBe(false);
});

test('new nodes go to the point, else to the first free place around it', () => {
  const added = [makeNode('new', 'productShot', { x: 1000, y: 1000 })];
  const place = (existing: { x: number; y: number }[]) =>
    places(
      placeNodesNearPoint(
        existing.map((at, index) => makeNode(`${index}`, 'productShot', at)),
        added,
        { x: 150, y: 100 },
        getSize,
      ),
    );
  // The point marks the middle of the node: 150 - 150 and 100 - 100 give the corner (0, 0). The
  // node's own 1000, 1000 plays no part.
  expect(place([])).toEqual([[0, 0]]);
  // With that place taken, the node goes up and to the left, 72 clear of the other: -(300 + 72)
  // and -(200 + 72). If this is taken too, the place straight above is next.
  expect(place([{ x: 0, y: 0 }])).toEqual([[-372, -272]]);
  expect(
    place([
      { x: 0, y: 0 },
      { x: -372, y: -272 },
    ]),
  ).toEqual([[0, -272]]);
  // 100 + 300 + a gap of 96 = 496.
  expect(placeBesideNode({ x: 100, y: 0 }, size, size, 'right')).toEqual({ x: 496, y: 0 });
});

test('a frame surrounds its members and stays at their corner when it is folded', () => {
  const nodes = [makeNode('a', 'productShot', { x: 100, y: 100, width: 300, height: 530 })];
  const group = { nodeIds: ['a', 'gone'], collapsed: false };
  // The frame leaves 34 at the sides and below, and 56 above: x = 100 - 34, y = 100 - 56, width =
  // 300 + 68, height = 530 + 90. The id "gone" belongs to no node and is passed over.
  expect(getCanvasGroupFrameRect(group, nodes)).toEqual({ x: 66, y: 44, width: 368, height: 620 });
  const folded = { x: 66, y: 44, width: 260, height: 54 };
  expect(getCanvasGroupFrameRect({ ...group, collapsed: true }, nodes)).toEqual(folded);
  // With no member left there is nothing to surround, so callers must be ready for null.
  expect(getCanvasGroupFrameRect({ ...group, nodeIds: ['gone'] }, nodes)).toBeNull();
});

test('a node belongs to one group, and folding its group takes the selection off it', async () => {
  const { store, editing, arrangement } = (await openCanvasLibrary()).openCanvas();
  const listGroups = () =>
    store.get().project.workflowSettings.groups!.map(({ title, nodeIds }) => [title, ...nodeIds]);
  editing.commitGraphChange(['a', 'b', 'c'].map((id) => makeNode(id, 'note')));
  store.set({ selectedNodeIds: ['a', 'b', 'c'] });
  arrangement.groupSelectedNodes();
  store.set({ selectedNodeIds: ['a', 'b'], selectedNodeId: 'b' });
  arrangement.groupSelectedNodes();
  // Grouping a and b anew takes them out of the first group, which keeps c.
  expect(listGroups()).toEqual([
    ['组合 1', 'c'],
    ['组合 2', 'a', 'b'],
  ]);
  arrangement.toggleCanvasGroup(store.get().project.workflowSettings.groups![1]!.id);
  // Folding hides a and b, so neither may stay selected.
  expect(store.get()).toMatchObject({ selectedNodeId: null, selectedNodeIds: [] });
  store.set({ selectedNodeIds: ['c'] });
  arrangement.groupSelectedNodes();
  // Moving c empties the first group, which then disappears. The new title counts the groups that
  // remain plus one, so a title can occur twice and doesn't identify a group.
  expect(listGroups()).toEqual([
    ['组合 2', 'a', 'b'],
    ['组合 2', 'c'],
  ]);
});

test('the view fits all nodes, and a stored one is brought within its bounds', () => {
  const node = makeNode('a', 'productShot', { x: 1000, y: 1000 });
  const stage = { width: 1200, height: 800 };
  const { panX, panY, zoom } = fitInfiniteCanvasView([node], stage);
  // A canvas coordinate times zoom plus the pan is its place on the stage. These are the distances
  // from the node's left, right, top and bottom edges to the stage, with 1300 and 1530 as its far
  // edges.
  const margins = [
    panX + 1000 * zoom,
    stage.width - panX - 1300 * zoom,
    panY + 1000 * zoom,
    stage.height - panY - 1530 * zoom,
  ];
  // Opposite margins may differ slightly through rounding, so their sum of differences is compared
  // with 2 rather than 0.
  expect(Math.abs(margins[0]! - margins[1]!) + Math.abs(margins[2]! - margins[3]!)).toBeLessThan(2);
  expect(Math.min(...margins)).toBeGreaterThan(60);
  expect(fitInfiniteCanvasView([], stage)).toEqual({ panX: 0, panY: 0, zoom: 1 });
  expect(normalizeCanvasViewport({ panX: 10, panY: 0, zoom: 5 }, [node], stage)).toEqual({
    panX: -10,
    panY: 0,
    zoom: 2.2,
  });
  // A zoom above the bounds was cut to 2.2, whereas 0 becomes 1 and leaves the pan as it was.
  expect(normalizeCanvasViewport({ panX: 10, panY: -5, zoom: 0 }, [node], stage)).toEqual({
    panX: 10,
    panY: -5,
    zoom: 1,
  });
  const original = { panX: 0, panY: 0, zoom: 1 };
  expect(minimapViewportRect(original, { width: 900, height: 600 })).toEqual({
    left: 0,
    top: 0,
    width: 10,
    height: 10,
  });
  // A stage without a size still gets a visible rectangle instead of one of zero width.
  expect(minimapViewportRect(original, { width: 0, height: 0 })).toMatchObject({ width: 18, height: 18 });
});

test('the last forty changes can be undone and redone', async () => {
  const { store, editing, guards } = (await openCanvasLibrary()).openCanvas();
  // Each commit adds a note, so the count of nodes tells which of the 41 states is showing.
  for (let count = 1; count <= 41; count += 1) {
    editing.commitGraphChange(Array.from({ length: count }, (_, index) => makeNode(`${index}`, 'note')));
  }
  const countNodes = () => store.get().project.workflowNodes.length;
  store.set({ selectedNodeId: '40', selectedNodeIds: ['0', '40'] });
  // While a run is being switched, an undo is refused with a message and must change nothing.
  guards.beginRunTransition();
  editing.undoCanvasChange();
  expect([countNodes(), store.get().statusMessage]).toEqual([41, '正在切换工作流运行状态，请稍候再撤销。']);
  guards.endRunTransition();
  // Only forty steps are kept, so going back ends at one note, not at the empty canvas. The ten
  // calls beyond that must do no harm.
  for (let count = 0; count < 50; count += 1) editing.undoCanvasChange();
  expect(countNodes()).toBe(1);
  for (let count = 0; count < 50; count += 1) editing.redoCanvasChange();
  // Note 40 vanished with the first undo, yet redoing brings back both the note and its selection.
  expect([countNodes(), store.get().selectedNodeIds]).toEqual([41, ['0', '40']]);
});

test('undoing an edit keeps the results that were paid for since', async () => {
  const { store, editing } = (await openCanvasLibrary()).openCanvas();
  const readNode = () => store.get().project.workflowNodes[0];
  editing.commitGraphChange([makeNode('a', 'productShot', { prompt: '旧' })]);
  editing.patchCanvasNode('a', { prompt: '新' });
  const results = { resultPaths: ['/made.png'], runId: 'run', stale: false };
  // This change makes no step of its own in the history, so the undo below goes back past the new
  // prompt and not just past the results.
  editing.changeProject({ workflowNodes: [{ ...readNode()!, ...results }] });
  editing.undoCanvasChange();
  // The pictures were made with the new prompt, so beside the old one they count as stale. The
  // redo restores the prompt they belong to, and they are current again.
  expect(readNode()).toMatchObject({ prompt: '旧', resultPaths: ['/made.png'], stale: true });
  editing.redoCanvasChange();
  expect(readNode()).toMatchObject({ prompt: '新', resultPaths: ['/made.png'], stale: false });
});
