/*
 * Bundles the endless writer into one script, runs it in eight processes at once and kills each
 * with SIGKILL after one to four reported numbers. The library is then opened from the same
 * folder, and the stored count is compared with the last number reported.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { join, resolve } from 'node:path';
import { build } from 'rolldown';
import { expect, test } from 'vitest';
import { AppDatabase } from '../../../../main/library/AppDatabase.ts';
import { createTestFolder } from './testLibrary.ts';

/** Kills the program right after it has reported the given number, then looks at what the next start finds. */
async function killAfter(
  reports: number,
  program: string,
  folder: string,
  size: number,
): Promise<[reported: number, found: number]> {
  // The output is piped so that it can be counted, while errors of the child show up in the test's
  // own output.
  const child = spawn(process.execPath, [program, folder, String(size)], { stdio: ['ignore', 'pipe', 'inherit'] });
  let output = '';
  child.stdout.on('data', (data: Buffer) => {
    output += data.toString();
    // Splitting gives one part more than there are line breaks: "1\n" has two parts, so with
    // reports = 1 the kill follows the first number. More numbers may still arrive before it takes
    // effect.
    if (output.split('\n').length > reports) child.kill('SIGKILL');
  });
  // The close event comes after the output streams have ended, so late numbers are counted too;
  // exit could come before them.
  await once(child, 'close');
  const database = new AppDatabase(folder);
  await database.init();
  const snapshot = JSON.parse(database.getGenerationWorkspaceSnapshot('ann') ?? '{}') as { count: number };
  return [output.trim().split('\n').length, snapshot.count];
}

test('a process that is killed at any moment leaves a whole file with all that was awaited', async () => {
  const folder = await createTestFolder();
  const program = join(folder, 'writeForever.mjs');
  await build({
    input: resolve(import.meta.dirname, 'writeForever.ts'),
    platform: 'node',
    output: { file: program, format: 'esm' },
  });
  // Indexes 0 to 3 run with an empty extra row and 4 to 7 with one of 40 million characters, each
  // group killed after 1, 2, 3 and 4 reports. Every process has a folder of its own.
  const kills = Array.from({ length: 8 }, (_, index) =>
    killAfter((index % 4) + 1, program, join(folder, String(index)), index < 4 ? 0 : 40_000_000),
  );
  for (const [reported, found] of await Promise.all(kills)) {
    expect(found).toBeGreaterThanOrEqual(reported);
    // The process may die after a write is complete but before its number is printed, so the file
    // can be one ahead. It must never be behind, as a number is printed after its save was
    // awaited.
    expect(found).toBeLessThanOrEqual(reported + 1);
  }
}, 180_000);
