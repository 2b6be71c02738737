/*
 * Follows queue entries through parsing and then upgradeWorkspace to the verdict of
 * judgeQueueItem. Entries that carry traces of an earlier run but no order are closed as completed
 * or failed, so that they are not taken for fresh drafts; entries with an order keep their place
 * in the queue.
 */
import { expect, test } from 'vitest';
import { parseGenerationWorkspace } from '../../../../renderer/page/generationWorkspaceText.ts';
import { upgradeWorkspace } from '../../../../renderer/page/upgradeWorkspace.ts';
import { judgeQueueItem } from '../../../../renderer/works/judgeQueueItem.ts';

/**
 * Compared as stored text, so it must stay exactly as it is, punctuation included.
 */
const interrupted = '软件关闭时本项仍在运行；请先在历史作品确认最终结果，再决定是否重试。';
const order = { key: 'a', price: 6 };

// A completion time, an error with an attempt, or a job id each show that a draft has run before.
// With a completion time, two results make it completed and an error makes it failed. A draft with
// an order and editedFrom stays a draft.
test.for<[string, object, string, string]>([
  ['a draft', { status: 'draft' }, 'draft', 'undecided'],
  ['one that waited for its turn', { status: 'queued' }, 'queued', 'due'],
  ['a running one', { status: 'running' }, 'failed', 'over'],
  ['one that ran when an earlier app ended', { status: 'failed', errorMessage: interrupted }, 'failed', 'over'],
  ['a draft that lacked credits', { status: 'draft', errorMessage: '积分不足', attempt: 1 }, 'failed', 'over'],
  ['a finished one, open for adjusting', { status: 'draft', completedAt: '1', resultCount: 2 }, 'completed', 'over'],
  ['a failed one, open for adjusting', { status: 'draft', completedAt: '1', errorMessage: '超时' }, 'failed', 'over'],
  ['one that was being made, open for adjusting', { status: 'draft', jobId: 'in the bin' }, 'failed', 'over'],
  ['a running one of this version', { status: 'running', order }, 'queued', 'due'],
  ['one of this version, open for adjusting', { status: 'draft', order, editedFrom: 'queued' }, 'draft', 'undecided'],
])('nothing that is stored becomes an order: %s', ([, item, status, fate]) => {
  const queue = [{ id: 'a', ...item, snapshot: { sourceImage: null, referenceImages: [] } }];
  const text = JSON.stringify({ version: 1, savedAt: '', image: { queue }, video: { queue } });
  // The upgrade works on the parsed workspace, after the parser has already dealt with running
  // entries.
  const { image, video } = upgradeWorkspace(parseGenerationWorkspace(text, String)!);
  const items = [...image.queue, ...video.queue];
  expect(items.map((entry) => [entry.status, judgeQueueItem(entry, undefined)])).toEqual([
    [status, fate],
    [status, fate],
  ]);
});
