import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { BackendClient } from '../../../../main/cloud/BackendClient.ts';
import { AppDatabase } from '../../../../main/library/AppDatabase.ts';
import { CloudLibrarySyncService } from '../../../../main/sync/CloudLibrarySyncService.ts';
import type { ImageGenerationJob } from '../../../../shared/records/generation.ts';
import { startRestorableStandIn } from '../../../doubles/startRestorableStandIn.ts';
import { createWorkflow } from '../library/canvasRecords.ts';
import { createImageJob } from '../library/testLibrary.ts';

const account = { username: 'seller', password: 'long enough' };
let backend: Awaited<ReturnType<typeof startRestorableStandIn>>;
let folders: string[];
beforeEach(async () => {
  folders = [];
  backend = await startRestorableStandIn();
  // The account has to exist before openComputer logs in, so a passing client signs it up here.
  await new BackendClient(backend.getStandIn().dataDir, backend.getStandIn().url).signUp(account);
});
afterEach(async () => {
  await backend.stop();
  for (const folder of folders) await rm(folder, { recursive: true });
});

/** A computer that is on all the time. */
async function openComputer() {
  const folder = await mkdtemp(join(tmpdir(), 'tovira-rewound-'));
  folders.push(folder);
  const database = new AppDatabase(folder);
  await database.init();
  const backendClient = new BackendClient(folder, backend.getStandIn().url);
  const { userId } = await backendClient.login(account);
  const service = new CloudLibrarySyncService({ userDataPath: folder, database, backendClient });
  await service.syncNow();
  return {
    sync: () => service.syncNow(),
    // Stores the work on this computer only; it travels with the next sync. The same goes for
    // trashWork, restoreWork, deleteCanvas and makeCanvas, whereas describeWork, rename and look
    // sync by themselves and can therefore reject.
    async makeWork(id: string) {
      const imagePath = join(folder, `${id}.png`);
      await writeFile(imagePath, id);
      const results = [{ resultId: '1', imagePath }] as never;
      const now = new Date().toISOString();
      await database.upsertJob(createImageJob(id, { userId, results, createdAt: now, updatedAt: now }));
    },
    async describeWork(id: string, productBrief: string) {
      const job = database.getJobForUser(id, userId) as ImageGenerationJob;
      await database.upsertJob({ ...job, request: { ...job.request, productBrief } });
      await service.syncNow();
    },
    trashWork: (id: string) => database.trashJob(id, userId),
    restoreWork: (id: string) => database.restoreJob(id, userId),
    deleteCanvas: (id: string) => database.deleteCanvasProject(userId, id),
    listWorks: () => database.listJobs(userId).map(({ id }) => id),
    async makeCanvas() {
      return (await database.saveCanvasProject(userId, createWorkflow([]))).id;
    },
    async rename(id: string, title: string) {
      await database.saveCanvasProject(userId, { ...database.getCanvasProject(userId, id)!, title });
      await service.syncNow();
    },
    // Changes the viewport and leaves the title alone, so a test can save a canvas and sync
    // without adding a rename.
    async look(id: string) {
      await database.saveCanvasProject(userId, { ...database.getCanvasProject(userId, id)!, viewport: { panX: 9 } });
      await service.syncNow();
    },
    getTitle: (id: string) => database.getCanvasProject(userId, id)?.title,
    listTitles: () => database.listCanvasProjects(userId).map(({ title }) => title),
  };
}

test.each([
  ['data', true],
  ['database', false],
])('beside a cloud with the %s of yesterday nothing is lost, and new work goes on travelling', async (_, hasFiles) => {
  const [studio, laptop] = [await openComputer(), await openComputer()];
  const edited = await studio.makeCanvas();
  await studio.sync();
  // The backup knows the edited canvas under its first title, but not cup, hat, the unwanted
  // canvas or the title 春.
  await backend.backUp(hasFiles);
  for (const id of ['cup', 'hat']) await studio.makeWork(id);
  const unwanted = await studio.makeCanvas();
  // The sync inside rename also takes up the works and the canvas made just before, so the laptop
  // can receive them on the next line.
  await studio.rename(edited, '春');
  await laptop.sync();
  // Syncs attempted from within the restore must reject, and the same computers must then recover
  // without being opened again.
  await backend.restore(async () => {
    for (const computer of [studio, laptop]) await expect(computer.sync()).rejects.toThrow();
  });
  for (const computer of [studio, laptop]) await computer.sync();
  await studio.describeWork('cup', '红色');

  await studio.trashWork('hat');
  await studio.deleteCanvas(unwanted);
  await laptop.makeWork('lamp');
  await laptop.rename(edited, '秋');
  // The canvas deleted above is unknown to the restored cloud, so the sync inside look rejects.
  // The studio's next sync, in the loop below, has to succeed: one refused deletion must not block
  // it for good.
  await expect(studio.look(edited)).rejects.toThrow('不存在'); // what the cloud has forgotten can't be deleted there
  // The laptop goes first to send its work, the studio receives it and sends its own, and the
  // laptop's second turn picks that up.
  for (const computer of [laptop, studio, laptop]) await computer.sync();
  for (const computer of [studio, laptop]) {
    expect(computer.listWorks().toSorted()).toEqual(['cup', 'lamp']);
    expect(computer.listTitles().join()).toContain('秋'); // as a copy, where the cloud still has the older one
  }
});

/** Two computers on which everything of this day has arrived that the cloud then forgets. */
async function forgetToday(work: (studio: Computer) => Promise<void>, { isLaptopOff = false } = {}) {
  const [studio, laptop] = [await openComputer(), await openComputer()];
  const canvas = await studio.makeCanvas();
  for (const computer of [studio, laptop]) await computer.sync();
  await backend.backUp(true);
  // Each rename syncs, so the cloud moves on twice after the backup, and the restore takes both
  // changes back.
  for (const title of ['春', '夏']) await studio.rename(canvas, title);
  await work(studio);
  await studio.sync();
  // A laptop that is off keeps the canvas as it was at the backup and never sees 春 or 夏.
  if (!isLaptopOff) await laptop.sync();
  await backend.restore();
  return { studio, laptop, canvas };
}
type Computer = Awaited<ReturnType<typeof openComputer>>;

test('what is made and changed after the restore reaches a computer that had seen more than the cloud now counts', async () => {
  const { studio, laptop, canvas } = await forgetToday(async (computer) => {
    for (const id of ['cup', 'hat']) await computer.makeWork(id);
  });
  await studio.rename(canvas, '秋');
  await studio.makeWork('lamp');
  await studio.trashWork('hat');
  await expect(studio.sync()).rejects.toThrow('不存在');
  for (const computer of [studio, laptop, studio]) await computer.sync();
  for (const { listWorks, getTitle } of [studio, laptop]) {
    expect([listWorks().toSorted(), getTitle(canvas)]).toEqual([['cup', 'lamp'], '秋']);
  }
  // The other direction: rename has already synced the laptop, so a single sync must be enough for
  // the studio.
  await laptop.rename(canvas, '冬');
  await studio.sync();
  expect(studio.getTitle(canvas)).toBe('冬');
});

test('a canvas that a computer changes without having seen what the cloud forgot stays beside it', async () => {
  const { studio, laptop, canvas } = await forgetToday(() => Promise.resolve(), { isLaptopOff: true });
  await laptop.rename(canvas, '秋');
  // The laptop's rename has already put 秋 in the cloud, made from the title before 春. The studio
  // still holds 夏, so its sync must keep that as a conflict copy beside 秋, and the laptop then
  // fetches the copy.
  for (const computer of [studio, laptop]) await computer.sync();
  for (const { listTitles } of [studio, laptop]) expect(listTitles().toSorted()).toEqual(['夏（冲突副本）', '秋']);
});

test('who changes a canvas that the cloud forgot brings it back to where it was deleted', async () => {
  let hats = '';
  // The canvas is made inside the callback, which runs after the backup, so the restored cloud has
  // never heard of it; hats is set by the time forgetToday returns.
  const { studio, laptop } = await forgetToday(async (computer) => void (hats = await computer.makeCanvas()));
  await laptop.deleteCanvas(hats);
  await expect(laptop.sync()).rejects.toThrow('不存在');
  // The studio still has the canvas, and the sync inside rename must send it up again, although
  // the laptop has deleted its own.
  await studio.rename(hats, '帽子');
  await laptop.sync();
  expect(laptop.getTitle(hats)).toBe('帽子');
});

test('a work that went into the bin after the backup comes out of it everywhere', async () => {
  const [studio, laptop] = [await openComputer(), await openComputer()];
  await studio.makeWork('cup');
  for (const computer of [studio, laptop]) await computer.sync();
  await backend.backUp(true);
  await studio.describeWork('cup', '夏');
  await studio.trashWork('cup');
  for (const computer of [studio, laptop]) await computer.sync();
  await backend.restore();
  // The cloud is back at the backup, where cup was not yet in the bin, while both computers have
  // it there. Taking it out has to win on the laptop too, and the exact list below also rules out
  // a second copy.
  await studio.restoreWork('cup');
  for (const computer of [studio, laptop, studio]) await computer.sync();
  for (const { listWorks } of [studio, laptop]) expect(listWorks()).toEqual(['cup']);
});
