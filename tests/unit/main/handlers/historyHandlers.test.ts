/*
 * Checks that listing the history still answers when the library cannot be stored, by running the
 * list handler on an in-memory library whose writes are refused.
 */
import { expect, test, vi } from 'vitest';
import { createHistoryHandlers, type HistoryDependencies } from '../../../../main/handlers/historyHandlers.ts';
import type { RequestContext } from '../../../../main/handlers/IpcHandlers.ts';
import { createImageJob, openMemoryLibrary } from '../library/testLibrary.ts';

test('a full disk does not hide the history', async () => {
  const database = await openMemoryLibrary();
  await database.upsertJob(createImageJob('old', { userId: '' }));
  // Set after the job is stored, so that only writes from here on can fail.
  vi.spyOn(database, 'persistSnapshot').mockRejectedValue(new Error('no space left on device'));
  const cloudWork = { resumePendingCloudJobs: () => {} };
  const handlers = createHistoryHandlers({ database, cloudWork } as unknown as HistoryDependencies);
  expect(await handlers['history:list']({ userId: 'ann' } as RequestContext)).toMatchObject([{ id: 'old' }]);
});
