/*
 * Asks for pictures through the local media response with a wanted width and checks whether a
 * small WebP copy or the picture itself comes back. Each test starts with a new folder and its own
 * copies object. The answer is decoded to learn its real width, while the folder of copies is
 * listed to see what was kept on the disk.
 */
import { mkdir, readdir, rm, stat, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import sharp from 'sharp';
import { beforeEach, expect, test } from 'vitest';
import { SmallCopies, smallCopiesFolder } from '../../../../main/images/SmallCopies.ts';
import { createLocalMediaResponse } from '../../../../main/window/createLocalMediaResponse.ts';
import { createTestFolder } from '../library/testLibrary.ts';

let root: string;
let copies: SmallCopies;
beforeEach(async () => {
  root = await createTestFolder();
  copies = new SmallCopies(root);
  await mkdir(join(root, 'works'));
});

/**
 * The height is twice the width, so a copy scaled to 320 by the wrong side would show.
 */
const draw = (width: number, background = 'red') =>
  sharp({ create: { width, height: 2 * width, channels: 4, background } });

/** The type and the width of what the page gets. */
async function ask(name: string, width = 320): Promise<unknown[]> {
  const address = `vantelo-media://file/${encodeURIComponent(join(root, 'works', name))}?width=${width}`;
  const answer = await createLocalMediaResponse(new Request(address), root, copies);
  const bytes = Buffer.from(await answer.arrayBuffer());
  // An answer that is no picture, such as that for a missing file, gives an undefined width
  // instead of an exception.
  const facts = await sharp(bytes)
    .metadata()
    .catch(() => null);
  return [answer.status, answer.headers.get('content-type'), facts?.width];
}

const listCopies = async () =>
  (await readdir(join(root, smallCopiesFolder), { recursive: true }).catch(() => [])).filter((name) =>
    name.endsWith('.webp'),
  );

test('a large picture is shown as one small copy, made anew when it has vanished or the picture was replaced', async () => {
  const path = join(root, 'works', '茶 杯.png');
  await draw(900).png().toFile(path);
  const small = [200, 'image/webp', 320];
  // Requests that arrive together for one picture must end in a single file.
  expect(await Promise.all([ask('茶 杯.png'), ask('茶 杯.png'), ask('茶 杯.png')])).toEqual([small, small, small]);
  expect(await listCopies()).toHaveLength(1);
  await rm(join(root, smallCopiesFolder), { recursive: true });
  expect(await ask('茶 杯.png')).toEqual(small);

  // The path stays the same while the content changes, so a copy found by path alone would still
  // be red.
  await draw(800, 'blue').png().toFile(path);
  const { mtimeMs } = await stat(path);
  const copy = await copies.get(join('works', '茶 杯.png'), await stat(path), 320);
  // The first pixel is compared by thresholds, since compression may shift exact values: low red,
  // low green and high blue mean the new picture.
  expect([...(await sharp(copy!).raw().toBuffer()).subarray(0, 3)].map((value) => value > 128)).toEqual([
    false,
    false,
    true,
  ]);
  // Tidying leaves just the copy whose name holds the modification time of the present file, and
  // none once the picture is gone.
  await copies.tidy();
  expect(await listCopies()).toEqual([expect.stringContaining(`${Math.trunc(mtimeMs)}`)]);
  await rm(path);
  await copies.tidy();
  expect(await listCopies()).toEqual([]);
});

test('a picture whose name leaves no room for more gets its small copy too', async () => {
  // 83 characters of 3 bytes plus 4 for the ending make 253; file systems commonly allow 255, so a
  // copy cannot be named by adding to this name.
  const name = `${'杯'.repeat(83)}.png`; // 253 bytes
  await draw(900)
    .png()
    .toFile(join(root, 'works', name));
  expect(await ask(name)).toEqual([200, 'image/webp', 320]);
  expect(await listCopies()).toHaveLength(1);
});

test('small, moving, drawn and damaged pictures are shown themselves', async () => {
  await draw(300).jpeg().toFile(join(root, 'works/small.jpg'));
  const frames = [await draw(400).png().toBuffer(), await draw(400, 'blue').png().toBuffer()];
  await sharp(frames, { join: { animated: true } })
    .gif()
    .toFile(join(root, 'works/moving.gif'));
  await writeFile(join(root, 'works/drawn.svg'), '<svg xmlns="http://www.w3.org/2000/svg" width="900" height="9"/>');
  // The first 400 bytes keep the PNG header, but the pixel data breaks off, so no copy can be made
  // and the file itself is sent.
  await writeFile(join(root, 'works/damaged.png'), (await draw(900).png().toBuffer()).subarray(0, 400));
  expect(await ask('small.jpg')).toEqual([200, 'image/jpeg', 300]);
  expect(await ask('moving.gif')).toEqual([200, 'image/gif', 400]);
  expect(await ask('drawn.svg')).toEqual([200, 'image/svg+xml', 900]);
  expect((await ask('damaged.png')).slice(0, 2)).toEqual([200, 'image/png']);
  expect((await ask('missing.png'))[0]).toBe(404);
  expect(await listCopies()).toEqual([]);
});
