/*
 * Damages the files of one computer in the middle of a played stretch of work and expects that
 * nothing is lost or comes back. Each case names one or two files and what happens to them;
 * createDisaster turns that into the two hooks that playComputers calls, first prepare and later
 * strike.
 */
import { cp, mkdtemp, readdir, rm, stat, truncate } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type StandIn, startStandIn } from '../../../doubles/startStandIn.ts';
import { type Disaster, playComputers } from './playComputers.ts';

let standIn: StandIn;
beforeAll(async () => void (standIn = await startStandIn()));
afterAll(() => standIn.stop());

const files = [
  'lensmora.sqlite',
  'sync-states.jsonl',
  'file-digests.jsonl',
  'prepared-jobs.jsonl',
  'pictures',
  'cloud-cache',
];
const damages = ['missing', 'empty', 'half', 'yesterday'] as const;
type Damage = [file: string, damage: (typeof damages)[number]];

/**
 * Six files with four damages each give 24 single cases.
 */
const singles: Damage[][] = files.flatMap((file) => damages.map((damage): Damage[] => [[file, damage]]));
/**
 * Two damages of the same file are left out: of 276 pairs 36 fall away, and 240 remain.
 */
const pairs = singles.flatMap(([one], index) =>
  singles.slice(index + 1).flatMap(([other]): Damage[][] => (one![0] === other![0] ? [] : [[one!, other!]])),
);
// All pairs: SYNC_DISASTERS=all npx vitest run --project unit disasters
const isWhole = process.env.SYNC_DISASTERS === 'all';
/**
 * Every fortieth of the 240 pairs makes 6, so a usual run has 30 cases.
 */
const cases = [...singles, ...pairs.filter((_, index) => isWhole || index % 40 === 0)];

/** What the names above stand for in a folder. */
async function listPaths(folder: string, file: string): Promise<string[]> {
  // A folder that can't be read counts as empty.
  const entries = await readdir(folder, { recursive: true, withFileTypes: true }).catch(() => []);
  return entries
    .filter((entry) => entry.isFile())
    .map((entry) => join(entry.parentPath, entry.name).slice(folder.length + 1))
    .filter((path) => (file === 'pictures' ? /^(?:\d+\.png$|canvas-inputs)/.test(path) : path.startsWith(file)));
}

async function createDisaster(damaged: Damage[]): Promise<Disaster> {
  const yesterday = await mkdtemp(join(tmpdir(), 'tovira-yesterday-'));
  return {
    prepare: (folder) => cp(folder, yesterday, { recursive: true }),
    async strike(folder) {
      for (const [file, damage] of damaged) {
        for (const path of await listPaths(folder, file)) {
          const place = join(folder, path);
          if (damage === 'empty') await truncate(place, 0);
          else if (damage === 'half') await truncate(place, Math.floor((await stat(place)).size / 2));
          else await rm(place);
        }
        // Today's files are gone by now, so one that didn't exist yesterday stays away.
        if (damage !== 'yesterday') continue;
        for (const path of await listPaths(yesterday, file)) await cp(join(yesterday, path), join(folder, path));
      }
      await rm(yesterday, { recursive: true });
    },
  };
}

/**
 * The index is part of the seed, so a pair can have another seed when all pairs run: the second
 * one chosen is 25 here and 64 there.
 */
const namedCases = cases.map((damaged, index) => ({
  name: damaged.map((words) => words.join(' ')).join(' and '),
  seed: `${process.env.SYNC_SEED ?? 1}-${index}`,
  damaged,
}));

test.each(namedCases)('nothing is lost or comes back with $name on one computer ($seed)', async ({ seed, damaged }) => {
  const complaints = await playComputers(() => standIn, seed, {
    disaster: await createDisaster(damaged),
    log: process.env.SYNC_LOG !== undefined,
  });
  expect(complaints.join('\n')).toBe('');
});
