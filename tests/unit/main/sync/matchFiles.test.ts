/*
 * Checks that photos whose files have vanished get their digests back from the agreed state of the
 * queue, and only when the agreed queue is as long as the one here.
 */
import { expect, test } from 'vitest';
import { matchQueuePhotos } from '../../../../main/sync/matchFiles.ts';
import { describeParts } from '../../../../main/sync/recordParts.ts';

const createCanvas = (queueImagePaths: string[]): object => ({
  project: { workflowNodes: [{ id: 'queue', kind: 'imageQueue', queueImagePaths }] },
});
const asset = (digest: string): string => `cloud-asset://content-${digest}`;

test.each([
  ['are known by what both sides agreed on', ['a', 'b', 'c'], { '/1.png': 'a', '/3.png': 'c' }],
  ['stay unknown when one was added since', ['a', 'b'], {}],
])('photos that vanished from a queue %s', (_name, agreed, digests) => {
  const own = {
    payload: createCanvas(['/1.png', '/2.png', '/3.png']),
    canonicalPayload: createCanvas(['local-only://1.png', asset('b'), 'local-only://3.png']),
    unknownFiles: ['/1.png', '/3.png'],
  };
  const agreedParts = describeParts('canvas_project', createCanvas(agreed.map(asset)));
  // The digests come in reverse, so their order can't say which photo is which; that has to come
  // from the agreed parts.
  const matches = matchQueuePhotos(own as never, agreedParts, agreed.toReversed());
  expect(Object.fromEntries(matches)).toEqual(digests);
});
