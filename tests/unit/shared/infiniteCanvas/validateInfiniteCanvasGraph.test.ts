/*
 * Checks the order in which a canvas graph runs, the messages for broken graphs, and the test for
 * whether a new edge would close a cycle. The order follows from releasing a node once everything
 * before it is through, so a graph with a cycle can never be worked off to the end.
 */
import { expect, test } from 'vitest';
import {
  validateInfiniteCanvasGraph,
  wouldCreateInfiniteCanvasCycle,
} from '../../../../shared/infiniteCanvas/validateInfiniteCanvasGraph.ts';
import { makeEdge, makeNode } from '../../renderer/infinite-canvas/graph.ts';

const shots = ['A', 'B', 'X', 'Y'].map((id) => makeNode(id, 'productShot'));

test('a node runs when all before it are through, behind those that were ready earlier', () => {
  // A and B are ready at once. A releases Y before B releases X, so Y runs first although X stands
  // earlier in the list.
  const edges = [makeEdge('A.image > Y.sourceImage'), makeEdge('B.image > X.sourceImage')];
  expect(validateInfiniteCanvasGraph(shots, edges)).toEqual({
    valid: true,
    errors: [],
    topologicalNodeIds: ['A', 'B', 'Y', 'X'],
  });
  // Listed against the flow, so that list order alone would give a wrong result.
  const flow = [makeNode('C', 'collection'), makeNode('G', 'productShot'), makeNode('Q', 'imageQueue')];
  const flowEdges = [makeEdge('Q.image > G.sourceImage'), makeEdge('G.image > C.items')];
  expect(validateInfiniteCanvasGraph(flow, flowEdges).topologicalNodeIds).toEqual(['Q', 'G', 'C']);
});

test('two edges between the same nodes release the second node once', () => {
  // B waits for two edges and A settles both. X and Y were ready from the start and therefore go
  // before it.
  const edges = [makeEdge('A.image > B.sourceImage'), makeEdge('A.image > B.sourceImage')];
  expect(validateInfiniteCanvasGraph(shots, edges).topologicalNodeIds).toEqual(['A', 'X', 'Y', 'B']);
});

test('reports each problem once, in order', () => {
  const nodes = [
    makeNode('结果', 'result'),
    makeNode('商品', 'productShot'),
    makeNode('片头', 'video'),
    makeNode('片尾', 'video'),
  ];
  // Two edges touch a missing node but give one message. The second of the films has no input at
  // all, and the edge from the product shot to itself is the cycle.
  const { valid, errors } = validateInfiniteCanvasGraph(nodes, [
    makeEdge('结果.bundle > 商品.sourceImage'),
    // From a node that is gone; it still fills the input.
    makeEdge('gone.image > 片头.sourceImage'),
    makeEdge('商品.image > gone.items'),
    makeEdge('商品.image > 商品.sourceImage'),
  ]);
  expect(valid).toBe(false);
  expect(errors).toEqual([
    '结果 到 商品 的端口类型不兼容。',
    '工作流包含指向已删除节点的连线。',
    '片尾 缺少“输入图片”输入。',
    '工作流不能包含循环连线。',
  ]);
});

test.each([
  ['Y.image > A.sourceImage', true],
  ['Y.image > Y.sourceImage', true],
  ['A.image > Y.sourceImage', false],
  // An edge that cannot exist closes nothing.
  ['Y.image > A.prompt', false],
  ['Y.image > gone.sourceImage', false],
])('one more edge %s closes a cycle: %s', (candidate, closes) => {
  // The chain is A, B, Y. Going back from Y to A closes it, while A to Y is a mere shortcut.
  const edges = [makeEdge('A.image > B.sourceImage'), makeEdge('B.image > Y.sourceImage')];
  expect(wouldCreateInfiniteCanvasCycle(shots, edges, makeEdge(candidate))).toBe(closes);
});

test('beside a cycle every edge counts as closing one', () => {
  const edges = [makeEdge('A.image > B.sourceImage'), makeEdge('B.image > A.sourceImage')];
  // The same kind of mismatched edge gave false above; here the cycle already present decides
  // before the candidate matters.
  expect(wouldCreateInfiniteCanvasCycle(shots, edges, makeEdge('X.image > Y.prompt'))).toBe(true);
});
