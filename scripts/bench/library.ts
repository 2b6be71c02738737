// What the works library costs once it has grown to 5,000 jobs and 100 MB.
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { AppDatabase } from '../../main/library/AppDatabase.ts';
import { writeFileAtomically } from '../../shared/node/writeFileAtomically.ts';
import type { ImageGenerationJob } from '../../shared/records/generation.ts';
import { compareTimes, measureTime, type Measurement } from './compareTimes.ts';
import { inFolder } from './inFolder.ts';
import { openHistory } from './openHistory.ts';

/**
 * The 20,000 bytes are one prompt of ASCII letters, so characters and bytes are equal in number.
 */
const jobCount = 5000;
const jobBytes = 20_000;

export const measure = (): Promise<Measurement[]> =>
  inFolder(async (folder) => {
    const database = await createLargeLibrary(folder);
    // Read once all jobs are stored, so the plain write below handles as many bytes as the
    // library's file has.
    const image = await readFile(database.dbPath);
    // This is the base for the changes: the same bytes written by the same helper to a file beside
    // the library, with no database involved.
    const plainWrite = await measureTime(() => writeFileAtomically(join(folder, 'plain'), image, { mode: 0o600 }));
    // Stores a job under an id that exists already, so the library doesn't grow while it is
    // measured.
    const change = (id: number) => database.upsertJob(createJob(id));
    const compare = async (name: string, task: () => unknown, base: number, baseName: string) =>
      compareTimes(name, await measureTime(task), base, baseName);
    // The base for the listings: what it takes to read all 5,000 jobs.
    const parseAll = await measureTime(() => database.listAllStoredJobs('user'));
    const listHistory = openHistory(database);
    // The first listing is left out of the measurement, which is about asking again after a
    // change.
    await listHistory();
    // The entries are awaited one by one, so no two measurements overlap. The ten changes are held
    // against ten plain writes, so a ratio of 0.1 would mean that they cost as much as one.
    // Claiming touches no row because every job already belongs to 'user'.
    return [
      await compare('One change in the library', () => change(0), plainWrite, 'a plain write of the file'),
      await compare(
        'Ten changes at once',
        () => Promise.all(Array.from({ length: 10 }, (_, id) => change(id))),
        10 * plainWrite,
        'ten plain writes',
      ),
      await compare(
        'A change that touches no row',
        () => database.claimUnownedJobs('user'),
        plainWrite,
        'a plain write of the file',
      ),
      await compare('Listing 50 of 5,000 jobs', () => database.listJobs('user', 50), parseAll, 'reading them all'),
      await compare(
        'The history on the page after a change',
        async () => {
          // The change isn't awaited, so the listing is asked for while it may still be under way.
          void change(0);
          await listHistory();
        },
        parseAll,
        'reading all jobs',
      ),
      await compare('Listing an empty bin', () => database.listTrashedJobs('user'), parseAll, 'reading all jobs'),
    ];
  });

async function createLargeLibrary(folder: string): Promise<AppDatabase> {
  const database = new AppDatabase(folder);
  await database.init();
  // All upserts are started together and awaited as one, so the library is returned with every job
  // in it.
  await Promise.all(Array.from({ length: jobCount }, (_, id) => database.upsertJob(createJob(id))));
  return database;
}

function createJob(id: number): ImageGenerationJob {
  // One second lies between two jobs, so their order by time is that of their ids.
  const time = new Date(id * 1000).toISOString();
  return {
    id: `job-${id}`,
    userId: 'user',
    mediaType: 'image',
    request: {
      providerId: 'cloud',
      modelId: 'model',
      sourceImagePath: '',
      presetIds: [],
      fidelity: 'high',
      outputCount: 1,
      aspectRatio: '1:1',
      exportFormat: 'png',
    },
    sourceImagePath: '',
    status: 'completed',
    results: [],
    errors: [],
    promptSnapshots: { white: 'x'.repeat(jobBytes) },
    createdAt: time,
    updatedAt: time,
  };
}
