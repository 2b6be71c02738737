/*
 * Follows queue entries from the stored text through parsing to the verdict of judgeQueueItem.
 * Both the status and the verdict are checked, since an entry's status alone does not show what
 * the queue will do with it.
 */
import { expect, test } from 'vitest';
import { parseGenerationWorkspace } from '../../../../renderer/page/generationWorkspaceText.ts';
import { judgeQueueItem } from '../../../../renderer/works/judgeQueueItem.ts';

const order = { key: 'a', price: 6 };

// The order on record makes the difference for a running entry: with it the entry goes back to
// queued and is due, without it the entry has failed and is over.
test.for<[string, object, string, string]>([
  ['a draft', { status: 'draft' }, 'draft', 'undecided'],
  ['one that waited for its turn', { status: 'queued' }, 'queued', 'due'],
  ['a running one', { status: 'running' }, 'failed', 'over'],
  ['a running one whose order is on record', { status: 'running', order }, 'queued', 'due'],
  ['one that is open for adjusting', { status: 'draft', order, editedFrom: 'queued' }, 'draft', 'undecided'],
])('nothing that is stored becomes an order: %s', ([, item, status, fate]) => {
  const queue = [{ id: 'a', ...item, snapshot: { sourceImage: null, referenceImages: [] } }];
  const text = JSON.stringify({ version: 1, savedAt: '', image: { queue }, video: { queue } });
  const { image, video } = parseGenerationWorkspace(text, String)!;
  const items = [...image.queue, ...video.queue];
  expect(items.map((entry) => [entry.status, judgeQueueItem(entry, undefined)])).toEqual([
    [status, fate],
    [status, fate],
  ]);
});
