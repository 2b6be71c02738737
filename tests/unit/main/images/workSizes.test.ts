/*
 * Checks that pictures and films are given the size at which they are shown, and that sizes are
 * remembered on disk for as long as a gallery names the file. The film is put together by hand
 * from the few MP4 boxes that hold a size.
 */
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import sharp from 'sharp';
import { expect, onTestFinished, test } from 'vitest';
import { WorkSizes } from '../../../../main/images/WorkSizes.ts';
import type { GalleryItem } from '../../../../shared/records/library.ts';

/**
 * A box starts with its length, which counts these 8 bytes too, and a name of four letters: 84
 * bytes of content give a length of 92.
 */
const box = (name: string, content: Buffer): Buffer => {
  const head = Buffer.alloc(8);
  head.writeUInt32BE(content.length + 8);
  head.write(name, 4, 'latin1');
  return Buffer.concat([head, content]);
};
/**
 * Width and height are fixed-point numbers of 16 and 16 bits; writing only the upper half gives
 * whole pixels.
 */
const track = (width: number, height: number): Buffer => {
  const header = Buffer.alloc(84);
  header.writeUInt16BE(width, 76);
  header.writeUInt16BE(height, 80);
  return box('trak', box('tkhd', header));
};

test('works tell their upright size, also after a restart and when the file has gone, as long as a gallery holds them', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'work-sizes-'));
  onTestFinished(() => rm(folder, { recursive: true }));
  const photo = join(folder, 'phone.jpg');
  const film = join(folder, 'film.mp4');
  await sharp({ create: { width: 40, height: 30, channels: 3, background: 'teal' } })
    .withMetadata({ orientation: 6 })
    .jpeg()
    .toFile(photo);
  // A sound track has no size and comes first, so the search must go on to the next track.
  const sound = track(0, 0);
  await writeFile(
    film,
    Buffer.concat([box('mdat', Buffer.alloc(5000)), box('moov', Buffer.concat([sound, track(1280, 720)]))]),
  );
  const items = [
    { imagePath: photo, mediaType: 'image' },
    { imagePath: film, mediaType: 'video' },
    { imagePath: join(folder, 'missing.png'), mediaType: 'image' },
  ] as GalleryItem[];
  let kept = items.map(({ imagePath }) => imagePath);
  // A new object for each read acts as a restart: what it knows of a deleted file can only come
  // from the folder.
  const read = async () => (await new WorkSizes(folder, () => kept).addTo(items)).map(({ dimensions }) => dimensions);
  const sizes = [{ width: 30, height: 40 }, { width: 1280, height: 720 }, undefined];
  expect(await read()).toEqual(sizes);
  await rm(photo);
  expect(await read()).toEqual(sizes);
  kept = [film];
  // This read lets the photo be forgotten; its own answer is not checked, as the next start is
  // what must no longer know the size.
  await read();
  expect(await read()).toEqual([undefined, sizes[1], undefined]);
});
