/*
 * Runs the image handlers with fakes for the dialog, the importer and the session, so that no real
 * picture is decoded. One test follows a choice of several files through partial and complete
 * failure; the other checks how jobs in the library decide which paths may be imported.
 */
import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { createImageJob, createTestFolder, openMemoryLibrary } from '../library/testLibrary.ts';
import { createImageHandlers, type ImageDependencies } from '../../../../main/handlers/imageHandlers.ts';

/**
 * Builds new handlers for each call: the dialog answers with the picked paths, and the importer
 * fails for those that start with "broken".
 */
const select = (picked: string[], onPartialImport = vi.fn<ImageDependencies['onPartialImport']>()) => {
  const importImage = async (path: string) => {
    if (path.startsWith('broken')) throw new Error(`${path} 无法读取`);
    return { sourceImagePath: path };
  };
  const handlers = createImageHandlers({
    imageService: { importImage },
    onPartialImport,
    showOpenDialog: async () => picked,
  } as unknown as ImageDependencies);
  return handlers['image:select-many']({} as never);
};

test('pictures that cannot be read are left out and named, but never taken for a cancelled choice', async () => {
  const onPartialImport = vi.fn<ImageDependencies['onPartialImport']>();
  const images = await select(['a', 'broken', 'b'], onPartialImport);
  expect(images).toEqual([{ sourceImagePath: 'a' }, { sourceImagePath: 'b' }]);
  expect(onPartialImport.mock.calls).toEqual([
    [{ importedCount: 2, refusedPaths: ['broken'], reason: 'broken 无法读取' }],
  ]);
  // An empty choice gives an empty list, whereas a choice of which nothing could be read rejects
  // with the first error, so a caller can tell the two apart.
  expect(await select([])).toEqual([]);
  await expect(select(['broken-1', 'broken-2'])).rejects.toThrow('broken-1 无法读取');
});

test('what only a work names is imported from the own files; what the user picks, from anywhere', async () => {
  const folder = await createTestFolder();
  await mkdir(join(folder, 'data'));
  const database = await openMemoryLibrary();
  const { 'image:import': importImage } = createImageHandlers({
    userDataPath: join(folder, 'data'),
    accountService: { getSession: () => ({ userId: 'ann' }) },
    database,
    imageService: { importImage: async (sourceImagePath: string) => ({ sourceImagePath }) },
  } as unknown as ImageDependencies);
  const isImported = async (path: string): Promise<boolean> =>
    Promise.resolve(importImage({} as never, path)).then(
      () => true,
      () => false,
    );
  const [own, other] = [join(folder, 'data', 'cup.png'), join(folder, 'private.png')];
  // The order matters: the outside path is accepted while no job names it, and the same path is
  // refused once a job does.
  expect(await isImported(other)).toBe(true);
  await database.upsertJob(createImageJob('strange', { sourceImagePath: other }));
  await database.upsertJob(createImageJob('work', { sourceImagePath: own }));
  expect(await Promise.all([own, other].map(isImported))).toEqual([true, false]);
});
