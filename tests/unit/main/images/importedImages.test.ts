/*
 * Follows pictures from the user's folder into the data folder and from there to the page. Imports
 * are checked for their bytes, names and size, and for refusing files that are damaged or costly
 * to decode. Reading is checked for staying inside the data folder and for converting print
 * colours, and background extensions for their exact ratio. Each test has a temporary folder with
 * the data folder inside it, so a file next to the data folder counts as outside.
 */
import { mkdir, mkdtemp, readFile, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import sharp from 'sharp';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { stageQueueImage } from '../../../../main/canvas/assets/stageQueueImage.ts';
import { ImageService } from '../../../../main/images/ImageService.ts';
import { RatioAdaptationService } from '../../../../main/ratio-adaptation/RatioAdaptationService.ts';
import { createLocalMediaResponse } from '../../../../main/window/createLocalMediaResponse.ts';
import { readLocalCanvasImage } from '../../../../main/images/readLocalCanvasImage.ts';
import { getErrorMessage } from '../../../../shared/node/getErrorMessage.ts';
import { withoutImportTime } from '../../../../shared/withoutImportTime.ts';
import { addEmptyScans } from '../../../doubles/addEmptyScans.ts';

let folder: string;
let userData: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'tovira-images-'));
  userData = join(folder, 'data');
  await mkdir(userData);
});
afterEach(() => rm(folder, { recursive: true }));

const draw = (width: number, height: number) => sharp({ create: { width, height, channels: 3, background: 'teal' } });

test('a photo is kept byte for byte, upright, under its true type', async () => {
  // Orientation 6 asks for a quarter turn: the pixels are stored as 300 by 200 but reported as 200
  // by 300. The bytes are JPEG although the name ends in .png.
  const sideways = await draw(300, 200).withMetadata({ orientation: 6 }).jpeg().toBuffer();
  const path = join(folder, '红 鞋.png');
  await writeFile(path, sideways);
  const image = await new ImageService(userData).importImage(path);
  expect(image).toMatchObject({
    mimeType: 'image/jpeg',
    dimensions: { width: 200, height: 300 },
    originalPath: path,
    sizeBytes: sideways.length,
  });
  // The name is the import time, the user's own name and the ending of the true type.
  expect(basename(image.sourceImagePath)).toMatch(/^\d{4}-\d\d-\d\dT[\d-]+Z-红 鞋\.jpg$/);
  expect(await readFile(image.sourceImagePath)).toEqual(sideways);
});

test('a photo that is used again, copy by copy, keeps the name that the user gave it', async () => {
  const service = new ImageService(userData);
  let path = join(folder, '红 鞋.png');
  await draw(10, 10).toFile(path);
  // Each round imports the copy made by the round before. The pattern below allows one time
  // prefix, so the old one must be replaced and not stacked.
  for (let use = 1; use <= 3; use += 1) ({ sourceImagePath: path } = await service.importImage(path));
  expect(basename(path)).toMatch(/^[\dT-]+Z-红 鞋\.png$/);
});

test('twenty photos at once stay twenty files under their name, however long it is', async () => {
  // 80 characters of 3 bytes plus the ending make 244 bytes; a time prefix of some 25 more would
  // pass the usual limit of 255, so the name has to be shortened.
  const path = join(folder, `${'长'.repeat(80)}.png`);
  await draw(10, 10).toFile(path);
  const service = new ImageService(userData);
  const images = await Promise.all(Array.from({ length: 20 }, () => service.importImage(path)));
  const names = images.map(({ sourceImagePath }) => basename(sourceImagePath));
  expect(new Set(names).size).toBe(20);
  // What tells the files apart lies within the part that withoutImportTime removes, so the user
  // sees one name for all twenty.
  expect(new Set(names.map(withoutImportTime)).size).toBe(1);
});

test('a spoilt picture leaves nothing behind', async () => {
  const path = join(folder, 'spoilt.png');
  const picture = await draw(300, 200).png().toBuffer();
  // Half of the file still has a whole header with a valid size; only decoding the pixels shows
  // the damage.
  await writeFile(path, picture.subarray(0, picture.length / 2));
  await expect(new ImageService(userData).importImage(path)).rejects.toThrow('无法读取所选图片');
});

test('a photo with thousands of empty scans is refused, instead of keeping the app busy for hours', async () => {
  const path = join(folder, 'scans.jpg');
  // A decoder may pass over the whole picture for each scan: 20,000 scans of 9 million pixels are
  // 180 thousand million steps from a rather small file.
  await writeFile(path, addEmptyScans(await draw(3000, 3000).jpeg({ progressive: true }).toBuffer(), 20_000));
  await expect(new ImageService(userData).importImage(path)).rejects.toThrow('无法读取所选图片');
  // Staging for the queue is a second way in and must refuse the same file, with its own message.
  await expect(stageQueueImage(userData, path, undefined)).rejects.toThrow('图片格式异常');
});

test('neither a strip of one pixel nor a picture that claims a thousand million of them keeps the app busy', async () => {
  const service = new ImageService(userData);
  const strip = join(folder, 'strip.png');
  await draw(1, 20_000).toFile(strip);
  const { dimensions, previewDataUrl } = await service.importImage(strip);
  expect(dimensions).toEqual({ width: 1, height: 20_000 });
  // Limiting the width alone would leave the strip 20,000 pixels high, so the preview must be
  // bounded in height too.
  const preview = await sharp(Buffer.from(previewDataUrl.split(',')[1]!, 'base64')).metadata();
  expect(preview.height).toBeLessThan(20_000);

  const claim = await draw(16, 16).jpeg().toBuffer();
  // Finds the marker of the baseline frame header. Two bytes of marker, two of length and one of
  // precision come first, so the height stands at 5 and the width at 7. The header then claims
  // 3,600 million pixels for a file of 16 by 16.
  const frame = claim.indexOf(Buffer.from([0xff, 0xc0]));
  claim.writeUInt16BE(60_000, frame + 5);
  claim.writeUInt16BE(60_000, frame + 7);
  const path = join(folder, 'claim.jpg');
  await writeFile(path, claim);
  await expect(service.importImage(path)).rejects.toMatchObject({
    message: expect.stringContaining('无法读取所选图片'),
    cause: { message: expect.stringContaining('pixel limit') },
  });
});

test('the page reads the pictures of the data folder and no others', async () => {
  const inside = join(userData, 'a.png');
  const outside = join(folder, 'b.png');
  await draw(10, 10).toFile(inside);
  await draw(10, 10).toFile(outside);
  await symlink(outside, join(userData, 'link.png'));
  await mkdir(join(folder, 'elsewhere'));
  await draw(10, 10).toFile(join(folder, 'elsewhere', 'c.png'));
  await symlink(join(folder, 'elsewhere'), join(userData, 'linked'));
  // Gives the type on success and the message on failure, so that each case below is a plain
  // comparison of strings.
  const read = (path: string) => readLocalCanvasImage(userData, path).then(({ mimeType }) => mimeType, getErrorMessage);
  expect(await read(inside)).toBe('image/png');
  expect(await read('a.png')).toBe('画布图片路径无效。');
  expect(await read(outside)).toBe('画布只能读取应用管理目录内的图片。');
  // The link itself is refused for not being a plain file.
  expect(await read(join(userData, 'link.png'))).toBe('画布图片不存在或不是普通文件。');
  // Here the last part of the path is a plain file and the path begins with the data folder; only
  // resolving the linked folder shows that it lies elsewhere.
  expect(await read(join(userData, 'linked', 'c.png'))).toBe('画布只能读取应用管理目录内的图片。');
  expect(await read(userData)).toBe('画布图片不存在或不是普通文件。');
});

test('a picture of a print shop comes to the page in the colours of screens', async () => {
  const path = join(userData, 'print.jpg');
  await draw(20, 20).toColourspace('cmyk').jpeg({ quality: 100 }).toFile(path);
  const { bytes } = await readLocalCanvasImage(userData, path);
  // Brings both pictures to sRGB first, since CMYK values could not be compared with screen
  // colours one by one.
  const read = (source: string | Uint8Array) => sharp(source).toColourspace('srgb').raw().toBuffer();
  expect(await sharp(bytes).metadata()).toMatchObject({ space: 'srgb', width: 20 });
  const [before, after] = await Promise.all([read(path), read(bytes)]);
  expect(Math.max(...before.map((value, offset) => Math.abs(value - after[offset]!)))).toBeLessThan(4);
  const shown = await createLocalMediaResponse(
    new Request(`vantelo-media://file/${encodeURIComponent(path)}`),
    userData,
  );
  // The media response must send the very bytes that the canvas reads, so both show the same
  // colours.
  expect(await shown.bytes()).toEqual(new Uint8Array(bytes));
});

test('a background extension is kept only in exactly its ratio', async () => {
  const photo = join(folder, 'cup.png');
  await draw(100, 100).toFile(photo);
  const { sourceImagePath } = await new ImageService(userData).importImage(photo);
  const service = new RatioAdaptationService(userData);
  const store = async (width: number, height: number, targetAspectRatio: string, path = sourceImagePath) => {
    const jpeg = await draw(width, height).jpeg().toBuffer();
    const dataUrl = `data:image/jpeg;base64,${jpeg.toString('base64')}`;
    return service.persistLocalBackgroundExtension({ sourceImagePath: path, targetAspectRatio, dataUrl });
  };
  // The ratio is reduced before it is kept, so 8:10 becomes 4:5, and storing it again under 4:5
  // leads to the same file.
  const kept = await store(1000, 1250, '8:10');
  expect(kept.derivative).toMatchObject({ kind: 'ratio-background-extension', targetAspectRatio: '4:5' });
  expect((await store(1000, 1250, '4:5')).sourceImagePath).toBe(kept.sourceImagePath);
  // There is no tolerance: 1000 times 5 is 5000, but 1251 times 4 is 5004.
  await expect(store(1000, 1251, '4:5')).rejects.toThrow('比例适配结果不是严格的 4:5');
  // This ratio is exact, so the refusal comes from the size alone.
  await expect(store(9000, 3000, '3:1')).rejects.toThrow('像素尺寸无效或过大');
  // The photo in the user's folder is not an imported copy and cannot be the source of an
  // extension.
  await expect(store(100, 100, '1:1', photo)).rejects.toThrow('只能对已导入Tovira的图片');

  // An imported original must survive this call, which deletes extensions only. Discarding the
  // same extension twice succeeds both times, so a caller may repeat it.
  await expect(service.discardLocalBackgroundExtension(sourceImagePath)).rejects.toThrow('只能清理Tovira创建的');
  expect(await service.discardLocalBackgroundExtension(kept.sourceImagePath)).toBe(true);
  expect(await service.discardLocalBackgroundExtension(kept.sourceImagePath)).toBe(true);
});
