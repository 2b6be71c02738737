/*
 * Checks that LocalFiles can still give a picture's digest after its file is gone, using real
 * files in a test folder. One test relies on the hash that a managed file's name carries, the
 * other on a digest that an earlier instance has left behind.
 */
import { existsSync } from 'node:fs';
import { rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { CanvasAssetService } from '../../../../main/canvas/assets/CanvasAssetService.ts';
import { LocalFiles } from '../../../../main/sync/LocalFiles.ts';
import { createTestFolder } from '../library/testLibrary.ts';

test('a retouched picture is known by its name, also once it is lost', async () => {
  const folder = await createTestFolder();
  const bytes = Buffer.from('89504e470d0a1a0a', 'hex');
  const { imagePath, contentHash } = await new CanvasAssetService(folder).saveManagedBytes('one', bytes, 'image/png');
  const files = new LocalFiles(folder);
  expect(await files.prepareLocalFile(imagePath)).toMatchObject({ sha256: contentHash });
  await files.save();
  // No digest is stored for this picture, so the new instance below has nothing but the path to go
  // by.
  expect(existsSync(join(folder, 'file-digests.jsonl'))).toBe(false);
  await rm(imagePath);
  expect(await new LocalFiles(folder).prepareLocalFile(imagePath)).toMatchObject({
    sha256: contentHash,
    isLost: true,
  });
  files.forget(imagePath);
  expect(await files.prepareLocalFile(imagePath)).toBeUndefined();
});

test('a lost picture that the cloud lacks is asked for again after the next start', async () => {
  const folder = await createTestFolder();
  const picture = join(folder, 'cup.png');
  await writeFile(picture, 'cup');
  const files = new LocalFiles(folder);
  const { sha256 } = (await files.prepareLocalFile(picture))!;
  await rm(picture);
  // Forgetting ends the lost state for this instance, yet the digest remains available to the next
  // one.
  files.forget(picture);
  await files.save();
  expect(await files.isLost(picture)).toBe(false);
  expect(await new LocalFiles(folder).prepareLocalFile(picture)).toMatchObject({ sha256, isLost: true });
});
