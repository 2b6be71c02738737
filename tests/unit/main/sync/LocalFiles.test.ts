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
  const journal = join(folder, 'digests.jsonl');
  const files = new LocalFiles(journal);
  expect(await files.prepareLocalFile(imagePath)).toMatchObject({ sha256: contentHash });
  await files.save();
  expect(existsSync(journal)).toBe(false);
  await rm(imagePath);
  expect(await new LocalFiles(journal).prepareLocalFile(imagePath)).toMatchObject({
    sha256: contentHash,
    isLost: true,
  });
  files.forget(imagePath);
  expect(await files.prepareLocalFile(imagePath)).toBeUndefined();
});

test('a lost picture that the cloud lacks is asked for again after the next start', async () => {
  const folder = await createTestFolder();
  const [picture, journal] = [join(folder, 'cup.png'), join(folder, 'digests.jsonl')];
  await writeFile(picture, 'cup');
  const files = new LocalFiles(journal);
  const { sha256 } = (await files.prepareLocalFile(picture))!;
  await rm(picture);
  files.forget(picture);
  await files.save();
  expect(await files.isLost(picture)).toBe(false);
  expect(await new LocalFiles(journal).prepareLocalFile(picture)).toMatchObject({ sha256, isLost: true });
});
