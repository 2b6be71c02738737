/*
 * Checks which paths isOwnFile accepts as works inside the data folder. A small tree with real
 * symbolic links is built once and only read afterwards, so the cases can share it. Each path is
 * asked about twice, through the folder's real name and through a link to it, and the answer must
 * be the same.
 */
import { mkdir, mkdtemp, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { isOwnFile } from '../../../../main/files/ownFiles.ts';

let folder: string;
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'own-files-'));
  await mkdir(join(folder, 'data/generated-images'), { recursive: true });
  for (const path of ['private.png', 'data/lensmora.sqlite', 'data/generated-images/cup.png']) {
    await writeFile(join(folder, path), path);
  }
  // Two links lead out of the data folder, one to a file and one to the parent folder. The third
  // is a second name for the data folder itself.
  await symlink(join(folder, 'private.png'), join(folder, 'data/link.png'));
  await symlink(folder, join(folder, 'data/up'));
  await symlink(join(folder, 'data'), join(folder, 'other name'));
});
afterAll(() => rm(folder, { recursive: true }));

// Being inside the folder is not enough: the library and the browser's profile are refused there
// too. A path need not exist, so for missing files the answer has to come from the folders above,
// with links followed.
test.each([
  ['a work', 'data/generated-images/cup.png', true],
  ['the place of a work that has vanished with its folder', 'data/generated-videos/job/film.MP4', true],
  ['a work by another name of the folder', 'other name/generated-images/cup.png', true],
  ['a picture elsewhere', 'private.png', false],
  ["a picture in the browser's profile", 'data/page-profile/visited.png', false],
  ['a way out', 'data/../private.png', false],
  ['a link that leads out', 'data/link.png', false],
  ['a folder that leads out', 'data/up/private.png', false],
  ['a new file behind such a folder', 'data/up/new/private.png', false],
  ['the library', 'data/lensmora.sqlite', false],
  ['what only ends like a picture', 'data/generated-images/cup.png\0.png', false],
  ['a name that no system takes', `data/${'x'.repeat(300)}.png`, false],
])('%s', async (_what, path, isOwn) => {
  // Not by `join`, which would take the way out away.
  expect(await isOwnFile(join(folder, 'data'), `${folder}/${path}`)).toBe(isOwn);
  expect(await isOwnFile(join(folder, 'other name'), `${folder}/${path}`), 'the folder has two names').toBe(isOwn);
});

test('addresses and paths without a beginning are no places here', async () => {
  // A relative path would depend on the working directory, and an address is no path even when it
  // begins with file.
  for (const path of ['', 'generated-images/cup.png', 'local-only://cup.png', 'file:///cup.png']) {
    expect(await isOwnFile(join(folder, 'data'), path)).toBe(false);
  }
});
