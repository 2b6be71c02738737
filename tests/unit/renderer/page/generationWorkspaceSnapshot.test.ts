/*
 * Parses stored workspaces whose queue entries were left in various states and checks the status
 * they come back with. An entry that had finished or was running must not return as a draft or as
 * running.
 */
import { expect, test } from 'vitest';
import { parseGenerationWorkspace } from '../../../../renderer/page/generationWorkspaceSnapshot.ts';

test.for([
  ['a draft', { status: 'draft' }, 'draft'],
  [
    'a finished entry that was open for adjusting',
    { status: 'draft', completedAt: '2026', resultCount: 2 },
    'completed',
  ],
  ['a failed one', { status: 'draft', completedAt: '2026', resultCount: 0, errorMessage: '超时' }, 'failed'],
  ['a running one', { status: 'running' }, 'failed'],
])('%s comes back so that nothing is ordered twice', ([, item, status]) => {
  // The same entry lies in both queues, because images and videos must follow the same rule.
  const queue = [{ ...(item as object), snapshot: { sourceImage: null, referenceImages: [] } }];
  const text = JSON.stringify({ version: 1, savedAt: '', image: { queue }, video: { queue } });
  const { image, video } = parseGenerationWorkspace(text, String)!;
  expect([...image.queue, ...video.queue].map((entry) => entry.status)).toEqual([status, status]);
});
