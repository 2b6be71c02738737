/** Its only code, "0", leaves 16,384 blocks of pixels as they are; the next 14 bits could add some. */
const table = [0xff, 0xc4, 0, 20, 0x13, 1, ...Array.from({ length: 15 }, () => 0), 0xe0];
const scan = [0xff, 0xda, 0, 8, 1, 1, 3, 63, 63, 0, ...Array.from({ length: 20 }, () => 0)];

/** Lets a progressive JPEG of up to 10 million pixels go over them more often, each time without a change. */
export function addEmptyScans(picture: Uint8Array, count: number): Buffer {
  const scans = Array.from({ length: count }, () => Buffer.from(scan));
  return Buffer.concat([picture.subarray(0, -2), Buffer.from(table), ...scans, picture.subarray(-2)]);
}
