/*
 * Checks that a file too large for Node's ordinary `readFile` still arrives whole, by its length
 * and its last bytes.
 */
import { open } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { readLargeFile } from '../../../../shared/node/readLargeFile.ts';
import { createTestFolder } from '../../main/library/testLibrary.ts';

test('a file of more than 2 GiB is read to its end', async () => {
  const path = join(await createTestFolder(), 'large');
  // Five bytes past 2 GiB, so the marker at the end lies across the limit's far side.
  const size = 2 * 1024 ** 3 + 5;
  const file = await open(path, 'w');
  await file.write(Buffer.from('end'), 0, 3, size - 3); // the rest takes no room on the disk
  await file.close();
  const content = await readLargeFile(path);
  expect([content.length, Buffer.from(content.subarray(-3)).toString()]).toEqual([size, 'end']);
});
