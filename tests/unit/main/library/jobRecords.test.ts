/*
 * Covers how generation jobs are stored, listed, trashed and deleted. Jobs are written through an
 * in-memory library and read back through its different lists, which differ on purpose in order
 * and in whether they include the bin. Ownership is checked on reads and changes alike. The last
 * test damages a stored payload to show which reads may pass over it and which must fail.
 */
import { expect, test, vi } from 'vitest';
import type { GenerationJob } from '../../../../shared/records/generation.ts';
import { createImageJob, createImageResults, createVideoJob, openMemoryLibrary } from './testLibrary.ts';

const ids = (jobs: GenerationJob[]) => jobs.map(({ id }) => id);
const at = (day: number) => ({ createdAt: `2025-03-0${day}T08:00:00.000Z` });

test('a stored job reads back with everything it carried', async () => {
  const database = await openMemoryLibrary();
  const video = createVideoJob('video', ['/works/a.mp4']);
  await database.upsertJob(video);
  expect(database.getJobForUser('video', 'ann')).toStrictEqual(video);

  // Fields the library does not know have to survive storing, reading and a later update, or
  // saving a job again would lose data.
  const recovered = { ...createImageJob('old'), browserRecoveredMetadata: { warning: 'kept' }, unknown: [1] };
  await database.upsertJob(recovered);
  await database.updateJobForUser({ ...database.getJobForUser('old', 'ann')!, status: 'failed' }, 'ann');
  expect(database.getJobForUser('old', 'ann')).toStrictEqual({ ...recovered, status: 'failed' });
});

test('every image result has an id of its own, the same on every read', async () => {
  const database = await openMemoryLibrary();
  // The ids are made unique across live and trashed results in turn: the first `r1` stays, the
  // second becomes `r1-2`, the blank one gets a `legacy-` id and the trashed one becomes `r1-3`.
  // The second read has to give the same ids, so the one for the blank cannot be random on each
  // read.
  const [first, second, third] = createImageResults('r1', 'r1', ' ');
  const trashed = { resultId: 'r1', result: first!, originalIndex: 3, deletedAt: '2025' };
  const job = createImageJob('a', { results: [first!, second!, third!], trashedResults: [trashed] });
  await database.upsertJob({ ...job, mediaType: undefined } as never);
  const read = database.getJobForUser('a', 'ann');
  expect(read).toMatchObject({
    mediaType: 'image',
    results: [{ resultId: 'r1' }, { resultId: 'r1-2' }, { resultId: expect.stringMatching(/^legacy-[\da-f]{32}$/) }],
    trashedResults: [{ resultId: 'r1-3', result: { resultId: 'r1-3' } }],
  });
  expect(database.getJobForUser('a', 'ann')).toEqual(read);
});

test('a job belongs to one user, and a deleted one stays deleted', async () => {
  const database = await openMemoryLibrary();
  const job = createImageJob('a');
  await database.upsertJob(job);
  expect(database.getJobForUser('a', 'bob')).toBeNull();
  expect(await database.updateJobForUser(job, 'bob')).toBe(false);
  // A job without an owner in its data must not be a way for bob to take over ann's stored job.
  expect(await database.updateJobForUser({ ...job, userId: '' }, 'bob')).toBe(false);
  await database.deleteJobForever('a', 'bob');
  expect(database.jobBelongsToUser('a', 'ann')).toBe(true);

  await database.deleteJobForever('a', 'ann');
  // An update never inserts, so a result that comes in late cannot revive a job deleted forever.
  expect(await database.updateJobForUser(job, 'ann')).toBe(false);
  expect(database.listAllStoredJobs('ann')).toEqual([]);
});

test('the history lists live jobs, newest first', async () => {
  const database = await openMemoryLibrary();
  for (const day of [2, 3, 1]) await database.upsertJob(createImageJob(String(day), at(day)));
  expect(ids(database.listJobs('ann'))).toEqual(['3', '2', '1']);
  // A missing, zero or negative limit means no limit, and a fraction is cut: 2.7 gives two jobs.
  expect([undefined, 0, -1, 2.7].map((limit) => database.listJobs('ann', limit).length)).toEqual([3, 3, 3, 2]);
  await database.trashJob('3', 'ann');
  expect(ids(database.listJobs('ann'))).toEqual(['2', '1']);
  expect(ids(database.listAllStoredJobs('ann'))).toEqual(['3', '2', '1']);
  // This list runs from the oldest to the newest and, unlike the history, includes job 3 from the
  // bin.
  expect(ids(database.listImageJobsForDedup('ann'))).toEqual(['1', '2', '3']);
});

test('a copy of a photo is needed until its work has come, and by works that do not know the photo', async () => {
  const database = await openMemoryLibrary();
  const request = { ...createImageJob('').request, sourceDerivative: { sourceImagePath: '/photos/cup.png' } } as never;
  await database.upsertJob(createImageJob('old', { sourceImagePath: '/copies/old.png' }));
  await database.upsertJob(createImageJob('made', { sourceImagePath: '/copies/made.png', request }));
  await database.upsertJob(createImageJob('failed', { sourceImagePath: '/copies/a.png', request, status: 'failed' }));
  // The copy for `made` can go, as its work has come and the request names the original photo. The
  // failed job may still need its copy, and `old` knows no original. Sorting here leaves the order
  // of the answer open.
  expect(database.listNeededSources().toSorted()).toEqual(['/copies/a.png', '/copies/old.png']);
});

test('the bin lists whole jobs and jobs with deleted results by their newest deletion', async () => {
  const database = await openMemoryLibrary();
  const [result] = createImageResults('r');
  const trashedAt = (deletedAt: string) => ({
    trashedResults: [{ resultId: 'r', result: result!, originalIndex: 0, deletedAt }],
  });
  await database.upsertJob(createImageJob('live'));
  await database.upsertJob(createImageJob('some results', trashedAt('2025-01-01')));
  await database.upsertJob(createImageJob('both', trashedAt('2024-01-01')));
  await database.upsertJob(createVideoJob('whole', []));
  await database.trashJob('both', 'ann');
  await database.trashJob('whole', 'ann');
  expect(database.listTrashedJobs('ann').map(({ id, wholeJobTrashed }) => [id, wholeJobTrashed])).toEqual([
    ['whole', true],
    ['some results', false],
    ['both', true],
  ]);
  // A limit of 1.5 is cut to one entry.
  expect(database.listTrashedJobs('ann', 1.5)).toHaveLength(1);
});

test('unfinished jobs count as unsettled wherever they are', async () => {
  const database = await openMemoryLibrary();
  await database.upsertJob(createImageJob('done'));
  await database.upsertJob(createImageJob('queued', { status: 'queued' }));
  await database.upsertJob({ ...createVideoJob('video', []), status: 'running' });
  await database.trashJob('queued', 'ann');
  expect(ids(database.listPendingImageJobs('ann'))).toEqual(['queued']);
  expect(ids(database.listPendingVideoJobs('ann'))).toEqual(['video']);
  // One unfinished job among the keys is enough, and being in the bin does not settle it:
  // `key-queued` belongs to a trashed job. An empty set gives false.
  const isUnsettled = (...keys: string[]) => database.hasUnsettledJobForIdempotencyKeys('ann', new Set(keys));
  expect([isUnsettled(), isUnsettled('key-done'), isUnsettled('key-done', 'key-queued')]).toEqual([false, false, true]);
});

test('a job that cannot be read hides no other, and never lets one be paid again', async () => {
  const report = vi.spyOn(console, 'warn').mockReturnValue();
  const database = await openMemoryLibrary();
  for (const id of ['broken', 'sound', 'binned']) await database.upsertJob(createImageJob(id));
  await database.trashJob('binned', 'ann');
  // The payload is damaged directly in the table, since storing a job through the library would
  // write valid JSON.
  database.run("UPDATE product_jobs SET payload_json = '{' WHERE id = 'broken'");
  expect(ids(database.listJobs('ann'))).toEqual(['sound']);
  // The answer keeps the places of the requested ids, with null for the unreadable job.
  expect(database.findJobs(['broken', 'sound'], 'ann')).toMatchObject([null, { id: 'sound' }]);
  await database.trashJob('broken', 'ann');
  expect(ids(database.listTrashedJobs('ann'))).toEqual(['binned']);
  // Several reads met the broken job, yet it is reported once.
  expect(report).toHaveBeenCalledOnce();
  // Here skipping would be harmful: a job missing from the comparison would look as if it had
  // never been made, and could be paid for again. So this list throws instead.
  expect(() => database.listImageJobsForDedup('ann')).toThrow('JSON');
  // Trashing the job left its unreadable text as it was, so nothing that might still be recovered
  // is overwritten.
  expect(database.rows("SELECT payload_json FROM product_jobs WHERE id = 'broken'")).toEqual([{ payload_json: '{' }]);
  report.mockRestore();
});
