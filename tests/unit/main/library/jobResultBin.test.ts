/*
 * Takes single results of a stored job out, brings them back and deletes them for good, and checks
 * what the job and the bin hold afterwards. The image tests start from openWithResults, which
 * stores one job of the user ann and returns short functions bound to it. Results carry one-letter
 * IDs, so a joined string such as "ACD" shows at once which ones are left and in what order. The
 * last test stores video jobs itself, because their results are removed by path and do not go into
 * the bin one by one.
 */
import { expect, test } from 'vitest';
import type { ImageGenerationJob } from '../../../../shared/records/generation.ts';
import { createImageJob, createImageResults, createVideoJob, openMemoryLibrary } from './testLibrary.ts';

async function openWithResults(...resultIds: string[]) {
  const database = await openMemoryLibrary();
  await database.upsertJob(createImageJob('job', { results: createImageResults(...resultIds) }));
  // Counting starts after the job is stored, so a later count of 1 means one write by the deletion
  // itself.
  database.writeCount = 0;
  return {
    database,
    remove: (resultId: string) =>
      database.deleteJobResult('ann', { jobId: 'job', resultId, resultPath: `/works/${resultId}.png` }),
    restore: (resultId: string) => database.restoreJobResult('ann', { jobId: 'job', resultId }),
    purge: (resultId: string) => database.deleteJobResultForever('ann', { jobId: 'job', resultId }),
    // Joins the IDs in stored order: A, B, C and D read "ABCD", and "AC" once B and D are removed.
    readResults: () =>
      (database.getJobForUser('job', 'ann') as ImageGenerationJob).results.map(({ resultId }) => resultId).join(''),
    // Works because the library holds a single job: listJobs leaves binned jobs out, so an empty
    // list means that this one is in the bin. A job deleted for good would look the same here.
    isInBin: () => database.listJobs('ann').length === 0,
  };
}

// The string is walked letter by letter. With "DB", D returns while B is still away and has to
// land behind C, and B must then find its way between A and C.
test.each(['BD', 'DB'])('results come back to their places in any order (%s)', async (order) => {
  const { remove, restore, readResults } = await openWithResults('A', 'B', 'C', 'D');
  await remove('B');
  await remove('D');
  expect(readResults()).toBe('AC');
  for (const resultId of order) await restore(resultId);
  expect(readResults()).toBe('ABCD');
});

test('a result comes back to its place after another one has gone for good', async () => {
  const { remove, restore, purge, readResults } = await openWithResults('A', 'B', 'C', 'D');
  await remove('B');
  await remove('C');
  // A place kept as a bare index would break here. C stood at index 2 of ABCD, but once B is gone
  // for good, inserting at 2 into AD would give ADC instead of ACD.
  await purge('B');
  await restore('C');
  expect(readResults()).toBe('ACD');
});

test('a job goes into the bin with its last result, in one write, and comes out with it', async () => {
  const { database, remove, restore, isInBin } = await openWithResults('A');
  // autoTrashedJob marks the binned result whose removal emptied the job and took it along.
  expect(await remove('A')).toMatchObject({
    removed: true,
    movedToTrash: true,
    trashedResult: { autoTrashedJob: true },
  });
  // Result and job move in the same write, so there is no stored state in which the job is empty
  // but still outside the bin.
  expect([database.writeCount, isInBin()]).toEqual([1, true]);
  // A repeated removal changes nothing and writes nothing, yet it still answers with the entry
  // that is already in the bin.
  const again = await remove('A');
  expect(again).toMatchObject({ removed: false, movedToTrash: true, trashedResult: { resultId: 'A' } });
  expect(database.writeCount).toBe(1);
  expect(await restore('A')).toMatchObject({ changed: true, job: { results: [{ resultId: 'A' }] } });
  expect(isInBin()).toBe(false);
});

test('a job comes out of the bin with any result, also when the one that took it along is gone for good', async () => {
  const { remove, restore, purge, isInBin } = await openWithResults('A', 'B');
  await remove('A');
  await remove('B');
  // B was removed last, so B is the result that took the job along. With B gone, A must still be
  // able to bring the job back.
  await purge('B');
  await restore('A');
  expect(isInBin()).toBe(false);
});

test('a job binned by hand stays there when a result is restored', async () => {
  const { database, remove, restore, isInBin } = await openWithResults('A', 'B');
  await remove('A');
  await remove('B');
  await restore('A');
  expect(isInBin()).toBe(false);
  // The job holds A again, so this time the user's own action bins it, not the loss of a last
  // result. Restoring B must not undo that.
  await database.trashJob('job', 'ann');
  await restore('B');
  expect(isInBin()).toBe(true);
});

test('a job is gone with its last result in the bin', async () => {
  const { database, remove, purge } = await openWithResults('A', 'B');
  await remove('A');
  await remove('B');
  // B is still in the bin at this point, so the job lives on, without results of its own, and is
  // part of the answer.
  expect(await purge('A')).toMatchObject({ changed: true, job: { id: 'job' }, trashedResult: { resultId: 'A' } });
  const last = await purge('B');
  expect(last).toMatchObject({ changed: true, trashedResult: { resultId: 'B' } });
  // With no result left anywhere the job itself is deleted: the answer has no job property, and
  // the list of binned jobs is empty too.
  expect(last).not.toHaveProperty('job');
  expect(database.listTrashedJobs('ann')).toEqual([]);
});

test('the cloud side of a deletion is kept with its result', async () => {
  const { database } = await openWithResults('A', 'B');
  const request = { jobId: 'job', resultId: 'A' };
  await database.deleteJobResult(
    'ann',
    { ...request, resultPath: '/works/A.png' },
    { cloudState: 'trashed', sha256: 'f' },
  );
  // The update is merged into the kept entry: sha256 is not named here and must survive, while
  // cloudState changes from trashed to failed.
  await database.updateTrashedJobResultCloudState('ann', request, { cloudState: 'failed', cloudError: 'offline' });
  expect(database.getTrashedJobResult('ann', request)).toMatchObject({
    cloudState: 'failed',
    cloudError: 'offline',
    sha256: 'f',
  });
  // Entries belong to a user, so the same request under another user finds nothing.
  expect(database.getTrashedJobResult('bob', request)).toBeNull();
});

test('video results are removed by their path, for good', async () => {
  const database = await openMemoryLibrary();
  // The path /a.mp4 occurs twice on purpose: one removal takes both, which leaves one of the three
  // results.
  await database.upsertJob(createVideoJob('job', ['/a.mp4', '/b.mp4', '/a.mp4']));
  const remove = (resultPath: string) => database.deleteJobResult('ann', { jobId: 'job', resultPath });
  await expect(remove(' ')).rejects.toThrow('结果路径不能为空。');
  expect(await remove('/a.mp4')).toMatchObject({ removed: true, movedToTrash: false, job: { results: [{}] } });
  expect(await remove('/a.mp4')).toMatchObject({ removed: false, movedToTrash: false });
  // Taking the last video bins the whole job with an empty result list, so there is no single
  // result to restore.
  expect(await remove('/b.mp4')).toMatchObject({ removed: true, movedToTrash: true });
  expect(database.listTrashedJobs('ann')).toMatchObject([{ wholeJobTrashed: true, results: [] }]);

  // This stored job has no mediaType, so the request has to say that it is about a video.
  await database.upsertJob({ ...createVideoJob('old', ['/a.mp4', '/b.mp4']), mediaType: undefined } as never);
  const request = { jobId: 'old', resultPath: '/a.mp4', mediaType: 'video' } as const;
  expect(await database.deleteJobResult('ann', request)).toMatchObject({ removed: true, job: { results: [{}] } });
});
