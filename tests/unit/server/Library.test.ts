import { createHash } from 'node:crypto';
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { type StandIn, type StandInUser, startStandIn } from '../../doubles/startStandIn.ts';

let standIn: StandIn;
let user: StandInUser;
let count = 0;
beforeAll(async () => void (standIn = await startStandIn()));
// The counter makes each name new; a repeated name would clash with an earlier test's account on
// the shared server.
beforeEach(async () => void (user = await standIn.signUp(`seller ${(count += 1)}`)));
afterAll(() => standIn.stop());

/**
 * Writes the same item id each time, so two calls in one test are two versions of one item. The
 * expected revision tells the server which version the sender had last seen.
 */
const put = async (expectedRevision: number, job: object, title = '图片作品', assetIds: string[] = []) => {
  const payload = { schemaVersion: 1, job };
  const input = { kind: 'history_job', title, mediaType: 'image', sourceEntityId: 'job-1', payload, assetIds };
  return user.send('PUT', '/api/library/items/job-1', { ...input, expectedRevision });
};

const listChanges = async (cursor = '') =>
  (await user.send('GET', `/api/library/sync?limit=100&cursor=${cursor}`)).body;

/**
 * An upload takes three steps: announce the file by hash and size, send the bytes to the address
 * received, then confirm with the token. The role carries the content's hash, and payloads refer
 * to the file by this role. The size is counted in characters, so the content has to be plain
 * ASCII.
 */
async function upload(content: string): Promise<{ id: string; role: string }> {
  const sha256 = createHash('sha256').update(content).digest('hex');
  const file = { itemId: null, role: `content-${sha256}`, mimeType: 'image/png', originalName: 'a.png', sha256 };
  const { body: receipt } = await user.send('POST', '/api/library/assets/uploads', {
    ...file,
    sizeBytes: content.length,
  });
  await fetch(receipt.uploadUrl, { method: 'PUT', headers: receipt.headers, body: content });
  const path = `/api/library/assets/${receipt.assetId}/complete`;
  return (await user.send('POST', path, { uploadToken: receipt.uploadToken })).body;
}

const first = { a: 1, b: { c: 2, d: 3 } };

// Each case is a second put after revision 1. Content decides before the revision does: the same
// job with its keys in another order is no conflict, although it names revision 0, and stays at 1.
// A new title alone counts as a change and gives 2. A different job on an old revision is kept as
// a separate copy, while the current item stays untouched.
test.each([
  ['the next revision', 1, { a: 2 }, '图片作品', { conflict: false, item: { id: 'job-1', revision: 2 } }],
  [
    'the same again, its answer lost',
    0,
    { b: { d: 3, c: 2 }, a: 1 },
    '图片作品',
    { conflict: false, item: { revision: 1 } },
  ],
  ['a new title only', 1, first, '新标题', { conflict: false, item: { title: '新标题', revision: 2 } }],
  [
    'a change of an older revision',
    0,
    { a: 2 },
    '图片作品',
    {
      conflict: true,
      item: {
        conflictOfId: 'job-1',
        sourceEntityId: expect.stringMatching(/^job-1:conflict:[\da-f-]{36}$/),
        title: '图片作品（冲突副本）',
        revision: 1,
        payload: { job: { a: 2 } },
      },
      current: { id: 'job-1', revision: 1, payload: { job: first } },
    },
  ],
])('after a first put: %s', async (_case, expectedRevision, job, title, result) => {
  // The server does not have the item yet, so the expected revision of 7 does not matter and
  // counting starts at 1.
  expect((await put(7, first)).body).toMatchObject({ conflict: false, item: { revision: 1 } });
  expect((await put(expectedRevision, job, title)).body).toMatchObject(result);
});

test('the feed lists each item once, by its last change', async () => {
  await put(0, first);
  const { nextCursor } = await listChanges();
  // With nothing new the cursor comes back unchanged, so a device can go on asking with it.
  expect(await listChanges(nextCursor)).toEqual({ items: [], nextCursor, hasMore: false });
  await put(1, { a: 2 });
  const trashed = (await user.send('DELETE', '/api/library/items/job-1')).body;
  expect(trashed).toMatchObject({ revision: 3, deletedAt: expect.any(String) });
  // The item changed twice since the cursor, at revisions 2 and 3, but it appears once and in its
  // last state.
  expect((await listChanges(nextCursor)).items).toEqual([trashed]);
  const restored = (await user.send('POST', '/api/library/items/job-1/restore')).body;
  expect(restored).toMatchObject({ revision: 4, payload: { job: { a: 2 } } });
  expect(restored).not.toHaveProperty('deletedAt');
});

test('an item names only files that are there, and a conflict copy has assets of its own', async () => {
  const { id, role } = await upload('picture');
  const job = { imagePath: `cloud-asset://${role}` };
  // The payload names the picture, but the list of assets is empty, so the server refuses the item
  // instead of storing a reference that leads nowhere.
  expect((await put(0, job)).status).toBe(422);
  const { item } = (await put(0, job, '图片作品', [id])).body;
  expect(item.assets).toMatchObject([{ id, role, status: 'ready' }]);

  // Another job with the old revision 0 makes a conflict copy. Its asset has the same role but a
  // new id, so that the copy does not depend on the original.
  const { item: copy } = (await put(0, { ...job, a: 1 }, '图片作品', [id])).body;
  expect(copy.assets).toMatchObject([{ role, status: 'ready' }]);
  expect(copy.assets[0].id).not.toBe(id);

  await user.send('DELETE', '/api/library/items/job-1/permanent');
  const purged = (await listChanges()).items.find((one: { id: string }) => one.id === 'job-1');
  // Deleting for good leaves the item in the feed without assets and turns its reference into a
  // local one, so other devices learn of it. The copy's picture must still download afterwards.
  expect(purged).toMatchObject({ payload: { job: { imagePath: `local-only://${role}` } }, assets: [] });
  const { body: receipt } = await user.send('GET', `/api/library/assets/${copy.assets[0].id}/download`);
  expect(await (await fetch(receipt.url)).text()).toBe('picture');
});

test('a picture deleted for good goes when its job no longer shows it', async () => {
  const { id, role } = await upload('unwanted');
  await put(0, { imagePath: `cloud-asset://${role}` }, '图片作品', [id]);
  const path = '/api/library/items/job-1/results/r1';
  const reference = { sha256: role.slice('content-'.length) };
  expect((await user.send('POST', `${path}/trash`, reference)).body).toEqual({
    itemRevision: 0,
    assetId: id,
    status: 'trashed',
  });
  expect((await user.send('DELETE', `${path}/permanent`, reference)).body).toMatchObject({ status: 'purged' });
  // The picture counts as purged, but the job still shows it, so the asset stays ready for now.
  expect((await listChanges()).items[0].assets).toMatchObject([{ id, status: 'ready' }]);

  const filesBefore = await readdir(join(standIn.dataDir, 'files'));
  await put(1, { imagePath: 'local-only://a.png' });
  // Exactly one file goes once the job is saved without the reference.
  expect(await readdir(join(standIn.dataDir, 'files'))).toHaveLength(filesBefore.length - 1);
  expect((await user.send('GET', `/api/library/assets/${id}/download`)).status).toBe(404);
  // Another device may still know the picture from before.
  const late = (await put(1, { imagePath: `cloud-asset://${role}` }, '图片作品', [id])).body;
  // The late reference is turned into a local one, so a device that is behind cannot bring the
  // purged picture back.
  expect(late.item.payload.job.imagePath).toBe(`local-only://${role}`);
});

// A job that was never uploaded can be trashed or deleted like any other: the server answers 200
// instead of an error.
test.each([
  ['POST', '/api/library/items/unknown/results/r1/trash', { status: 'missing', itemRevision: 0 }],
  ['DELETE', '/api/library/items/unknown/results/r1/permanent', { status: 'purged', itemRevision: 0 }],
  ['DELETE', '/api/library/items/unknown/permanent', {}],
])('%s %s answers for jobs that never came here', async (method, path, answer) => {
  expect(await user.send(method, path, { sha256: 'x' })).toMatchObject({ status: 200, body: answer });
});
