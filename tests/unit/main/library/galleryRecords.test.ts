/*
 * Tests the pinned works of a user and the saved generation workspace. Pinned works are told apart
 * by their path, belong to one user and are numbered from 0 without gaps. The workspace is stored
 * as text that is checked but not rewritten.
 */
import { expect, test } from 'vitest';
import { createImageJob, createImageResults, openMemoryLibrary } from './testLibrary.ts';

async function openWithItems(...titles: string[]) {
  const database = await openMemoryLibrary();
  const items = new Map<string, string>();
  for (const title of titles) {
    const { id } = await database.addGalleryItem('ann', { imagePath: `/works/${title}.png`, title });
    items.set(title, id);
  }
  // A title that was never added is returned as it is and so serves as an id that no item has.
  const id = (title: string) => items.get(title) ?? title;
  const readOrder = () => database.listGalleryItems('ann').map(({ title, sortOrder }) => `${sortOrder}${title}`);
  return { database, id, readOrder };
}

test('a work is pinned once, under its file name when it has no title', async () => {
  const database = await openMemoryLibrary();
  const item = await database.addGalleryItem('ann', { imagePath: ' /works/a.mp4 ', title: ' ', mediaType: 'video' });
  expect(item).toMatchObject({ imagePath: '/works/a.mp4', title: 'a.mp4', mediaType: 'video', sortOrder: 0 });
  expect(database.listGalleryItems('ann')).toStrictEqual([item]);
  // The path already pinned here decides: the first item comes back, the new title is ignored and
  // nothing is written.
  expect(await database.addGalleryItem('ann', { imagePath: '/works/a.mp4', title: 'other' })).toStrictEqual(item);
  expect(database.writeCount).toBe(1);
  expect(database.listGalleryItems('bob')).toEqual([]);
  await expect(database.addGalleryItem('ann', { imagePath: ' ', title: 'x' })).rejects.toThrow('图片路径不能为空。');
});

test('a pinned work knows the job that made it, not one that only worked from it', async () => {
  const database = await openMemoryLibrary();
  const [made] = createImageResults('a');
  // This job has the picture as its source, not among its results, so it must not be named. The
  // job id passed in below also gives way to the real maker.
  await database.upsertJob(createImageJob('later', { sourceImagePath: '/works/a.png', createdAt: '2025-01' }));
  await database.upsertJob(createImageJob('maker', { results: [made!] }));
  const item = await database.addGalleryItem('ann', { imagePath: '/works/a.png', title: 'a', jobId: 'of the node' });
  expect(item.jobId).toBe('maker');
});

test('items keep a gapless order through removals and reordering', async () => {
  const { database, id, readOrder } = await openWithItems('a', 'b', 'c');
  // Unknown and repeated ids are skipped, which leaves c and a; b, which was not named, follows at
  // the end.
  const order = ['c', 'unknown', 'c', 'a'].map(id);
  expect((await database.reorderGalleryItems('ann', order)).map(({ title }) => title)).toEqual(['c', 'a', 'b']);
  // Bob's call must not touch ann's item. After her own removal b moves up from 2 to 1.
  await database.removeGalleryItem('bob', id('a'));
  await database.removeGalleryItem('ann', id('a'));
  expect(readOrder()).toEqual(['0c', '1b']);
});

test('the workspace snapshot is kept as it came, within its limits', async () => {
  const database = await openMemoryLibrary();
  // The double space would be lost if the text were parsed and written out again.
  const snapshot = '{ "version": 1,  "queue": [] }';
  await database.saveGenerationWorkspaceSnapshot('ann', snapshot);
  expect(database.getGenerationWorkspaceSnapshot('ann')).toBe(snapshot);
  const save = (text: string, userId = 'ann') => database.saveGenerationWorkspaceSnapshot(userId, text);
  // Padding with spaces keeps the JSON valid, so the length, one character over 16 × 1024 × 1024,
  // is the sole reason for the refusal.
  const tooLong = snapshot.padEnd(16 * 1024 * 1024 + 1);
  await expect(save(tooLong)).rejects.toThrow('生成工作区快照大小或账号无效。');
  await expect(save(snapshot, '')).rejects.toThrow('生成工作区快照大小或账号无效。');
  await expect(save('{}')).rejects.toThrow('生成工作区快照版本无效。');
  await expect(save('null')).rejects.toThrow('生成工作区快照版本无效。');
  expect(database.getGenerationWorkspaceSnapshot('ann')).toBe(snapshot);
});
