// What costs more after ten years than after one, though its work is the same: 32,000 works against 3,200.
import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import sharp from 'sharp';
import { AppDatabase } from '../../main/library/AppDatabase.ts';
import { CloudSyncCandidates } from '../../main/sync/CloudSyncCandidates.ts';
import { LocalFiles } from '../../main/sync/LocalFiles.ts';
import { CanvasWorkflowRunner } from '../../main/workflow/CanvasWorkflowRunner.ts';
import { compareTimes, measureTime, type Measurement } from './compareTimes.ts';
import { createGrownLibrary } from './grownLibrary.ts';
import { inFolder } from './inFolder.ts';
import { openHistory } from './openHistory.ts';

/**
 * The large library has ten times as many, and the one for the sync has just this number.
 */
const fewWorks = 3200;

/**
 * Each task runs on both libraries, and its time on the large one is set against that on the small
 * one. A task whose cost doesn't depend on the library's size should take about the same in both.
 */
export const measure = (): Promise<Measurement[]> =>
  inFolder(async (folder) => {
    const small = await openLibrary(join(folder, 'small'), fewWorks);
    const large = await openLibrary(join(folder, 'large'), 10 * fewWorks);
    // A task gets its library as an argument, so the very same function is measured on both.
    const tasks: [name: string, task: (library: Library) => unknown][] = [
      ['What an order looks up', ({ database }) => lookUpOrder(database)],
      ['A work into the gallery', ({ database }) => database.unsaved.addGalleryItem('user', galleryRequest())],
      ['What lies in the bin', ({ database }) => database.listTrashedJobs('user')],
      ['Jobs to take up at a return to the window', ({ database }) => database.listPendingImageJobs('user')],
      ['Workflows to take up at a return to the window', ({ runner }) => runner.resumeForUser('user')],
      ['The history while a job runs', ({ listHistory }) => listHistory()],
    ];
    const measurements: Measurement[] = [];
    for (const [name, task] of tasks) {
      const base = await measureTime(() => task(small));
      measurements.push(compareTimes(name, await measureTime(() => task(large)), base, 'a tenth of the library'));
    }
    // The sync gets a third folder, since its measurement stores links that the other libraries
    // don't have.
    return [...measurements, await measurePreparing(join(folder, 'synced'))];
  });

interface Library {
  database: AppDatabase;
  runner: CanvasWorkflowRunner;
  listHistory: () => Promise<unknown>;
}

/** As it is some time after a start. */
async function openLibrary(folder: string, workCount: number): Promise<Library> {
  // The library is written through one database and read through another, so nothing the first
  // held in memory helps the measured one.
  await createGrownLibrary(folder, 'user', workCount);
  const database = new AppDatabase(folder);
  await database.init();
  const runner = new CanvasWorkflowRunner({ database, onProgress: () => undefined } as never);
  // Resuming and listing are each done once here, so that the measured calls are not the first
  // ones.
  await runner.resumeForUser('user');
  const listHistory = openHistory(database);
  await listHistory();
  return { database, runner, listHistory };
}

/** What the sync looks through at each start, when the cloud has it all. */
async function measurePreparing(folder: string): Promise<Measurement> {
  const picture = join(folder, 'picture.png');
  await createGrownLibrary(folder, 'user', fewWorks, picture);
  // The picture can only be written now, as createGrownLibrary makes the folder. The jobs needed
  // no more than its path.
  await sharp({ create: { width: 8, height: 8, channels: 3, background: 'teal' } }).toFile(picture);
  // Each call builds a new database, new candidates and new file access on the same folder, so a
  // second start knows only what the first has stored.
  const start = async () => {
    const database = new AppDatabase(folder);
    await database.init();
    const candidates = new CloudSyncCandidates(folder, database, new LocalFiles(folder));
    return { database, prepare: () => candidates.prepareCandidates('user', '') };
  };
  const { database, prepare } = await start();
  // This must be measured before the loop below stores its links, or it would no longer show the
  // cost without them.
  const anew = await measureTime(prepare, 1);
  for (const { kind, localId, contentHash = '', parts } of (await prepare()).values()) {
    // Every candidate is entered as synced under its own content hash. Its local id serves as the
    // cloud id too, as no cloud takes part.
    const link = { kind, localId, contentHash, cloudItemId: localId, revision: 1, status: 'synced' };
    await database.unsaved.upsertCloudSyncEntity({ ...link, userId: 'user', assetRefs: [] }, parts);
  }
  // The links have to be in the folder before the next start opens it.
  await database.persist();
  const next = await start();
  const name = 'What a start prepares for the sync';
  return compareTimes(name, await measureTime(next.prepare, 1), anew, 'preparing all works anew');
}

/**
 * Both look for something the library doesn't hold: a new random key, and a picture name where the
 * jobs have numbered ones. A search thus can't end early at a match.
 */
function lookUpOrder(database: AppDatabase): void {
  database.listImageJobsForDedup('user', randomUUID());
  database.findPictureName('user', '/source-images/cup.png');
}

/**
 * Shared by both libraries and never reset, so no two gallery requests name the same picture. The
 * first one names job-1.
 */
let shownWorks = 0;

function galleryRequest() {
  shownWorks += 1;
  return { imagePath: `/generated-images/job-${shownWorks}/white.png`, title: '', mediaType: 'image' } as const;
}
