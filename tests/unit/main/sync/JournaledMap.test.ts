/*
 * Saves a JournaledMap to a real file, reopens it with a new instance and checks that the newest
 * value of a key comes back. The tests also leave a half-written line at the journal's end and
 * block its path, to see that loading and saving recover.
 */
import { appendFile, mkdir, readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { JournaledMap } from '../../../../main/sync/JournaledMap.ts';
import { createTestFolder } from '../library/testLibrary.ts';

async function open(path: string) {
  const map = new JournaledMap<[key: string, value: number]>(path);
  await map.load();
  return map;
}

test('the newest entries outlast the process, in a journal that stays short', async () => {
  const path = join(await createTestFolder(), 'journal.jsonl');
  for (let start = 0; start < 5; start += 1) {
    const map = await open(path);
    for (let value = 0; value < 20; value += 1) {
      map.set(['thumbnail', start * 20 + value]);
      map.set([`work ${value}`, start]);
      await map.save();
    }
    await appendFile(path, '\n["work 0",'); // the process dies while it writes
  }
  const map = await open(path);
  expect(map.get('thumbnail')).toEqual(['thumbnail', 99]);
  expect([...map.entries()].filter(([, value]) => value === 4)).toHaveLength(20);
  // Five rounds set 200 entries under just 21 keys, so fewer than 60 lines means that outdated
  // entries do not pile up.
  expect((await readFile(path, 'utf8')).split('\n').length).toBeLessThan(60);
});

test('what could not be written is written the next time', async () => {
  const path = join(await createTestFolder(), 'journal.jsonl');
  const map = await open(path);
  // A folder in the journal's place makes the write fail.
  await mkdir(path);
  map.set(['a', 1]);
  await expect(map.save()).rejects.toThrow('EISDIR');
  await rm(path, { recursive: true });
  map.set(['b', 2]);
  await map.save();
  expect([...(await open(path)).entries()]).toEqual([
    ['a', 1],
    ['b', 2],
  ]);
});
