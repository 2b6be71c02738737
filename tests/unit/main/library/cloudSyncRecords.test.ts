/*
 * Checks the bookkeeping behind the sync: one state per user, the links between local records and
 * cloud items, and the cache of downloaded files. Each test writes through an in-memory library
 * and reads back, mostly to show what a second write may change and what it must leave alone.
 */
import { expect, test } from 'vitest';
import type { CloudSyncEntity } from '../../../../shared/records/library.ts';
import { openMemoryLibrary } from './testLibrary.ts';

test('the sync state is made once, and changes name what they change', async () => {
  const database = await openMemoryLibrary();
  const state = await database.ensureCloudSyncState('ann');
  // The default limit is 10 × 1024³ bytes. A second call with another limit returns the stored
  // state and writes nothing.
  expect(state).toMatchObject({ userId: 'ann', cacheLimitBytes: 10_737_418_240 });
  expect(await database.ensureCloudSyncState('ann', { cacheLimitBytes: 5 })).toStrictEqual(state);
  expect(database.writeCount).toBe(1);

  // Both updates start without waiting for each other. As each changes just the fields it names,
  // neither undoes the other; the limit 1.9 is cut to 1.
  await Promise.all([
    database.updateCloudSyncState('ann', { cursor: 'c1', lastSyncAt: '2025' }),
    database.updateCloudSyncState('ann', { cacheLimitBytes: 1.9 }),
  ]);
  expect(database.getCloudSyncState('ann')).toMatchObject({ cursor: 'c1', lastSyncAt: '2025', cacheLimitBytes: 1 });
  // Null removes the cursor, a field left out keeps its value, and a negative limit becomes 0.
  const cleared = await database.updateCloudSyncState('ann', { cursor: null, cacheLimitBytes: -5 });
  expect(cleared).toStrictEqual({ userId: 'ann', startedAt: state.startedAt, lastSyncAt: '2025', cacheLimitBytes: 0 });
  expect(database.getCloudSyncState('ann')).toStrictEqual(cleared);
});

test('a local record is linked to one cloud item, and a cloud item to one record', async () => {
  const database = await openMemoryLibrary();
  const entity: CloudSyncEntity = {
    userId: 'ann',
    kind: 'history_job',
    localId: 'job',
    cloudItemId: 'item',
    revision: 1,
    contentHash: 'f0',
    assetRefs: [{ id: 'asset', role: 'result', sha256: 'ab' }],
    status: 'synced',
    error: 'offline',
  };
  await database.upsertCloudSyncEntity(entity);
  // An undefined error clears the stored one, so a record that synced again does not keep its old
  // failure.
  await database.upsertCloudSyncEntity({ ...entity, revision: 2, error: undefined });
  const { error: _, ...healthy } = entity;
  expect(database.getCloudSyncEntity('ann', 'history_job', 'job')).toStrictEqual({ ...healthy, revision: 2 });
  await expect(database.upsertCloudSyncEntity({ ...entity, localId: 'other' })).rejects.toThrow('UNIQUE');
  await database.deleteCloudSyncEntity('ann', 'history_job', 'job');
  expect(database.listCloudSyncEntities('ann')).toEqual([]);
});

const createEntry = (assetId: string, userId: string, time: string) => ({
  assetId,
  userId,
  localPath: `/cache/${assetId}`,
  sizeBytes: 1,
  sha256: 'ab',
  lastAccessedAt: time,
  createdAt: time,
});

test('cached files are listed by their last use and keep their owner', async () => {
  const database = await openMemoryLibrary();
  await database.upsertCloudAssetCacheEntry(createEntry('a', 'ann', '2021'));
  await database.upsertCloudAssetCacheEntry(createEntry('b', 'ann', '2022'));
  // Bob's write for the same asset refreshes the last use, but owner and creation time stay as
  // first stored.
  await database.upsertCloudAssetCacheEntry(createEntry('b', 'bob', '2023'));
  expect(database.getCloudAssetCacheEntry('b')).toMatchObject({
    userId: 'ann',
    createdAt: '2022',
    lastAccessedAt: '2023',
  });
  // Touching moves `a` to the present, behind `b` from 2023: the least recently used file comes
  // first.
  await database.touchCloudAssetCacheEntry('a');
  expect(database.listCloudAssetCacheEntries('ann').map(({ assetId }) => assetId)).toEqual(['b', 'a']);
});
