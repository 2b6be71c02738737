/*
 * Checks how a picture is made to fit the limits on its sides and bytes, or is refused. The
 * pictures are drawn on the spot: flat ones shrink to very little and serve the tests of size,
 * noisy ones hardly compress and serve the tests of bytes. Refusals are tried with bare headers
 * and truncated files.
 */
import sharp, { type Sharp } from 'sharp';
import { expect, test } from 'vitest';
import { prepareCloudImage } from '../../../../main/cloud/prepareCloudImage.ts';
import { detectImageMimeType } from '../../../../shared/imageFileValidation.ts';
import type { ImageMimeType } from '../../../../shared/records/images.ts';

const plain = (width: number, height: number): Sharp =>
  sharp({ create: { width, height, channels: 3, background: '#369' } });

/** Hard to compress, and the same each time. */
function noisy(width: number, height: number): Sharp {
  // The largest product is about 1.04e14, which a number still holds exactly, so the sequence is
  // the same everywhere. The byte array keeps the lowest 8 bits: the first value, 48271, becomes
  // 143.
  let state = 1;
  const next = (): number => (state = (state * 48_271) % 2_147_483_647);
  const bytes = Uint8Array.from({ length: width * height * 3 }, next);
  return sharp(bytes, { raw: { width, height, channels: 3 } });
}

async function prepare(bytes: Buffer, options?: Parameters<typeof prepareCloudImage>[1], name = 'photo.old.bin') {
  // The type comes from the bytes, so the name can end in .bin without misleading anyone.
  const mimeType = detectImageMimeType(bytes) as ImageMimeType;
  return prepareCloudImage({ path: `/photos/${name}`, bytes, mimeType }, options);
}

test.each([
  ['a photo', plain(2000, 1500).jpeg()],
  ['a WebP picture', plain(300, 200).webp()],
  ['a very narrow picture', plain(2, 3000).jpeg()],
])('%s that fits is sent as it is', async (_name, picture) => {
  const bytes = await picture.toBuffer();
  const prepared = await prepare(bytes);
  // The very same buffer has to come back, not a copy encoded anew.
  expect(prepared.bytes).toBe(bytes);
  expect(prepared).toMatchObject({ fileName: 'photo.old.bin', optimized: false });
});

test('a large picture is scaled down and named after its new type', async () => {
  // 300 × 307 / 500 is 184.2, hence the height of 184. The WebP picture becomes a PNG, and only
  // the last suffix of its name is exchanged.
  const webp = await prepare(await plain(500, 300).webp().toBuffer(), { maximumDimension: 307 });
  expect(webp).toMatchObject({ mimeType: 'image/png', fileName: 'photo.old.png', optimized: true });
  expect(await sharp(webp.bytes).metadata()).toMatchObject({ format: 'png', width: 307, height: 184 });
  // A name without a suffix gets one.
  const jpeg = await prepare(await plain(400, 300).jpeg().toBuffer(), { maximumDimension: 200 }, 'photo');
  expect(jpeg).toMatchObject({ mimeType: 'image/jpeg', fileName: 'photo.jpg' });
});

test('a photo taken with the phone on its side reaches the model upright', async () => {
  const sky = await plain(60, 40).png().toBuffer();
  // Stored as 120 × 40 with blue on the left half. Orientation 6 asks for a quarter turn
  // clockwise, which puts the left edge on top and makes 40 × 120, scaled here to 20 × 60.
  const lying = await sharp({ create: { width: 120, height: 40, channels: 3, background: 'white' } })
    .composite([{ input: sky, left: 0, top: 0 }])
    .jpeg()
    .withMetadata({ orientation: 6 })
    .toBuffer();
  const { bytes } = await prepare(lying, { maximumDimension: 60 });
  const { data, info } = await sharp(bytes).raw().toBuffer({ resolveWithObject: true });
  expect([info.width, info.height]).toEqual([20, 60]);
  // The first byte is the red of the top left pixel, 51 in #369. The third from the end is the red
  // of the last pixel, close to 255 in white.
  expect(data[0]).toBeLessThan(100);
  expect(data.at(-3)).toBeGreaterThan(200);
});

test.each([
  ['a JPEG loses quality before size', noisy(500, 400).jpeg({ quality: 100 }), 90_000],
  ['a PNG loses size', noisy(500, 400).png(), 400_000],
])('%s until its bytes fit, always in the same way', async (_name, picture, maximumBytes) => {
  const bytes = await picture.toBuffer();
  const prepared = await prepare(bytes, { maximumBytes });
  expect(prepared.bytes.length).toBeLessThanOrEqual(maximumBytes);
  const { width } = await sharp(prepared.bytes).metadata();
  // The JPEG keeps its full width because lower quality was enough. The PNG has 600,000 bytes of
  // raw noise to bring under 400,000 and has to give up pixels.
  expect(width).toBe(prepared.mimeType === 'image/jpeg' ? 500 : 410);
  // A second run must give the same bytes, so the result depends on nothing but the input.
  const again = await prepare(bytes, { maximumBytes });
  expect(Buffer.compare(again.bytes, prepared.bytes)).toBe(0);
});

test('a picture that would have to become tiny is refused', async () => {
  const bytes = await noisy(100, 100).png().toBuffer();
  await expect(prepare(bytes, { maximumBytes: 1000 })).rejects.toThrow('图片自动优化后仍超过云端模型限制');
});

/** Only the first bytes of a PNG: enough to refuse it, too little to decode. */
function pngHeader(width: number, height: number): Buffer {
  const header = Buffer.from('89504e470d0a1a0a0000000d49484452000000000000000008020000000000000000', 'hex');
  // A PNG has its width at byte 16 and its height at byte 20, both big-endian.
  header.writeUInt32BE(width, 16);
  header.writeUInt32BE(height, 20);
  return header;
}

// 16,384 × 1954 is 32,014,336 pixels and too many; one row less makes 31,997,952 and passes, so
// that case fails only when the picture is decoded. Cutting at byte 20 takes away the height.
test.each([
  ['of 32 million pixels and more', pngHeader(16_384, 1954), '图片像素尺寸过大'],
  ['with too long a side', pngHeader(16_385, 1), '图片像素尺寸过大'],
  ['without width', pngHeader(0, 5), '图片尺寸无效'],
  ['that ends before its size', pngHeader(5, 5).subarray(0, 20), '无法读取图片尺寸'],
  ['of zeros after its signature', pngHeader(0, 0).fill(0, 8), '无法读取图片尺寸'],
  ['just small enough, but cut off', pngHeader(16_384, 1953), '无法为云端模型读取这张图片'],
])('a picture %s is refused', async (_name, bytes, message) => {
  await expect(prepare(bytes)).rejects.toThrow(message);
});

test('half a photo is refused, although its size can be read', async () => {
  const bytes = await noisy(300, 300).jpeg().toBuffer();
  // A photo this small would be sent unchanged, so the refusal shows that it is decoded even when
  // nothing has to be altered.
  await expect(prepare(bytes.subarray(0, bytes.length / 2))).rejects.toThrow('无法为云端模型读取这张图片');
});
