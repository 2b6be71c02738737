/*
 * Runs removeManagedResultFile on a real temporary folder, with one work inside the managed root
 * and a foreign file beside it. The answer true means that nothing is left at the path, false that
 * the path is refused and left untouched, and a rejection with one fixed sentence that the
 * deletion failed. The whole file system module is imported as well, so that one test can hand
 * over a copy with another unlink.
 */
import * as fileSystem from 'node:fs/promises';
import { mkdir, mkdtemp, readdir, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { removeManagedResultFile } from '../../../../main/library/removeManagedResultFile.ts';

const failure = '电脑本地文件删除失败，回收站记录已保留，请关闭占用文件的程序后重试。';

/**
 * Fails with the code that the system gives for a file in use.
 */
const failBusy = () => Promise.reject(Object.assign(new Error('busy'), { code: 'EBUSY' }));

let folder: string;
let root: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'results-'));
  root = join(folder, 'managed');
  await mkdir(join(root, 'job'), { recursive: true });
  await writeFile(join(folder, 'foreign.png'), 'foreign');
  await writeFile(join(root, 'job', 'a.png'), 'own');
});
afterEach(() => rm(folder, { recursive: true }));

test('deletes a file of the folder, and is content when it is gone already', async () => {
  expect(await removeManagedResultFile(join(root, 'job', 'a.png'), root)).toBe(true);
  expect(await readdir(join(root, 'job'))).toEqual([]);
  // The file is already gone, and that counts as success, so a deletion can be repeated.
  expect(await removeManagedResultFile(join(root, 'job', 'a.png'), root)).toBe(true);
});

test('never deletes what lies outside, whatever way leads there', async () => {
  await symlink(join(folder, 'foreign.png'), join(root, 'link.png'));
  // This link leads to the parent of the root. The path up/foreign.png therefore looks as if it
  // lay inside, and only following the links shows that it does not.
  await symlink(folder, join(root, 'up'));
  for (const path of ['../foreign.png', 'link.png', 'up/foreign.png']) {
    expect(await removeManagedResultFile(join(root, path), root)).toBe(false);
  }
  // The links stay as well: a refused path loses neither its target nor the link.
  expect(await readdir(folder)).toEqual(['foreign.png', 'managed']);
  expect(await readdir(root)).toEqual(['job', 'link.png', 'up']);
});

test('keeps what is no work, as the library beside them', async () => {
  // The library file lies within the root, so the place alone does not decide; the kind of file
  // counts too.
  const library = join(root, 'lensmora.sqlite');
  await writeFile(library, 'everything');
  expect(await removeManagedResultFile(library, root)).toBe(false);
  expect(await readdir(root)).toContain('lensmora.sqlite');
});

test('removes a link that leads nowhere', async () => {
  // The target does not exist, so there is nothing outside to protect, and the link itself is
  // removed.
  await symlink(join(folder, 'missing.png'), join(root, 'link.png'));
  expect(await removeManagedResultFile(join(root, 'link.png'), root)).toBe(true);
  expect(await readdir(root)).toEqual(['job']);
});

test('fails with one sentence for folders and for files in use', async () => {
  // A folder is an error and not a refusal: both a folder within the root and the root itself
  // reject instead of giving false.
  await expect(removeManagedResultFile(join(root, 'job'), root)).rejects.toThrow(failure);
  await expect(removeManagedResultFile(root, root)).rejects.toThrow(failure);
  // The third argument replaces the file system. All functions but unlink are the real ones, so
  // the path passes every check and fails at the deletion itself.
  const attempt = removeManagedResultFile(join(root, 'job', 'a.png'), root, { ...fileSystem, unlink: failBusy });
  await expect(attempt).rejects.toThrow(failure);
});
