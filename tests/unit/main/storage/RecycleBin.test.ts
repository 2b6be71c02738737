/*
 * Tries the bin on single results and whole jobs, with a memory library, real files in test
 * folders and a cloud that answers by script. openBin sets up each case and hands out probes: the
 * cloud calls so far, whether a file exists, the bin entry of result A and the sync entity. Moving
 * a result into the bin succeeds whatever the cloud says. A restore or a final deletion needs the
 * cloud's consent first, and without it the file stays and the error is passed on.
 */
import { access, readFile, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { CanvasAssetService } from '../../../../main/canvas/assets/CanvasAssetService.ts';
import { RecycleBin } from '../../../../main/storage/RecycleBin.ts';
import { hashFileIfPresent } from '../../../../shared/node/hashFileIfPresent.ts';
import type { ImageGenerationResult } from '../../../../shared/records/generation.ts';
import type { CloudSyncEntity } from '../../../../shared/records/library.ts';
import { createQueueItem } from '../library/canvasRecords.ts';
import { createImageJob, createTestFolder, openMemoryLibrary } from '../library/testLibrary.ts';

/**
 * Links the local job to the cloud item. Its revision starts at 1, so that the 7 in a scripted
 * answer can be told from it.
 */
const entity: CloudSyncEntity = {
  userId: 'ann',
  kind: 'history_job',
  localId: 'job',
  cloudItemId: 'item',
  revision: 1,
  contentHash: '',
  assetRefs: [],
  status: 'synced',
};
const request = { jobId: 'job', resultId: 'A' };

/** One synchronised job with the results A and B, over a cloud library that answers as scripted. */
async function openBin(cloudAnswer: () => string, { isSynced = true } = {}) {
  const folder = await createTestFolder();
  const [pathA, pathB] = [join(folder, 'A.png'), join(folder, 'B.png')] as const;
  // Each file holds its own path as content, so the two have different digests.
  await Promise.all([pathA, pathB].map((path) => writeFile(path, path)));
  const results = [
    { resultId: 'A', imagePath: pathA },
    { resultId: 'B', imagePath: pathB },
  ] as never;
  const database = await openMemoryLibrary();
  await database.upsertJob(createImageJob('job', { results }));
  if (isSynced) await database.upsertCloudSyncEntity(entity);
  const calls: string[] = [];
  // The name is noted before cloudAnswer runs, so a call that fails is counted too. cloudAnswer
  // runs anew on each call, which lets a test change the answer between steps.
  const answer = (name: string) => async () => {
    calls.push(name);
    return { status: cloudAnswer(), itemRevision: 7 };
  };
  const cloudLibrary = {
    trashCloudLibraryResultAsset: answer('trash'),
    restoreCloudLibraryResultAsset: answer('restore'),
    purgeCloudLibraryResultAsset: answer('purge'),
    // Gives no result back, but still runs cloudAnswer, so this call fails as well while the cloud
    // is offline.
    purgeCloudLibraryItem: () => answer('purge item')().then(() => undefined),
  };
  const cloudFiles = {
    findFile: async (sha256: string) => (sha256 === 'unknown' ? undefined : pathB),
    // Stricter than findFile: the digest 'copied' leads findFile to B.png but finds nothing here,
    // which sets a file that merely has the same content apart from the picture of a work.
    findWork: (_userId: string, sha256: string) => (sha256 === 'known' ? pathB : undefined),
    hasFile: async (path: string) => (await hashFileIfPresent(path)) !== undefined,
    findDigest: hashFileIfPresent,
    // Only a path is made up, such as /cache/item/asset.png; no file is written there.
    ensureCachedAsset: async (_userId: string, itemId: string, { id }: { id: string }) => `/cache/${itemId}/${id}.png`,
  };
  const bin = new RecycleBin(folder, database, cloudLibrary, cloudFiles, new CanvasAssetService(folder));
  const exists = (path: string) =>
    access(path).then(
      () => true,
      () => false,
    );
  const readEntry = () => database.getTrashedJobResult('ann', request);
  const readEntity = () => database.getCloudSyncEntity('ann', 'history_job', 'job');
  const trash = (resultId: string, resultPath: string) =>
    bin.trashResult('ann', { jobId: 'job', resultId, resultPath });
  return { bin, database, calls, pathA, pathB, exists, readEntry, readEntity, trash };
}

/**
 * As it returns never, it fits wherever a status is expected. Thrown inside the async answer, the
 * error reaches the bin as a rejection.
 */
const offline = (): never => {
  throw new Error('云端连接已断开。');
};

test.each([
  ['moved in the cloud too', () => 'trashed', { cloudState: 'trashed', cloudItemId: 'item' }],
  ['unknown to the cloud', () => 'missing', { cloudState: 'not-synced' }],
  ['while the cloud is out of reach', offline, { cloudState: 'failed', cloudError: '云端连接已断开。' }],
])('a result always moves into the bin: %s', async (_case, cloudAnswer, outcome) => {
  const { trash, pathA, readEntry } = await openBin(cloudAnswer);
  expect(await trash('A', pathA)).toMatchObject({ removed: true, movedToTrash: false });
  expect(readEntry()).toMatchObject(outcome);
});

test('the cloud is asked only about files that it can know', async () => {
  // Without a sync entity the cloud is not asked, so the offline answer does no harm and the entry
  // says 'not-synced'.
  const unsynced = await openBin(offline, { isSynced: false });
  await unsynced.trash('A', unsynced.pathA);
  expect(unsynced.readEntry()).toMatchObject({ cloudState: 'not-synced' });

  const { trash, calls, readEntry, database } = await openBin(offline);
  // The job now names a file that does not exist. No checksum can be read from it, so the entry is
  // marked as failed without a call to the cloud.
  await database.upsertJob(createImageJob('job', { results: [{ resultId: 'A', imagePath: '/gone.png' }] as never }));
  await trash('A', '/gone.png');
  expect(readEntry()).toMatchObject({
    cloudState: 'failed',
    cloudError: '无法读取本地图片校验值，云端文件尚未移入回收站。',
  });
  expect([...unsynced.calls, ...calls]).toEqual([]);
});

test('a result comes back only when the cloud has it back', async () => {
  let cloudAnswer: () => string = () => 'trashed';
  const { bin, trash, pathA, readEntry, readEntity } = await openBin(() => cloudAnswer());
  await trash('A', pathA);
  // The failed restore has to leave the result in the bin with the error noted, so that the second
  // attempt below can still succeed.
  cloudAnswer = offline;
  await expect(bin.restoreResult('ann', request)).rejects.toThrow('云端连接已断开。');
  expect(readEntry()).toMatchObject({ cloudState: 'failed', cloudError: '云端连接已断开。' });
  cloudAnswer = () => 'restored';
  expect(await bin.restoreResult('ann', request)).toMatchObject({ changed: true, job: { results: [{}, {}] } });
  // The entity takes over the revision from the cloud's answer, in place of its former 1.
  expect(readEntity()?.revision).toBe(7);
});

test('a result is gone for good only when the cloud says so; the last one takes the job along', async () => {
  let cloudAnswer = 'trashed';
  const { bin, trash, calls, exists, pathA, pathB, readEntry, readEntity, database } = await openBin(() => cloudAnswer);
  await trash('A', pathA);
  await trash('B', pathB);
  // The cloud answers the purge with 'trashed' instead of 'purged'. That is no consent, so the
  // file stays and the entry turns to 'failed'.
  await expect(bin.deleteResultForever('ann', request)).rejects.toThrow('云端未确认图片已永久删除');
  expect([await exists(pathA), readEntry()?.cloudState]).toEqual([true, 'failed']);

  cloudAnswer = 'purged';
  const deletion = await bin.deleteResultForever('ann', request);
  expect(deletion).toMatchObject({ changed: true, cloudDeleted: true, localFileDeleted: true, job: { id: 'job' } });
  // B is still in the bin and belongs to the same cloud item, so the item as a whole must not be
  // purged yet.
  expect([await exists(pathA), calls.includes('purge item')]).toEqual([false, false]);
  // With B the last result goes: the answer holds no job, the cloud item is purged, and both the
  // job and its sync entity leave the library.
  expect(await bin.deleteResultForever('ann', { jobId: 'job', resultId: 'B' })).not.toHaveProperty('job');
  expect(calls.at(-1)).toBe('purge item');
  expect([database.getJobForUser('job', 'ann'), readEntity()]).toEqual([null, null]);
});

test('what is still shown is deleted for good in one step, also when a sync brings it back meanwhile', async () => {
  // Runs in the middle of each cloud call. At first it throws, as if the line were down; later it
  // takes the result out of the bin while the deletion waits for the cloud.
  let duringDeletion = (): unknown => offline();
  const { bin, database, exists, pathA, readEntry } = await openBin(() => {
    void duringDeletion();
    return 'purged';
  });
  // The result was not in the bin before. After the failure it is, so the user can try again from
  // there.
  await expect(bin.deleteResultForever('ann', request)).rejects.toThrow('云端连接已断开。');
  expect([await exists(pathA), readEntry()?.resultId]).toEqual([true, 'A']);

  // When the cloud has answered, the result is among the shown ones again. The deletion must still
  // remove it there, or one whose file is gone would stay; only B is left.
  duringDeletion = () => database.restoreJobResult('ann', request);
  expect(await bin.deleteResultForever('ann', request)).toMatchObject({ changed: true, localFileDeleted: true });
  const job = database.getJobForUser('job', 'ann');
  expect([job?.results.length, readEntry()]).toEqual([1, null]);
});

test('a file that another work has too stays, with its place in the gallery', async () => {
  const { bin, trash, exists, database, pathA } = await openBin(() => 'purged');
  // Two jobs now name the same path, so deleting one of them may take neither the file nor its
  // pin.
  await database.upsertJob(createImageJob('other', { results: [{ resultId: 'A', imagePath: pathA }] as never }));
  await database.addGalleryItem('ann', { imagePath: pathA, title: '杯子' });
  await trash('A', pathA);
  await bin.deleteResultForever('ann', request);
  expect([await exists(pathA), database.listGalleryItems('ann').length]).toEqual([true, 1]);
  // This was the last job with the file, so now both go.
  await bin.deleteJobForever('ann', 'other');
  expect([await exists(pathA), database.listGalleryItems('ann').length]).toEqual([false, 0]);
});

test('a file elsewhere on the computer stays, but leaves the gallery', async () => {
  const { bin, exists, database } = await openBin(() => 'purged');
  // This second test folder lies outside the one the bin was given, so the file is not the bin's
  // to delete.
  const elsewhere = join(await createTestFolder(), 'A.png');
  await writeFile(elsewhere, 'a photo of the user');
  await database.upsertJob(createImageJob('job', { results: [{ resultId: 'A', imagePath: elsewhere }] as never }));
  await database.addGalleryItem('ann', { imagePath: elsewhere, title: '杯子' });
  expect(await bin.deleteResultForever('ann', request)).toMatchObject({ changed: true, localFileDeleted: false });
  expect([await exists(elsewhere), database.listGalleryItems('ann')]).toEqual([true, []]);
});

test('a retouched picture keeps what it was made from, also in its history, when the work is deleted for good', async () => {
  const { bin, trash, exists, database, pathA } = await openBin(() => 'purged');
  const picture = Buffer.from('89504e470d0a1a0a0000', 'hex');
  await writeFile(pathA, picture);
  // The undo history keeps each state as JSON text within a string, so a search through the plain
  // fields of the project would not meet this path.
  const beforeJson = JSON.stringify({ layers: [{ imagePath: pathA }] });
  const project = await database.saveCanvasProject('ann', {
    title: '修复',
    width: 400,
    height: 400,
    nodes: [{ id: 'original', sourcePath: pathA }],
    personalCanvasHistory: { schemaVersion: 1, undoStack: [{ beforeJson }], redoStack: [] },
  });
  await database.addGalleryItem('ann', { imagePath: pathA, title: '杯子' });
  await trash('A', pathA);
  expect(await bin.deleteResultForever('ann', request)).toMatchObject({ localFileDeleted: true });
  expect([await exists(pathA), database.listGalleryItems('ann')]).toEqual([false, []]);
  const { nodes, personalCanvasHistory } = database.getCanvasProject('ann', project.id)!;
  const [{ sourcePath }] = nodes as [{ sourcePath: string }];
  // The node now names another file with the same bytes, and the history must name that one too,
  // or an undo would lead to the deleted picture.
  expect(await readFile(sourcePath)).toEqual(picture);
  expect(JSON.stringify(personalCanvasHistory)).toContain(sourcePath);
});

test('a whole job stays as it is while the cloud keeps it', async () => {
  const { bin, database, exists, pathA } = await openBin(offline);
  await expect(bin.deleteJobForever('ann', 'job')).rejects.toThrow('云端连接已断开。');
  expect([await exists(pathA), database.getJobForUser('job', 'ann')?.id]).toEqual([true, 'job']);
});

// With 'known' the file of a local work is found by its digest and used for both the list and the
// restore. With 'unknown' the list keeps the local-only address, and the restore fetches the
// picture into the cache.
test.each([
  ['known', (pathB: string) => [pathB, pathB]],
  ['unknown', () => ['local-only://A.png', '/cache/item/asset.png']],
])('a result thrown away on another computer returns with its picture: %s', async (sha256, listPaths) => {
  const { bin, database, pathB } = await openBin(() => 'restored');
  const result = { resultId: 'A', imagePath: 'local-only://A.png' };
  const cloudFile = { cloudItemId: 'item', cloudAssetId: 'asset', sha256 };
  const trashedResults = [{ resultId: 'A', result, originalIndex: 0, deletedAt: '2026', ...cloudFile }] as never;
  await database.upsertJob(createImageJob('job', { results: [], trashedResults }));
  const [shown, restored] = listPaths(pathB);
  expect(await bin.listTrash('ann')).toMatchObject([{ trashedResults: [{ result: { imagePath: shown } }] }]);
  expect(await bin.restoreResult('ann', request)).toMatchObject({ job: { results: [{ imagePath: restored }] } });
  expect(database.getJobForUser('job', 'ann')?.results).toMatchObject([{ imagePath: restored }]);
});

test('what another computer threw away takes no other file with its picture along', async () => {
  const { bin, database, exists, pathB } = await openBin(() => 'purged');
  const result = { resultId: 'A', imagePath: 'local-only://A.png' };
  const cloudFile = { cloudItemId: 'item', cloudAssetId: 'asset', sha256: 'copied' };
  const trashedResults = [{ resultId: 'A', result, originalIndex: 0, deletedAt: '2026', ...cloudFile }] as never;
  await database.upsertJob(createImageJob('job', { results: [], trashedResults }));
  // This item shares the local-only address, which names no file here. The deletion may take
  // neither the item nor B.png, to which the digest leads.
  await database.upsertCanvasQueueItem(createQueueItem('canvas', 'cup', { originalPath: 'local-only://A.png' }));
  expect(await bin.deleteResultForever('ann', request)).toMatchObject({ changed: true, localFileDeleted: false });
  expect([await exists(pathB), database.listCanvasQueue('ann', 'canvas').length]).toEqual([true, 1]);
});

test('a file that has vanished here comes back from the cloud, and takes no retouch project along', async () => {
  const { bin, database, pathA } = await openBin(() => 'restored');
  const result = { resultId: 'A', imagePath: pathA };
  const cloudFile = { cloudItemId: 'item', cloudAssetId: 'asset', sha256: 'unknown' };
  const trashedResults = [{ resultId: 'A', result, originalIndex: 0, deletedAt: '2026', ...cloudFile }] as never;
  await database.upsertJob(createImageJob('job', { results: [], trashedResults }));
  // The other job and the retouch project both name the file that is about to vanish. Deleting
  // that job must leave the project's node as it is, although no copy can be made any more.
  await database.upsertJob(createImageJob('other', { results: [{ resultId: 'A', imagePath: pathA }] as never }));
  const nodes = [{ id: 'original', sourcePath: pathA }];
  const { id } = await database.saveCanvasProject('ann', { title: '修复', nodes });
  await rm(pathA);
  expect(await bin.restoreResult('ann', request)).toMatchObject({
    job: { results: [{ imagePath: '/cache/item/asset.png' }] },
  });
  await bin.deleteJobForever('ann', 'other');
  expect(database.getCanvasProject('ann', id)?.nodes).toEqual(nodes);
});

test('several results can return at once', async () => {
  const { bin, database } = await openBin(() => 'restored');
  const trashedResults = ['A', 'B', 'C'].map((resultId, originalIndex) => {
    const result = { resultId, imagePath: `local-only://${resultId}.png` };
    const cloudFile = { cloudItemId: 'item', cloudAssetId: resultId, sha256: resultId };
    return { resultId, result, originalIndex, deletedAt: '2026', ...cloudFile };
  }) as never;
  await database.upsertJob(createImageJob('job', { results: [], trashedResults }));
  // The three restores change the same job at the same time. If one wrote back an older state of
  // it, another's result would be lost; each must return, in the order of originalIndex.
  await Promise.all(['A', 'B', 'C'].map((resultId) => bin.restoreResult('ann', { jobId: 'job', resultId })));
  const paths = database
    .getJobForUser('job', 'ann')
    ?.results.map((result) => (result as ImageGenerationResult).imagePath);
  expect(paths).toEqual(['/cache/item/A.png', '/cache/item/B.png', '/cache/item/C.png']);
});
