/*
 * Deletes finished pictures from the page and its history through a scripted bridge. A deletion
 * has two steps, first a request that puts a target in the store and then a confirmation with the
 * chosen scope. Deleting for good makes the confirmation call the bridge twice, first to remove
 * and then to purge. The tests look at the page after success, after a failure between those
 * calls, and with a result that has no id.
 */
import { expect, test, vi } from 'vitest';
import type { LensmoraApi } from '../../../bridge/createLensmoraApi.ts';
import type { ImageGenerationJob } from '../../../shared/records/generation.ts';
import { buildImageGenerationRequest } from '../../../renderer/workspaces/deriveImageWorkspace.ts';
import { createImage, createJob, openTestPage } from '../../doubles/openTestPage.ts';

/** A page with one finished job in the history and its picture among the results. */
async function openWorks(script: Parameters<typeof openTestPage>[0] = {}) {
  // The bridge returns this very array, so a job pushed later is part of the next listing as well.
  // The job can be built only after the catalogues have loaded, because its request is derived
  // from the store.
  const history: ImageGenerationJob[] = [];
  const opened = openTestPage({ listHistory: async () => history, ...script });
  const { store, deletion } = opened.page;
  await vi.waitUntil(() => store.get().areImageCataloguesLoaded);
  const job = createJob(buildImageGenerationRequest(store.get(), createImage()));
  history.push(job);
  store.set({ historyJobs: history, imageResults: job.results });
  return { store, deletion, job };
}

test('a job that is deleted for good leaves no dead pictures on the page', async () => {
  const { store, deletion, job } = await openWorks({
    trashHistoryJob: async () => {},
    deleteHistoryJobForever: async () => {},
  });
  // Sets the target that the confirmation works on, so it has to come first.
  deletion.confirmHistoryJobTrash(job.id);
  await deletion.confirmResultDeletion({ scope: 'history', purgeFromRecycleBin: true });
  expect(store.get()).toMatchObject({ imageResults: [], deleteTarget: null });
});

test('a deletion that fails halfway keeps the question and the picture', async () => {
  const { store, deletion, job } = await openWorks({
    deleteHistoryResult: async () => ({ removed: true, movedToTrash: false }),
    deleteHistoryResultForever: async () => {
      throw new Error('云端暂时无法连接。');
    },
  });
  deletion.requestImageDeletion(job.results[0]!, job.id);
  const choice = { scope: 'history', purgeFromRecycleBin: true } as const;
  // The error is passed on to the caller besides being shown as a toast. The target stays in the
  // store, so the same question can be confirmed again.
  await expect(deletion.confirmResultDeletion(choice)).rejects.toThrow('云端暂时无法连接。');
  expect(store.get()).toMatchObject({
    imageResults: job.results,
    deleteTarget: { jobId: job.id },
    toast: { text: '删除未完成：云端暂时无法连接。', tone: 'error' },
  });
});

test('a picture that the page has held since before results had ids is deleted for good, too', async () => {
  const deleteHistoryResultForever = vi
    .fn<LensmoraApi['deleteHistoryResultForever']>()
    .mockResolvedValue({ changed: true });
  const { deletion, job } = await openWorks({
    deleteHistoryResult: async () => ({
      removed: true,
      movedToTrash: false,
      trashedResult: { resultId: 'A' } as never,
    }),
    deleteHistoryResultForever,
  });
  const [result] = job.results;
  // Without its own id the picture cannot be named to the second call. The id from the first
  // answer has to be used there, together with the job's.
  deletion.requestImageDeletion({ ...result!, resultId: undefined as never }, job.id);
  await deletion.confirmResultDeletion({ scope: 'history', purgeFromRecycleBin: true });
  expect(deleteHistoryResultForever).toHaveBeenCalledWith({ jobId: job.id, resultId: 'A' });
});
