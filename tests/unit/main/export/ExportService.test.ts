/*
 * Runs ExportService against real files in a temporary folder and reads back what it wrote. Photos
 * made with sharp go through the image, archive and video exports, and data URLs through
 * saveEditedImage; the tests then look at pixels, file names, warnings and errors. One service
 * without arguments is shared, while tests that need a folder prompt, a file check or a product
 * name build their own with that constructor argument. A partial failure is expected as a warning,
 * and one that leaves nothing to export may reject.
 */
import { mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import sharp from 'sharp';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { ExportService, inferTemplateName } from '../../../../main/export/ExportService.ts';
import { fileExists } from '../../../../shared/node/fileExists.ts';

let folder: string;
let targetDir: string;
// Only the path of targetDir is set here. The folder itself is not made, so an export has to
// create it, and a test can tell from its absence that nothing was written.
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'export-'));
  targetDir = join(folder, 'out');
});
afterEach(() => rm(folder, { recursive: true }));

const service = new ExportService();
const red = { r: 255, g: 0, b: 0 };
const blue = { r: 0, g: 0, b: 255 };

/** Red on the left and blue on the right as stored; upright, by its orientation, red is on top. */
async function savePhoto(name: string): Promise<string> {
  const path = join(folder, name);
  const left = await sharp({ create: { width: 16, height: 16, channels: 3, background: red } })
    .png()
    .toBuffer();
  // The stored picture is 32 by 16 and the orientation is only a tag beside it. An exporter that
  // copies the pixels without applying the tag gives a picture lying on its side.
  await sharp({ create: { width: 32, height: 16, channels: 3, background: blue } })
    .composite([{ input: left, left: 0, top: 0 }])
    .withMetadata({ orientation: 6 })
    .jpeg({ quality: 100 })
    .toFile(path);
  return path;
}

test.each([
  ['png', { format: 'png' }],
  ['jpg', { format: 'jpeg', chromaSubsampling: '4:4:4' }],
  ['webp', { format: 'webp' }],
] as const)('a phone photo is exported upright as %s', async (format, expected) => {
  const { exportedPaths } = await service.exportImages({
    targetDir,
    format,
    imagePaths: [await savePhoto('photo-1.jpg')],
  });
  const image = sharp(await readFile(exportedPaths[0]!));
  // The swapped sides, 16 by 32 instead of 32 by 16, prove that the picture was turned.
  expect(await image.metadata()).toMatchObject({ ...expected, width: 16, height: 32 });
  // Upright, rows 0 to 15 are red and rows 16 to 31 blue, so the point (4, 4) is red. A turn the
  // wrong way would put blue there. The limits of 200 and 50 leave room for what lossy formats
  // change.
  const [r, , b] = await image.extract({ left: 4, top: 4, width: 1, height: 1 }).raw().toBuffer();
  expect([r! > 200, b! < 50]).toEqual([true, true]);
});

test('transparent pictures get a white ground where the format needs one', async () => {
  const imagePath = join(folder, 'cut-out.png');
  // The invisible pixels are red underneath, so merely dropping the alpha channel would give red
  // and not white.
  await sharp({ create: { width: 8, height: 8, channels: 4, background: { ...red, alpha: 0 } } }).toFile(imagePath);
  const { exportedPaths } = await service.exportImages({ targetDir, format: 'jpg', imagePaths: [imagePath] });
  const pixels = await sharp(await readFile(exportedPaths[0]!))
    .raw()
    .toBuffer();
  expect([...pixels.subarray(0, 3)]).toEqual([255, 255, 255]);
});

test('what is gone holds up no others, and is named', async () => {
  // The check for existing files is the second constructor argument. The folder prompt before it
  // stays undefined, since every request here names its folder.
  const careful = new ExportService(undefined, fileExists);
  const gone = { imagePath: join(folder, 'gone.png'), originalName: '杯子' };
  const images = [gone, { imagePath: await savePhoto('photo.jpg'), originalName: '盘子' }];
  const warnings = ['文件已不在这台电脑上，未导出：杯子'];
  const answers = [
    await careful.exportImages({ targetDir, format: 'png', images }),
    await careful.exportImagesZip({ targetDir, images }),
  ];
  expect(answers).toMatchObject([
    { success: true, warnings },
    { success: true, warnings },
  ]);
  // With no picture left to export the call rejects, where a partly successful batch only warns.
  const alone = careful.exportImages({ targetDir, format: 'png', images: [gone] });
  await expect(alone).rejects.toThrow('文件已不在这台电脑上，无法导出。');
});

test('a batch is numbered by its places, and a second time skipped', async () => {
  const imagePath = await savePhoto('photo.jpg');
  const request = {
    targetDir,
    format: 'png',
    images: ['杯子', '盘子', '碗'].map((originalName) => ({ imagePath, originalName, templateName: '白底' })),
    filePreferences: { collisionPolicy: 'skip' },
  } as const;
  const first = await service.exportImages({ ...request, images: [...request.images] });
  // The day of the run is masked because it changes. The numbers 01 to 03 follow the place in the
  // batch: the three names differ anyway, so they do not come from collisions.
  expect(first.exportedFiles.map(({ fileName }) => fileName.replace(/\d{8}/, 'date'))).toEqual([
    '杯子_白底_date_01.png',
    '盘子_白底_date_02.png',
    '碗_白底_date_03.png',
  ]);
  // The same places lead to the same names, so all three are taken. Skipping everything is no
  // error: the call resolves with success false and one warning for each picture.
  expect(await service.exportImages({ ...request, images: [...request.images] })).toEqual({
    success: false,
    exportedFiles: [],
    exportedPaths: [],
    warnings: ['已跳过同名文件：杯子', '已跳过同名文件：盘子', '已跳过同名文件：碗'],
  });
});

test('an unknown format and a broken picture leave no file', async () => {
  const imagePaths = [await savePhoto('photo.jpg')];
  // The cast gets a format past the type checker that only a caller without types could send.
  const exportGif = service.exportImages({ targetDir, format: 'gif' as 'png', imagePaths });
  await expect(exportGif).rejects.toThrow('图片导出格式转换失败，未写入目标文件。');
  const photo = await readFile(imagePaths[0]!);
  // Half of the file still begins like a JPEG, so the damage shows only when the pixels are
  // decoded.
  await writeFile(join(folder, 'broken.jpg'), photo.subarray(0, photo.length / 2));
  const exportBroken = service.exportImages({ targetDir, format: 'png', imagePaths: [join(folder, 'broken.jpg')] });
  await expect(exportBroken).rejects.toThrow();
  // The target folder must not exist either, so the conversion has to succeed before anything is
  // created on disk.
  expect(await readdir(folder)).not.toContain('out');
});

test('archives keep both of two equal names', async () => {
  const imagePath = await savePhoto('photo.HEIC');
  // Cup and cup differ only in case and would overwrite each other when unpacked on a file system
  // that ignores case, so the second becomes cup_2. The slash and the colon turn into hyphens,
  // while the space stays.
  const images = ['Cup', 'cup', 'a/b: c'].map((originalName) => ({ imagePath, originalName }));
  const { exportedPaths } = await service.exportImagesZip({ targetDir, images });
  const archive = (await readFile(exportedPaths[0]!)).toString('latin1');
  // An archive holds each name twice, in the header before the data and in the directory at the
  // end, and splitting at two occurrences gives three pieces. Reading as latin1 keeps one
  // character for each byte, so the binary parts do no harm.
  for (const name of ['Cup.png', 'cup_2.png', 'a-b- c.png']) expect(archive.split(name)).toHaveLength(3);
  expect(exportedPaths[0]).toMatch(/历史作品_批量导出_.+\.zip$/);
  expect((await service.exportImagesZip({ targetDir, images: [] })).warnings).toEqual(['没有可导出的图片。']);
});

test('videos are copied under names of their own', async () => {
  const videoPath = join(folder, 'clip.MP4');
  await writeFile(videoPath, 'video');
  const { exportedPaths } = await service.exportVideos({ targetDir, videoPaths: [videoPath], filePreferences: {} });
  expect(exportedPaths[0]).toMatch(/clip_视频导出_\d{8}_01\.mp4$/);
  expect(await readFile(exportedPaths[0]!, 'utf8')).toBe('video');

  // The third constructor argument supplies a product name, which takes the place of the file's
  // own name, clip, and loses its .png.
  const informed = new ExportService(undefined, undefined, () => '杯子.png');
  const named = await informed.exportVideos({ targetDir, videoPaths: [videoPath], filePreferences: {} });
  expect(named.exportedPaths[0]).toMatch(/杯子_视频导出_\d{8}_01\.mp4$/);
});

test('pictures that are called after their content are exported under the name of their product', async () => {
  const informed = new ExportService(undefined, undefined, () => '杯子.png');
  const imagePath = await savePhoto('image-665aea8f7f2cfc7f12257268.jpg');
  // Both entries point to the same file, so only originalName decides. A name given by hand is
  // kept, with its space as a hyphen, and the one made of image- and a long hexadecimal number
  // gives way to the product.
  const images = ['红杯 v2', basename(imagePath)].map((originalName) => ({ imagePath, originalName }));
  const { exportedFiles } = await informed.exportImages({ targetDir, format: 'jpg', images, filePreferences: {} });
  expect(exportedFiles.map(({ fileName }) => fileName.split('_')[0])).toEqual(['红杯-v2', '杯子']);
});

const saveEdited = (dataUrl: string) => service.saveEditedImage({ targetDir, dataUrl, originalName: '杯子' });

test('an edited image is saved as it comes, if it is one', async () => {
  // The bytes are no real picture, which shows that they are written without being decoded. The
  // type is accepted in capitals and still leads to .jpg.
  const { success, imagePath } = await saveEdited(`data:image/JPEG;base64,${Buffer.from('pixels').toString('base64')}`);
  expect([success, await readFile(imagePath, 'utf8')]).toEqual([true, 'pixels']);
  expect(imagePath).toMatch(/杯子_编辑结果_.+\.jpg$/);
  // Refused are a type that is not supported, a payload without bytes and an address that is no
  // data URL.
  for (const dataUrl of ['data:image/gif;base64,AAAA', 'data:image/png;base64,', 'https://example.com/a.png']) {
    await expect(saveEdited(dataUrl)).rejects.toThrow('Unsupported edited image payload.');
  }
});

test('without a folder the user is asked, and may change their mind', async () => {
  const titles: string[] = [];
  // The prompt reads this variable at each call. Empty stands for a user who cancels, and the
  // assignment further down for one who picks a folder.
  let chosenFolder = '';
  const asking = new ExportService((title) => {
    titles.push(title);
    return Promise.resolve(chosenFolder);
  });
  const request = { targetDir: ' ', format: 'png', imagePaths: [await savePhoto('photo.jpg')] } as const;
  // The constant request has a readonly list of paths, so each call passes a copy that may be
  // changed.
  const exportImages = () => asking.exportImages({ ...request, imagePaths: [...request.imagePaths] });
  expect(await exportImages()).toMatchObject({ success: false, warnings: ['Export canceled.'] });
  expect((await asking.exportVideos({ videoPaths: [] })).warnings).toEqual(['Export canceled.']);
  expect((await asking.exportImagesZip({ images: [] })).warnings).toEqual(['Export canceled.']);
  // Saving an edited image rejects on cancelling, unlike the three exports, which resolve with a
  // warning.
  await expect(asking.saveEditedImage({ dataUrl: 'data:image/png;base64,AAAA' })).rejects.toThrow('Export canceled.');
  chosenFolder = targetDir;
  expect(await exportImages()).toMatchObject({ success: true, warnings: [] });
  expect(new Set(titles)).toEqual(new Set(['选择导出文件夹']));
});

// A hyphen and number at the end are cut off and the rest is the template. Without such a number,
// or with nothing before it, the general name is used.
test.each([
  ['/works/image-3.png', 'image'],
  ['/works/photo.png', '图片导出'],
  ['/works/-12.png', '图片导出'],
])('the template of %s is %s', (path, template) => {
  expect(inferTemplateName(path)).toBe(template);
});

test('a picture that stayed on another computer holds up none of the others', async () => {
  // The warning shows the name decoded from the percent signs of the address, not the address
  // itself.
  const images = [{ imagePath: 'local-only://%E6%9D%AF%E5%AD%90.png' }, { imagePath: await savePhoto('photo-1.jpg') }];
  const outcome = { success: true, warnings: ['文件在另一台电脑上，未导出：杯子.png'] };
  expect(await service.exportImages({ targetDir, format: 'png', images })).toMatchObject(outcome);
  expect(await service.exportImagesZip({ targetDir, images })).toMatchObject(outcome);
});
