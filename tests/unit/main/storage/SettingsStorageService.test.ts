/*
 * Runs the storage settings on real test folders, with the cloud cache replaced by fixed figures.
 * Each test fills the folder for derived images, asks for the status or a cleanup, and then looks
 * at the disk to see what is left.
 */
import { existsSync } from 'node:fs';
import { mkdir, symlink, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { SettingsStorageService } from '../../../../main/storage/SettingsStorageService.ts';
import { createTestFolder } from '../library/testLibrary.ts';

async function openStorage(listNeededSources?: () => string[]) {
  const userDataPath = await createTestFolder();
  const cloudCache = { cacheBytes: 7, cacheLimitBytes: 100 };
  const service = new SettingsStorageService({
    userDataPath,
    listNeededSources,
    cloudLibrarySyncService: {
      getCacheStatus: () => Promise.resolve(cloudCache),
      setCacheLimit: () => Promise.resolve(),
      enforceCacheLimitNow: () => Promise.resolve({ ...cloudCache, removedFiles: 2, freedBytes: 5 }),
    },
  });
  return { userDataPath, derived: join(userDataPath, 'derived-images'), service };
}

test('cleaning up takes what can be made again for nothing, on every level', async () => {
  const { userDataPath, derived, service } = await openStorage();
  for (const folder of ['ratio-adaptations/old', 'small-copies/works', 'ai-outpaint']) {
    await mkdir(join(derived, folder), { recursive: true });
    await writeFile(join(derived, folder, 'a.png'), '12345');
  }
  const status = { appDataPath: userDataPath, exportPath: '/exports', cloudCacheBytes: 7, cloudCacheLimitBytes: 100 };
  expect(await service.getStatus('ann', ' /exports ')).toEqual({ ...status, localRatioCacheBytes: 5 });
  // Each of the three folders holds one file of 5 bytes. The status counts only the one below
  // ratio-adaptations, but the cleanup also takes the small copy: 2 files and 10 bytes. The third
  // folder is left alone.
  const cleaned = { removedFiles: 2, freedBytes: 10, status: { ...status, localRatioCacheBytes: 0 } };
  expect(await service.cleanup('ann', 'local-ratio', '/exports')).toEqual({ kind: 'local-ratio', ...cleaned });
  expect(existsSync(join(derived, 'ai-outpaint/a.png'))).toBe(true);
  // These figures come from enforceCacheLimitNow above; here the service passes them on.
  expect(await service.cleanup('ann', 'cloud-over-limit', '/exports')).toMatchObject({
    removedFiles: 2,
    freedBytes: 5,
  });
});

test('what a work is made again from stays, and does not count as waste', async () => {
  const needed: string[] = [];
  const { derived, service } = await openStorage(() => needed);
  const folder = join(derived, 'ratio-adaptations');
  await mkdir(folder, { recursive: true });
  for (const name of ['a.png', 'b.png']) await writeFile(join(folder, name), '12345');
  // The service was given a function that returns this same array, so the path counts although it
  // is added later. Of 10 bytes, the 5 of b.png remain as waste.
  needed.push(join(folder, 'a.png'));
  expect(await service.getStatus('ann', '/exports')).toMatchObject({ localRatioCacheBytes: 5 });
  expect(await service.cleanup('ann', 'local-ratio', '/exports')).toMatchObject({ removedFiles: 1, freedBytes: 5 });
  expect([existsSync(join(folder, 'a.png')), existsSync(join(folder, 'b.png'))]).toEqual([true, false]);
});

test('a link in the place of the folder goes, what it leads to stays', async () => {
  const { userDataPath, derived, service } = await openStorage();
  const photos = join(userDataPath, 'photos');
  await mkdir(photos);
  await writeFile(join(photos, 'a.png'), '12345');
  await mkdir(derived);
  await symlink(photos, join(derived, 'ratio-adaptations'));
  // Only the link itself is removed. Nothing behind it counts as removed or freed, and the photos
  // stay.
  expect(await service.cleanup('ann', 'local-ratio', '/exports')).toMatchObject({ removedFiles: 0, freedBytes: 0 });
  expect([existsSync(join(derived, 'ratio-adaptations')), existsSync(join(photos, 'a.png'))]).toEqual([false, true]);
});

test('only known places and cleanups are accepted', async () => {
  const { userDataPath, service } = await openStorage();
  expect(service.getLocationPath('appData', '')).toBe(userDataPath);
  // A path of nothing but spaces counts as missing.
  expect(() => service.getLocationPath('export', ' ')).toThrow('Export directory is required.');
  expect(() => service.getLocationPath('home' as never, '/')).toThrow('Unsupported storage location.');
  // Here the refusal comes as a rejected promise, while getLocationPath throws at once.
  await expect(service.cleanup('ann', 'all' as never, '/')).rejects.toThrow('Unsupported storage cleanup.');
});
