/*
 * Builds each canvas template and checks that it passes graph validation, has the promised number
 * of pictures and gets its ids in a fixed order. An unknown id yields an empty graph.
 */
import { expect, test } from 'vitest';
import {
  createInfiniteCanvasTemplate,
  infiniteCanvasTemplates,
} from '../../../../shared/infiniteCanvas/createInfiniteCanvasTemplate.ts';
import { validateInfiniteCanvasGraph } from '../../../../shared/infiniteCanvas/validateInfiniteCanvasGraph.ts';

test.each(infiniteCanvasTemplates)('"$id" is a graph that can run', ({ id, outputCount }) => {
  const { nodes, edges } = createInfiniteCanvasTemplate(id);
  expect(validateInfiniteCanvasGraph(nodes, edges).errors).toEqual([]);
  expect(nodes.filter(({ kind }) => kind === 'productShot')).toHaveLength(outputCount);
  // Each picture has one edge in and one out.
  expect(edges).toHaveLength(outputCount * 2);
});

test('numbers nodes and edges in the order in which they are made', () => {
  let count = 0;
  // The injected id maker counts from 1. Five pictures take 10 edges, so the other 7 of the 17 ids
  // belong to nodes, which are numbered first.
  const { nodes, edges } = createInfiniteCanvasTemplate('quick-5', () => `${(count += 1)}`);
  expect([...nodes, ...edges].map(({ id }) => Number(id))).toEqual(Array.from({ length: 17 }, (_, index) => index + 1));
  expect(nodes[5]).toMatchObject({
    title: '促销海报',
    presetId: 'promotion-poster',
    aspectRatio: '4:5',
    status: 'idle',
    prompt: expect.stringContaining('海报') as string,
  });
});

test('an unknown template is the blank one', () => {
  expect(createInfiniteCanvasTemplate('unknown')).toEqual({ nodes: [], edges: [] });
});
