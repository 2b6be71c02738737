/*
 * Moves a data folder, or makes up paths that look as if it had moved, and checks which records
 * followMovedFolder rewrites. The function gets only the present folder and the library, so it has
 * to work out the former place from what is stored.
 */
import { mkdir, readFile, rename, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { followMovedFolder } from '../../../../main/storage/followMovedFolder.ts';
import type { WorkflowSettings } from '../../../../shared/records/workflow.ts';
import { createQueueItem, createWorkflow } from '../library/canvasRecords.ts';
import { createImageJob, createTestFolder, openMemoryLibrary } from '../library/testLibrary.ts';

test('the library and the files beside it follow the data folder', async () => {
  const drives = await createTestFolder();
  const [former, moved] = [join(drives, 'C'), join(drives, 'D')] as const;
  const photo = (folder: string): string => join(folder, 'source-images', 'cup.png');
  await mkdir(join(former, 'source-images'), { recursive: true });
  await writeFile(photo(former), '');
  await writeFile(join(former, 'file-digests.jsonl'), JSON.stringify([photo(former), '0 0', 'digest']));
  const database = await openMemoryLibrary();
  // Lies outside the moved folder, so the job that names it must keep its path.
  const elsewhere = join(drives, 'photos', 'cup.png');
  await database.upsertJob(createImageJob('job', { sourceImagePath: photo(former) }));
  await database.addGalleryItem('ann', { imagePath: photo(former), title: '杯子' });
  await database.upsertJob(createImageJob('other', { sourceImagePath: elsewhere }));
  await rename(former, moved);
  // What was made since the move is pinned already.
  await database.addGalleryItem('ann', { imagePath: photo(moved), title: '杯子' });

  await followMovedFolder(moved, database);
  expect(database.getJobForUser('job', 'ann')?.sourceImagePath).toBe(photo(moved));
  expect(database.getJobForUser('other', 'ann')?.sourceImagePath).toBe(elsewhere);
  // Once its path is rewritten, the older pin names the same picture as the newer one, so one of
  // the two has to go.
  expect(database.listGalleryItems('ann').map(({ imagePath }) => imagePath)).toEqual([photo(moved)]);
  expect(JSON.parse(await readFile(join(moved, 'file-digests.jsonl'), 'utf8'))[0]).toBe(photo(moved));
});

test('a path that a stranger has made up moves nothing of the user', async () => {
  const home = await createTestFolder();
  const [folder, watched] = [join(home, 'data'), join(home, 'watched')] as const;
  await mkdir(join(folder, 'cloud-cache', 'ann'), { recursive: true });
  await writeFile(join(folder, 'cloud-cache', 'ann', 'gift.png'), '');
  const database = await openMemoryLibrary();
  const workflowSettings = { watchDirectory: watched, outputDirectory: join(watched, 'done') } as WorkflowSettings;
  const { id } = await database.saveCanvasProject('ann', { ...createWorkflow([]), workflowSettings });
  await database.upsertCanvasQueueItem(createQueueItem(id, 'cup', { originalPath: join(watched, 'cup.png') }));
  // Both made-up paths end like a file that really exists in the data folder. Taken as proof of a
  // move, they would make the watched folder or the home folder the former place, and the
  // workflow's own folders would be rewritten along with it.
  for (const place of [watched, home]) {
    const sourceImagePath = join(place, 'cloud-cache', 'ann', 'gift.png');
    await database.upsertJob(createImageJob(place, { sourceImagePath }));
  }

  // The settings and the queued photo must come through unchanged.
  await followMovedFolder(folder, database);
  expect(database.getCanvasProject('ann', id)?.workflowSettings).toEqual(workflowSettings);
  expect(database.getCanvasQueueItem('ann', 'cup')?.originalPath).toBe(join(watched, 'cup.png'));
});
