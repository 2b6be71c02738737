/*
 * Checks the steps that bring stored canvas graphs up to the present form: edges get valid ports
 * and data types, loop nodes are taken out, and an old default title is replaced. Steps that
 * report `upgraded` say so when they changed something. The collapsed graph is validated at the
 * end, since its rewired edges must still make a graph that can run.
 */
import { expect, test } from 'vitest';
import {
  collapseLegacyInfiniteCanvasLoopNodes,
  normalizeInfiniteCanvasEdges,
  upgradeLegacyInfiniteCanvasTextNodeTitles,
} from '../../../../shared/infiniteCanvas/upgradeInfiniteCanvasGraph.ts';
import { validateInfiniteCanvasGraph } from '../../../../shared/infiniteCanvas/validateInfiniteCanvasGraph.ts';
import type { WorkflowNodeKind } from '../../../../shared/records/workflow.ts';
import { makeEdge, makeNode } from '../../renderer/infinite-canvas/graph.ts';

/**
 * The last kind is one this program does not know. Its ports cannot be checked, so an edge to it
 * must be kept as stored rather than dropped.
 */
const nodes = [
  makeNode('queue', 'imageQueue'),
  makeNode('text', 'promptExtract'),
  makeNode('shot', 'productShot'),
  makeNode('set', 'result'),
  makeNode('film', 'video'),
  makeNode('later', 'kindOfTomorrow' as WorkflowNodeKind),
];

// An unknown port is replaced by one whose type fits the other end: `text` has a prompt to give,
// so both ports of that edge become `prompt`. Where both ports exist but their types differ, or a
// node is gone, the edge is dropped instead of guessed at.
test.each([
  ['queue.image > shot.sourceImage', 'queue.image > shot.sourceImage'],
  // Ports that exist no longer move to the first that fits.
  ['queue.picture > shot.sourceImage', 'queue.image > shot.sourceImage'],
  ['queue.image > shot.photo', 'queue.image > shot.sourceImage'],
  ['text.image > shot.text', 'text.prompt > shot.prompt'],
  ['queue.image > later.sourceImage', 'queue.image > later.sourceImage'],
  // An existing port of the wrong type says that the edge is wrong.
  ['queue.image > shot.prompt', undefined],
  ['set.bundle > shot.sourceImage', undefined],
  ['gone.image > shot.sourceImage', undefined],
])('the stored edge %s becomes %s', (stored, expected) => {
  // A dropped edge leaves the array empty, so `edge` is undefined and passes through `&&` to the
  // comparison.
  const [edge] = normalizeInfiniteCanvasEdges(nodes, [makeEdge(stored)]);
  expect(edge && `${edge.fromNodeId}.${edge.fromPort} > ${edge.toNodeId}.${edge.toPort}`).toBe(expected);
});

test('an edge takes the data type of its output', () => {
  expect(normalizeInfiniteCanvasEdges(nodes, [makeEdge('film.video > set.items')])[0]?.dataType).toBe('video');
});

test('what fed a loop feeds the nodes behind it', () => {
  // `idle loop` has nothing coming in, so its outgoing edge has no source to take over and
  // disappears with it.
  const stored = [...nodes, makeNode('loop', 'loop'), makeNode('idle loop', 'loop')];
  const result = collapseLegacyInfiniteCanvasLoopNodes(stored, [
    makeEdge('queue.image > loop.sourceImage'),
    makeEdge('loop.image > shot.sourceImage'),
    makeEdge('idle loop.image > film.sourceImage'),
    makeEdge('loop.image > film.sourceImage'),
    makeEdge('shot.image > set.items'),
  ]);
  expect(result.upgraded).toBe(true);
  expect(result.nodes).toEqual(nodes);
  // Untouched edges come first, then the rewired ones. These keep the id of the edge that left the
  // loop, which is why an id may still name the loop while the source is now the queue.
  expect(result.edges.map(({ id, fromNodeId, toNodeId }) => [id, fromNodeId, toNodeId])).toEqual([
    ['shot.image > set.items', 'shot', 'set'],
    ['loop.image > shot.sourceImage', 'queue', 'shot'],
    ['loop.image > film.sourceImage', 'queue', 'film'],
  ]);
  expect(validateInfiniteCanvasGraph(result.nodes, result.edges).valid).toBe(true);
});

test('only text nodes with the old title get the new one', () => {
  // The title must match in full and the kind must be right: `b` has a number added, and `c` is
  // another kind of node.
  const stored = [
    makeNode('a', 'promptExtract', { title: '提示词提取' }),
    makeNode('b', 'promptExtract', { title: '提示词提取 2' }),
    makeNode('c', 'prompt', { title: '提示词提取' }),
  ];
  const result = upgradeLegacyInfiniteCanvasTextNodeTitles(stored);
  expect(result.nodes.map(({ title }) => title)).toEqual(['文本节点', '提示词提取 2', '提示词提取']);
  expect(upgradeLegacyInfiniteCanvasTextNodeTitles(result.nodes)).toEqual({ nodes: result.nodes, upgraded: false });
});
