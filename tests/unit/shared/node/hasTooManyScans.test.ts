/*
 * Checks that a JPEG with far too many scans is refused while ordinary photos and other files
 * pass. The test pictures come from one block of random pixels, with empty scans added.
 */
import { randomBytes } from 'node:crypto';
import sharp from 'sharp';
import { expect, test } from 'vitest';
import { hasTooManyScans } from '../../../../shared/node/hasTooManyScans.ts';
import { addEmptyScans } from '../../../doubles/addEmptyScans.ts';

const pixels = sharp(randomBytes(90_000), { raw: { width: 300, height: 100, channels: 3 } });
const photo = await pixels.clone().jpeg({ quality: 100, progressive: true }).toBuffer();
const scans = addEmptyScans(photo, 200);
/** As a preview lies in a photo: in a part that decoders pass over. */
const preview = Buffer.concat([photo.subarray(0, 2), Buffer.from([0xff, 0xe1, 0x20, 0]), Buffer.alloc(0x1ffe)]);
// Offset 6 skips the start marker and the 4 bytes of segment header. The last 0x1f00 bytes of the
// scans fit into the 0x1ffe of payload.
scans.copy(preview, 6, scans.length - 0x1f00);

// Losing the last 5 bytes must not hide the scans, and bytes behind the picture's end must not
// count.
test.each<[of: string, bytes: Uint8Array, expected: boolean]>([
  ['an ordinary photo', photo, false],
  ['one that a camera has split up', addEmptyScans(photo, 50), false],
  ['one with 200 more scans', scans, true],
  ['the same, cut off', scans.subarray(0, -5), true],
  ['one with such a picture inside', Buffer.concat([preview, photo.subarray(2)]), false],
  ['one with such a picture behind it', Buffer.concat([photo, scans]), false],
  ['a file that ends in a marker', Uint8Array.of(0xff, 0xd8, 0xff, 0xe1), false],
  ['a PNG picture', await pixels.clone().png().toBuffer(), false],
])('%s: refused is %s', (_of, bytes, expected) => {
  expect(hasTooManyScans(bytes)).toBe(expected);
});
