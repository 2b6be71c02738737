/*
 * Checks how export names are built and how files get onto the disk under them.
 * sanitizeExportNamePart cleans the single parts; the configured writers join them by the user's
 * preferences, and the unique writers add a time and a random part instead. All writers share one
 * target folder within a test, so later calls meet the files of earlier ones. No existing file may
 * be replaced, even by exports that run at once.
 */
import { mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { ExportFilePreferences } from '../../../../shared/records/library.ts';
import { formatExportTimestamp, sanitizeExportNamePart } from '../../../../main/export/exportFileNames.ts';
import {
  copyFileToConfiguredExportPath,
  generateUniqueExportPath,
  writeFileToConfiguredExportPath,
  writeFileToUniqueExportPath,
} from '../../../../main/export/writeExportFile.ts';

let folder: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'export-'));
});
afterEach(() => rm(folder, { recursive: true }));

const data = Buffer.from('new');
const now = new Date(2026, 0, 5, 9, 8, 7, 6);
/**
 * The folder does not exist yet and the extension has a dot and capitals, so each write must also
 * create the folders and arrive at a plain .png.
 */
const target = (changes = {}) => ({
  exportDirectory: join(folder, 'new', 'folder'),
  originalName: '商品.PNG',
  templateName: '主图',
  extension: '.PNG',
  ...changes,
});

// Runs of separators shrink to one hyphen, but a single underscore stays. Whatever looks like an
// extension is dropped, so 版本1.2 loses its .2, while a space after .JPEG protects it. The limit of
// 72 counts whole characters: emoji take two UTF-16 units each, and counting units would leave
// only 36.
test.each([
  ['My Photo.final.JPEG', 'My-Photo.final'],
  ['My Photo.JPEG ', 'My-Photo.JPEG'],
  ['版本1.2', '版本1'],
  [' . - 　.', '图片'],
  ['a:*?b__c-_-d_e', 'a-b-c-d_e'],
  ['../../etc/passwd', 'etc-passwd'],
  ['😀'.repeat(80), '😀'.repeat(72)],
  [undefined, '图片'],
])('name part of %j is %j', (name, expected) => {
  expect(sanitizeExportNamePart(name, '图片')).toBe(expected);
});

test.each([
  ['保温杯 v2.0.jpg', '保温杯-v2.0_'],
  ['保温杯 v2.0', '保温杯-v2.0_'],
  ['A12.red', 'A12.red_'],
  ['A12.blue.PNG', 'A12.blue_'],
])('a file that is exported from %j begins with %j', async (originalName, beginning) => {
  const path = await writeFileToConfiguredExportPath(data, target({ originalName, filePreferences: {} }));
  expect(basename(path!).slice(0, beginning.length)).toBe(beginning);
});

/**
 * The fixed time keeps the date in the name predictable. The result is null when the preferences
 * skip a taken name.
 */
async function saveWith(filePreferences: ExportFilePreferences): Promise<string | null> {
  const path = await writeFileToConfiguredExportPath(data, target({ filePreferences, identity: { now } }));
  return path && basename(path);
}

test('the preferences order the parts and number what is taken, or skip it', async () => {
  const dateFirst = { namingPattern: 'date-source-template-sequence' } as const;
  expect(await saveWith(dateFirst)).toBe('20260105_商品_主图_01.png');
  expect(await saveWith(dateFirst)).toBe('20260105_商品_主图_02.png');
  // Number 03 would be free, but skipping gives up as soon as 01 is taken. The next call succeeds
  // because its default order of parts makes another name.
  expect(await saveWith({ ...dateFirst, collisionPolicy: 'skip' })).toBeNull();
  expect(await saveWith({ collisionPolicy: 'skip' })).toBe('商品_主图_20260105_01.png');
});

test('exports at the same time never replace each other or a file that is there', async () => {
  const source = join(folder, 'source.mp4');
  await writeFile(source, 'video');
  const taken = await writeFileToConfiguredExportPath(Buffer.from('old'), target({ filePreferences: {} }));
  // All five copies want the name that is already taken, and all five writes share one time and
  // random part. Looking for a free name first and writing later would let two of them choose the
  // same one.
  const paths = await Promise.all(
    Array.from({ length: 5 }, () => [
      copyFileToConfiguredExportPath(source, target({ filePreferences: {} })),
      writeFileToUniqueExportPath(data, target({ identity: { now, randomPart: 'same' } })),
    ]).flat(),
  );
  // Five rounds of two exports and the earlier file make 11 different paths. The folder must hold
  // exactly as many, so no temporary file is left behind either.
  expect(new Set([...paths, taken]).size).toBe(11);
  expect(await readdir(join(folder, 'new', 'folder'))).toHaveLength(11);
  expect(await readFile(taken!, 'utf8')).toBe('old');
});

test('without preferences a name carries the time and a random part', async () => {
  expect(formatExportTimestamp(now)).toBe('20260105_090807_006');
  const path = await writeFileToUniqueExportPath(data, target({ identity: { now } }));
  // The random part avoids I, O, 0 and 1, which are easily confused.
  expect(basename(path)).toMatch(/^商品_主图_20260105_090807_006_[A-HJ-NP-Z2-9]{6}\.png$/);
  // A given random part is cleaned as well: ab-12 becomes AB12. As the first write took that name,
  // the next path ends in _2.
  const fixed = { now, randomPart: 'ab-12' };
  const first = await writeFileToUniqueExportPath(data, target({ identity: fixed }));
  const next = await generateUniqueExportPath(join(folder, 'new', 'folder'), '商品', '主图', 'png', fixed);
  expect([first, next].map((name) => basename(name))).toEqual([
    '商品_主图_20260105_090807_006_AB12.png',
    '商品_主图_20260105_090807_006_AB12_2.png',
  ]);
});

test('long names are shortened to what the system takes', async () => {
  // Each of these characters takes three bytes in UTF-8, so the two parts alone come to 396 bytes,
  // while common file systems allow 255 for a name. The template is cut to 48 characters and the
  // original name gives up the rest.
  const names = { originalName: '图'.repeat(72), templateName: '模'.repeat(60) };
  const configured = await writeFileToConfiguredExportPath(data, target({ ...names, filePreferences: {} }));
  const unique = await writeFileToUniqueExportPath(data, target(names));
  for (const path of [configured, unique]) expect(basename(path!)).toMatch(/^图+_模{48}_/);
});
