/*
 * Checks how image files are accepted from disk: by their leading bytes, by their size, and as a
 * group by their total size. The files are little more than a few first bytes, extended to the
 * wanted length where a limit is tested, so even gigabytes cost next to nothing. They share one
 * folder, which is removed after the last test.
 */
import { mkdtemp, rm, truncate, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import {
  readValidatedGenerationImages,
  readValidatedImageFile,
} from '../../../../main/images/readValidatedImageFile.ts';

/**
 * These eight bytes alone pass as a PNG; the first seven do not.
 */
const png = [0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a];
const mebibyte = 1024 * 1024;
let folder: string;

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'image-files-'));
});
afterAll(() => rm(folder, { recursive: true }));

/** A file with these first bytes; the rest of its size is a hole that takes no room on the disk. */
async function makeFile(name: string, bytes: number[], size = bytes.length): Promise<string> {
  const path = join(folder, name);
  await writeFile(path, Uint8Array.from(bytes));
  await truncate(path, size);
  return path;
}

test('the leading bytes tell the type, not the name', async () => {
  const path = await makeFile('photo.jpg', png);
  expect(await readValidatedImageFile(path)).toEqual({ path, bytes: Buffer.from(png), mimeType: 'image/png' });
  // The four bytes between RIFF and WEBP are a length field. They do not match the file here, and
  // it is accepted all the same.
  const webp = await makeFile('a', [...Buffer.from('RIFF1234WEBP')]);
  expect((await readValidatedImageFile(webp)).mimeType).toBe('image/webp');
});

// RIFF also holds sound, so the second name has to be looked at as well. A GIF is refused although
// it is a picture.
test.each([
  ['empty.png', []],
  ['short.png', png.slice(0, 7)],
  ['sound.webp', [...Buffer.from('RIFF1234WAVE')]],
  ['moving.gif', [...Buffer.from('GIF89a')]],
])('refuses %s', async (name, bytes) => {
  await expect(readValidatedImageFile(await makeFile(name, bytes), '商品图')).rejects.toThrow(
    '商品图的真实文件类型不受支持，请上传 PNG、JPEG 或 WebP 图片。',
  );
});

test('a folder is called a folder', async () => {
  await expect(readValidatedImageFile(folder)).rejects.toThrow('是文件夹');
});

test('one byte above the limit is too much, and a huge file is refused unread', async () => {
  // The limit itself is allowed: exactly 20 MiB passes and one byte more does not.
  await expect(readValidatedImageFile(await makeFile('full', png, 20 * mebibyte))).resolves.toBeDefined();
  await expect(readValidatedImageFile(await makeFile('over', png, 20 * mebibyte + 1))).rejects.toThrow(
    '图片超过 20MB，请压缩后重试。',
  );
  // Node refuses to read this much, with a message that says nothing to the user.
  await expect(
    readValidatedImageFile(await makeFile('film', png, 5000 * mebibyte), '画布图片', 50 * mebibyte),
  ).rejects.toThrow('画布图片超过 50MB，请压缩后重试。');
});

test('a missing file is reported before a wrong limit', async () => {
  // The file is looked at before the limit is judged, so the missing file decides the message.
  // With a file in place, a limit that is not a whole number is reported.
  await expect(readValidatedImageFile(join(folder, 'missing'), '图片', 0)).rejects.toThrow('ENOENT');
  await expect(readValidatedImageFile(await makeFile('any', png), '图片', 1.5)).rejects.toThrow(
    '图片大小上限配置无效。',
  );
});

test('five full images pass together, a sixth does not', async () => {
  // Five times 20 MiB is exactly the 100 MiB allowed, and the 8 bytes of the sixth go beyond it. A
  // path that is listed repeatedly counts each time.
  const path = await makeFile('full', png, 20 * mebibyte);
  const images = Array.from({ length: 5 }, () => ({ path }));
  await expect(readValidatedGenerationImages(images)).resolves.toHaveLength(5);
  await expect(readValidatedGenerationImages([...images, { path: await makeFile('small', png) }])).rejects.toThrow(
    '本次任务上传图片总量超过 100MB，请减少图片数量或压缩后重试。',
  );
});
