import { existsSync } from 'node:fs';
import { copyFile, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import sharp from 'sharp';
import { expect, test, vi } from 'vitest';
import { BackendClient } from '../../../../main/cloud/BackendClient.ts';
import { AppDatabase } from '../../../../main/library/AppDatabase.ts';
import { CloudLibrarySyncService } from '../../../../main/sync/CloudLibrarySyncService.ts';
import { LocalFiles } from '../../../../main/sync/LocalFiles.ts';
import { startStandIn } from '../../../doubles/startStandIn.ts';
import { createImageJob } from '../library/testLibrary.ts';

test('a start prepares only what has changed since the last one, or lost a file', async () => {
  const standIn = await startStandIn();
  const folder = await mkdtemp(join(tmpdir(), 'tovira-prepared-'));
  const backendClient = new BackendClient(folder, standIn.url);
  const { userId } = await backendClient.signUp({ username: 'seller', password: 'long enough' });
  const pathOf = (id: string) => join(folder, `${id}.png`);
  const preparing = vi.spyOn(LocalFiles.prototype, 'prepareLocalFile');
  /** Answers which works were prepared. */
  const start = async (change?: (database: AppDatabase) => Promise<void>) => {
    const database = new AppDatabase(folder);
    await database.init();
    const service = new CloudLibrarySyncService({ userDataPath: folder, database, backendClient });
    if (change) {
      // The change has to meet a service that has already synchronised once. What this sync
      // prepares is cleared from the spy below and doesn't count.
      await service.syncNow();
      await change(database);
    }
    preparing.mockClear();
    for (let runs = 0; runs < 2; runs += 1) await service.syncNow();
    await database.whenIdle();
    const paths = preparing.mock.calls.map(([path]) => path);
    // Each name comes at most once and in this fixed order, however often and in whatever order
    // the files were prepared.
    return ['cup', 'lamp', 'teapot', 'pinned'].filter((id) => paths.includes(pathOf(id)));
  };

  const addWorks = async (database: AppDatabase) => {
    const createdAt = new Date().toISOString();
    for (const id of ['cup', 'lamp', 'teapot']) {
      // The widths 3, 4 and 6 give the three pictures different bytes.
      await sharp({ create: { width: id.length, height: 8, channels: 3, background: 'teal' } }).toFile(pathOf(id));
      const results = [{ resultId: '1', imagePath: pathOf(id) }] as never;
      await database.upsertJob(createImageJob(id, { userId, results, sourceImagePath: '', createdAt }));
    }
    // The pin has the same bytes as the cup, so only its path tells the two apart.
    await copyFile(pathOf('cup'), pathOf('pinned'));
    await database.addGalleryItem(userId, { imagePath: pathOf('pinned'), title: '' });
  };
  expect(await start(addWorks)).toEqual(['cup', 'lamp', 'teapot', 'pinned']);
  expect(await start()).toEqual([]);

  const database = new AppDatabase(folder);
  await database.init();
  await database.upsertJob({ ...database.getJobForUser('lamp', userId)!, updatedAt: '2030' });
  await rm(pathOf('teapot'));
  expect(await start()).toEqual(['lamp', 'teapot']);
  expect(existsSync(pathOf('teapot')), 'it has come back').toBe(true);
  expect(await start()).toEqual([]);

  // An empty line and a line cut off inside a string leave nothing to rely on, so all four are
  // prepared again.
  await writeFile(join(folder, 'prepared-jobs.jsonl'), '\n["seller history_job:cup","');
  expect(await start()).toEqual(['cup', 'lamp', 'teapot', 'pinned']);
  preparing.mockRestore();
  await standIn.stop();
  await rm(folder, { recursive: true });
});
