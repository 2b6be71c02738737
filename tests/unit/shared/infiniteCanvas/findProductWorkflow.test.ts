/*
 * Cuts a canvas down to the part that one product image runs through. The queue holding the image
 * decides which nodes stay; nodes that feed a kept node stay too, and so does one without any
 * edges. The paths of the queued images must be gone from what is left.
 */
import { expect, test } from 'vitest';
import { findProductWorkflow } from '../../../../shared/infiniteCanvas/findProductWorkflow.ts';
import { makeEdge, makeNode } from '../../renderer/infinite-canvas/graph.ts';

const workflow = {
  nodes: [
    makeNode('cups', 'imageQueue', { queueImagePaths: ['cup', 'mug'], selectedQueueImagePaths: ['cup'] }),
    makeNode('lamps', 'imageQueue', { queueImagePaths: ['lamp'] }),
    makeNode('empty', 'imageQueue'),
    makeNode('cupScene', 'productShot'),
    makeNode('lampScene', 'productShot'),
    makeNode('anyScene', 'productShot'),
    makeNode('both', 'collection'),
    makeNode('lampText', 'promptExtract'),
    makeNode('banner', 'textToImage'),
  ],
  edges: [
    makeEdge('cups.image > cupScene.sourceImage'),
    makeEdge('lamps.image > lampScene.sourceImage'),
    makeEdge('empty.image > anyScene.sourceImage'),
    makeEdge('cupScene.image > both.items'),
    makeEdge('lampScene.image > both.items'),
    makeEdge('lamps.image > lampText.sourceImage'),
    makeEdge('lampText.prompt > cupScene.prompt', 'prompt'),
  ],
};

// `mug` counts although it is not selected, and `vase`, which no queue holds, goes to the empty
// queue. `lampText` stays for the cup because its prompt feeds `cupScene`, even though its own
// queue is cut away.
test.each([
  ['cup', ['cups', 'cupScene', 'both', 'lampText', 'banner']],
  ['mug', ['cups', 'cupScene', 'both', 'lampText', 'banner']],
  ['lamp', ['lamps', 'lampScene', 'both', 'lampText', 'banner']],
  ['vase', ['empty', 'anyScene', 'banner']],
])('the %s goes through %o, and the run keeps no word of the others', (path, ids) => {
  const part = findProductWorkflow(workflow, { sourcePath: path, originalPath: `/photos/${path}` });
  expect(part.nodes.map(({ id }) => id)).toEqual(ids);
  expect(part.edges.every(({ fromNodeId, toNodeId }) => ids.includes(fromNodeId) && ids.includes(toNodeId))).toBe(true);
  // The quotes in the pattern keep ids such as `cups` from matching.
  expect(JSON.stringify(part)).not.toMatch(/"(cup|mug|lamp)"/);
});
