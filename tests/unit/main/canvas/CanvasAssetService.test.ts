/*
 * Stores pictures in a temporary folder and checks the names, places and lifetimes the service
 * gives them. Queue inputs and retouch assets are named by a hash of their content, so saving the
 * same bytes again finds the same file. Exports instead get new names in a folder that the user
 * picks. Deletion works from lists of paths still in use, which the caller must supply. The
 * service's clock and folder picker are replaced, so the tests can change files or time between
 * its steps.
 */
import { existsSync } from 'node:fs';
import { appendFile, mkdir, mkdtemp, readdir, readFile, rm, stat, utimes, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import { CanvasAssetService } from '../../../../main/canvas/assets/CanvasAssetService.ts';
import type { CanvasBinaryExportRequest, RepairTileBatch } from '../../../../shared/records/canvas.ts';

let folder: string;
let onDelay: () => Promise<void> | void;
let now: number;
let chosenFolder: string;
let service: CanvasAssetService;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'tovira-canvas-'));
  onDelay = () => {};
  now = Date.now();
  chosenFolder = '';
  // A delay runs onDelay and returns at once, which lets a test change a file between the
  // service's two looks at it.
  const clock = { now: () => now, delay: async () => onDelay() };
  service = new CanvasAssetService(folder, async (_title, startFolder = '') => chosenFolder || startFolder, clock);
});
afterEach(() => rm(folder, { recursive: true, force: true }));

/**
 * Only the eight-byte PNG signature is genuine, which is as far as the service looks. The text
 * after it gives each picture its own hash.
 */
const png = (content: string): Buffer => Buffer.from(`89504e470d0a1a0a${Buffer.from(content).toString('hex')}`, 'hex');
const jpeg = Buffer.from('ffd8ff00', 'hex');
const dataUrl = (bytes: Buffer, type = 'png'): string => `data:image/${type};base64,${bytes.toString('base64')}`;
const save = (content: string, projectId = 'one') =>
  service.saveManagedImage({ projectId, role: 'history', bytes: png(content), mimeType: 'image/png' });

describe('product pictures of a workflow', () => {
  test('are copied once, under the name of their content', async () => {
    const picked = join(folder, 'Mug.JPEG');
    await writeFile(picked, jpeg);
    // A project id of '..' would climb out of the inputs folder, so it is replaced by a fixed
    // name.
    const staged = await service.stageQueueImage('..', picked);
    expect(staged).toMatchObject({ originalPath: picked, displayName: 'Mug.JPEG' });
    expect(staged.sourcePath).toBe(join(folder, 'canvas-inputs', '未命名', `${staged.contentHash}.jpg`));
    const { ino } = await stat(staged.sourcePath);
    expect(await service.stageQueueImage('..', picked)).toEqual(staged);
    // The same inode shows that the second call kept the file and didn't write it anew.
    expect((await stat(staged.sourcePath)).ino).toBe(ino);
  });

  // In the last row the file grows during the delay, and the changed size shows that it is still
  // being written.
  test.each<[string, string, () => Promise<void> | void]>([
    ['队列仅支持', 'mug.gif', () => {}],
    ['选择的路径不是图片文件', 'folder.png', () => {}],
    ['图片大小必须在 20MB 以内', 'empty.png', () => {}],
    ['图片仍在写入，请稍后重试。', 'mug.png', () => appendFile(join(folder, 'mug.png'), 'more')],
  ])('are refused: %s', async (message, name, meanwhile) => {
    await mkdir(join(folder, 'folder.png'));
    await writeFile(join(folder, 'empty.png'), '');
    await writeFile(join(folder, 'mug.png'), png(''));
    onDelay = meanwhile;
    await expect(service.stageQueueImage('one', join(folder, name))).rejects.toThrow(message);
  });

  test('leave their results in the folder of the user’s choice, whatever the titles are', async () => {
    const made = join(folder, 'made.webp');
    await writeFile(made, 'picture');
    // '..' falls back to the fixed name, and 'a/b  c' becomes a-b-c so that a slash in a title
    // can't open another folder.
    const place = { outputDirectory: join(folder, 'out'), projectTitle: '..', skuTitle: 'a/b  c' };
    // The node id is cut to its first 12 characters. The same path is given twice, and the numbers
    // 01 and 02 keep one copy from overwriting the other.
    const request = { ...place, nodeId: '0123456789abcdef', nodeTitle: '白底: 图', paths: [made, made] };
    expect(await service.archiveWorkflowResults(request)).toEqual(
      ['01', '02'].map((number) => join(folder, 'out', '未命名', 'a-b-c', `白底--图-0123456789ab-${number}.webp`)),
    );
  });
});

describe('pictures of a retouch project', () => {
  test('are stored once for each project', async () => {
    const first = await save('a');
    expect(first.imagePath).toBe(join(folder, 'canvas-edits', 'one', 'assets', `${first.contentHash}.png`));
    await Promise.all([save('a'), save('a'), save('a', 'two')]);
    // Saves that run at once must leave one file and no temporary ones beside it.
    expect(await readdir(join(folder, 'canvas-edits', 'one', 'assets'))).toEqual([basename(first.imagePath)]);
    expect(service.isManagedAssetPath('one', first.imagePath)).toBe(true);
    // 'on' is the beginning of 'one': a plain comparison of path prefixes would wrongly accept it.
    // The project's folder itself is no asset either.
    expect(service.isManagedAssetPath('on', first.imagePath)).toBe(false);
    expect(service.isManagedAssetPath('one', join(folder, 'canvas-edits', 'one'))).toBe(false);
  });

  test.each([
    ['Invalid projectId.', { projectId: '../one' }],
    ['requires a valid role', { role: 'other' }],
    ['do not match their MIME type', { bytes: jpeg }],
    ['does not match its MIME type', { extension: 'JPEG' }],
    ['Unsupported managed canvas image type.', { mimeType: 'image/gif', extension: 'gif' }],
  ])('are refused: %s', async (message, flaw) => {
    const request = { projectId: 'one', role: 'history', bytes: png(''), mimeType: 'image/png', ...flaw };
    await expect(service.saveManagedImage(request as never)).rejects.toThrow(message);
  });

  test('come back in the order of the tiles; a misplaced one fails the batch', async () => {
    const tile = (x: number, width = 512): RepairTileBatch['tiles'][number] => ({
      x,
      y: 0,
      width,
      height: 1,
      bytes: png(String(x)),
      mimeType: 'image/png',
    });
    // Each tile's content is its own x, so a picture returned for the wrong tile would show when
    // its bytes are read back.
    const tiles = Array.from({ length: 20 }, (_, x) => tile(x));
    const saved = await service.saveRepairTiles({ projectId: 'one', layerId: 'layer', tiles });
    expect(saved.tiles.map(({ x }) => x)).toEqual([...tiles.keys()]);
    expect(await readFile(saved.tiles[7]!.imagePath)).toEqual(png('7'));
    // The faulty tile is 513 pixels wide, one over the limit, and stands between two good ones.
    const misplaced = { projectId: 'two', layerId: 'layer', tiles: [tile(0), tile(1, 513), tile(2)] };
    await expect(service.saveRepairTiles(misplaced)).rejects.toThrow('at most 512 x 512 pixels');
    const crowd = { ...misplaced, tiles: Array.from({ length: 513 }, () => tile(0)) };
    await expect(service.saveRepairTiles(crowd)).rejects.toThrow('between 1 and 512 tiles');
  });

  test('go when nothing names them, but not while a record that names them may be on its way', async () => {
    const [named, forgotten, reused, fresh] = [await save('a'), await save('b'), await save('c'), await save('d')];
    // Dates three of the files far back, so that age no longer protects them.
    for (const { imagePath } of [named, forgotten, reused]) await utimes(imagePath, 0, 0);
    now += 600_000;
    // Ten minutes on by the service's clock, this file counts as just written. utimes takes
    // seconds, hence the division.
    await utimes(fresh.imagePath, now / 1000, now / 1000);
    // Saving the same content again must renew the age of the file it finds. Otherwise the cleanup
    // could delete it before the new record naming it is stored.
    await save('c');
    await service.cleanupProjectAssets('one', [named.imagePath]);
    const isThere = [named, forgotten, reused, fresh].map(({ imagePath }) => existsSync(imagePath));
    // The first is spared by its name and the last two by their age; only the old file that nobody
    // names goes.
    expect(isThere).toEqual([true, false, true, true]);
  });

  test('go with their project, except for what a copy of it shows', async () => {
    const [shared, own] = [await save('a'), await save('b')];
    const thumbnail = await service.saveThumbnail('one', dataUrl(jpeg, 'jpeg'));
    expect(thumbnail).toBe(join(folder, 'canvas-thumbnails', 'one-thumbnail.png'));
    // The last argument lists what other projects still show; that file stays although its own
    // project is deleted.
    await service.deleteProjectAssets('one', thumbnail, [shared.imagePath]);
    expect([shared.imagePath, own.imagePath, thumbnail!].map((path) => existsSync(path))).toEqual([true, false, false]);
    // Without such a list the whole folder goes, including the file that was spared before.
    await service.deleteProjectAssets('one', join(folder, 'elsewhere.png'));
    expect(existsSync(join(folder, 'canvas-edits', 'one'))).toBe(false);
  });
});

test('the pictures of a queue go with their canvas, except for those that works can be made from again', async () => {
  const stage = async (name: string): Promise<string> => {
    // The content is just the name, no picture at all: staging goes by extension and size.
    await writeFile(join(folder, name), name);
    return (await service.stageQueueImage('one', join(folder, name))).sourcePath;
  };
  const [named, forgotten] = [await stage('a.png'), await stage('b.png')];
  await service.deleteProjectAssets('one', undefined, [named]);
  expect([named, forgotten].map((path) => existsSync(path))).toEqual([true, false]);
  await service.deleteProjectAssets('one');
  expect(existsSync(named)).toBe(false);
});

describe('exports', () => {
  // Builds the 26 bytes of a PSD header: the signature '8BPS', two bytes for the version, and
  // zeros that Buffer.concat fills in up to the given length.
  const psd = (version: number): Buffer => Buffer.concat([Buffer.from([0x38, 0x42, 0x50, 0x53, 0, version])], 26);

  test('get names of their own in the chosen folder', async () => {
    // No folder has been chosen yet and the request names none to start from, which counts as
    // canceling.
    await expect(service.exportImage({ dataUrl: dataUrl(jpeg, 'JPG') })).rejects.toThrow('Export canceled.');
    chosenFolder = join(folder, 'chosen');
    const exported = [
      await service.exportImage({ dataUrl: dataUrl(jpeg, 'JPG') }),
      await service.exportBinaryImage({ mimeType: 'image/vnd.adobe.photoshop', bytes: psd(1), title: '杯子' }),
      await service.exportBinaryImage({ mimeType: 'image/jpeg', bytes: jpeg, format: 'JPEG' }),
    ];
    const names = [
      /^free-canvas_自由画布_.*\.jpg$/,
      /^杯子_个人画布分层_.*\.psd$/,
      /^personal-canvas_个人画布_.*\.jpg$/,
    ];
    expect(exported.map(({ fileName }) => fileName)).toEqual(names.map((name) => expect.stringMatching(name)));
    // The folder holds exactly the reported files, so no export replaced another or left a
    // temporary file.
    expect((await readdir(chosenFolder)).toSorted()).toEqual(exported.map(({ fileName }) => fileName).toSorted());
  });

  test('of the retouch editor ask for the folder from where the user exports to', async () => {
    const startDir = join(folder, 'exports');
    // The picker hands back the folder it was told to start from, so the file's place shows that
    // startDir reached it.
    await service.exportBinaryImage({ mimeType: 'image/jpeg', bytes: jpeg, format: 'jpg', startDir });
    expect(await readdir(startDir)).toHaveLength(1);
  });

  // Cutting the first byte leaves 25, one short of a header, while version 2 has the right length
  // but isn't accepted as PSD.
  test.each<[string, CanvasBinaryExportRequest]>([
    ['PSD 文件为空、损坏', { mimeType: 'image/vnd.adobe.photoshop', bytes: psd(1).subarray(1) }],
    ['不是有效的 PSD 文件', { mimeType: 'image/vnd.adobe.photoshop', bytes: psd(2) }],
    ['requested export format', { mimeType: 'image/png', bytes: png(''), format: 'jpg' }],
    ['do not match their MIME type', { mimeType: 'image/png', bytes: jpeg, format: 'png' }],
  ])('are refused: %s', async (message, request) => {
    // A target folder is given so that the refusal can't come from a canceled choice of folder.
    await expect(service.exportBinaryImage({ ...request, targetDir: folder })).rejects.toThrow(message);
  });
});
