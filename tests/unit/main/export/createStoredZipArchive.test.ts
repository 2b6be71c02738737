/*
 * Checks the ZIP writer from outside and from inside. The unzip program, where it is installed,
 * unpacks an archive made of real files; another test reads single header fields at their byte
 * offsets. The rest covers entry names, which must stay inside the folder they are unpacked to,
 * and input that is refused.
 */
import { spawnSync } from 'node:child_process';
import { mkdtemp, rm, utimes, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import {
  createStoredZipArchive,
  normalizeArchiveName,
  toDosDateTime,
} from '../../../../main/export/createStoredZipArchive.ts';

let folder: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'zip-'));
});
afterEach(() => rm(folder, { recursive: true }));

// spawnSync reports an error when the program cannot be started, and the test is then left out.
test.skipIf(spawnSync('unzip', ['-v']).error)('other programs unpack the archive', async () => {
  const sourcePath = join(folder, 'photo.png');
  const emptyPath = join(folder, 'empty.png');
  await writeFile(sourcePath, 'the picture');
  await writeFile(emptyPath, '');
  const archive = await createStoredZipArchive([
    { sourcePath, archiveName: '../../白底_主图.png' },
    { sourcePath: emptyPath, archiveName: 'a\\empty.png' },
  ]);
  const archivePath = join(folder, 'works.zip');
  await writeFile(archivePath, archive);
  const check = spawnSync('unzip', ['-t', archivePath], { encoding: 'utf8' });
  expect(check).toMatchObject({ status: 0, stdout: expect.stringContaining('No errors detected') });
  // This prints the contents of all entries in a row. The empty file adds nothing, so only the
  // other text appears.
  expect(spawnSync('unzip', ['-p', archivePath], { encoding: 'utf8' }).stdout).toBe('the picture');
});

test('both headers carry the name in UTF-8, its length in bytes and the time of the file', async () => {
  const sourcePath = join(folder, 'photo.png');
  await writeFile(sourcePath, 'x');
  const changedAt = new Date(2024, 1, 29, 23, 58, 59);
  await utimes(sourcePath, changedAt, changedAt);
  const archive = await createStoredZipArchive([{ sourcePath, archiveName: '图.png' }]);
  const nameLength = Buffer.byteLength('图.png');
  // The directory follows the only entry: 30 fixed bytes, 7 for the name (three for the character,
  // four for .png) and one of content, so it begins at 38.
  const directory = 30 + nameLength + 1;
  // The flags lie at byte 6 of the local header and at byte 8 of the directory's. From there on
  // the time, 4 further, and the name length, 20 further, are equally far in both.
  for (const [header, flags] of [
    [0, 6],
    [directory, 8],
  ] as const) {
    expect(archive.readUInt16LE(header + flags)).toBe(0x0800);
    // Seconds are stored in steps of two, so 59 becomes 29.
    expect(archive.readUInt16LE(header + flags + 4)).toBe(23 * 2048 + 58 * 32 + 29);
    expect(archive.readUInt16LE(header + flags + 20)).toBe(nameLength);
  }
  // The format counts years from 1980. An earlier year becomes 0 while month and day stay: May 6
  // gives 5 * 32 + 6 = 166.
  expect(toDosDateTime(new Date(1970, 4, 6)).date).toBe(5 * 32 + 6);
});

test('names that lead nowhere and empty archives are refused', async () => {
  expect(['./a//b.png', '../../x.png', 'a\\b'].map(normalizeArchiveName)).toEqual(['a/b.png', 'x.png', 'a/b']);
  // This file does not exist, yet the error is about the name, so names are checked before any
  // file is read.
  const sourcePath = join(folder, 'missing.png');
  await expect(createStoredZipArchive([{ sourcePath, archiveName: '../.' }])).rejects.toThrow(
    'ZIP 内的图片文件名无效。',
  );
  await expect(createStoredZipArchive([])).rejects.toThrow('没有可导出的图片。');
});
