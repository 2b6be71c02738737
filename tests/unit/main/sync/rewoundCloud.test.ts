import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { BackendClient } from '../../../../main/cloud/BackendClient.ts';
import { AppDatabase } from '../../../../main/library/AppDatabase.ts';
import { CloudLibrarySyncService } from '../../../../main/sync/CloudLibrarySyncService.ts';
import { startRestorableStandIn } from '../../../doubles/startRestorableStandIn.ts';
import { createWorkflow } from '../library/canvasRecords.ts';
import { createImageJob } from '../library/testLibrary.ts';

const account = { username: 'seller', password: 'long enough' };
let backend: Awaited<ReturnType<typeof startRestorableStandIn>>;
let folders: string[];
beforeEach(async () => {
  folders = [];
  backend = await startRestorableStandIn();
  await new BackendClient(backend.getStandIn().dataDir, backend.getStandIn().url).signUp(account);
});
afterEach(async () => {
  vi.useRealTimers();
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
    async makeWork(id: string) {
      const now = new Date().toISOString();
      await database.upsertJob(createImageJob(id, { userId, createdAt: now, updatedAt: now }));
    },
    trashWork: (id: string) => database.trashJob(id, userId),
    restoreWork: (id: string) => database.restoreJob(id, userId),
    listWorks: () => database.listJobs(userId).map(({ id }) => id),
    async makeCanvas() {
      return (await database.saveCanvasProject(userId, createWorkflow([]))).id;
    },
    async rename(id: string, title: string) {
      await database.saveCanvasProject(userId, { ...database.getCanvasProject(userId, id)!, title });
      await service.syncNow();
    },
    async look(id: string) {
      await database.saveCanvasProject(userId, { ...database.getCanvasProject(userId, id)!, viewport: { panX: 9 } });
      await service.syncNow();
    },
    listTitles: () => database.listCanvasProjects(userId).map(({ title }) => title),
    readTitle: (id: string) => database.getCanvasProject(userId, id)?.title,
  };
}

test('others hear of what is made in a cloud with the database of yesterday, though it counts anew', async () => {
  const [studio, laptop] = [await openComputer(), await openComputer()];
  const canvas = await studio.makeCanvas();
  await studio.sync();
  await backend.backUp();
  await studio.makeWork('cup');
  for (const title of ['a', 'b', 'c']) await studio.rename(canvas, title);
  await laptop.sync();
  await studio.sync();
  await backend.restore(() => expect(studio.sync()).rejects.toThrow());

  await laptop.makeWork('lamp');
  // Soon the canvas has a revision and a position that the studio knows.
  for (const title of ['d', 'e', 'f', 'g', 'h']) await laptop.rename(canvas, title);
  await studio.sync();
  await laptop.sync();
  for (const computer of [studio, laptop]) {
    expect(computer.listWorks().toSorted()).toEqual(['cup', 'lamp']);
    expect(computer.readTitle(canvas)).toBe('h');
  }
});

test('what was deleted stays so in a cloud that has forgotten it, and what is restored then comes back', async () => {
  const [studio, laptop] = [await openComputer(), await openComputer()];
  for (const id of ['cup', 'lamp']) await studio.makeWork(id);
  await studio.sync();
  await laptop.sync();
  await backend.backUp();
  for (const id of ['cup', 'lamp']) await studio.trashWork(id);
  await studio.sync();
  await laptop.sync();
  await backend.restore(async () => {
    for (const computer of [studio, laptop]) await expect(computer.sync()).rejects.toThrow();
  });

  await laptop.restoreWork('lamp');
  await laptop.sync();
  for (const computer of [studio, laptop, studio]) await computer.sync();
  for (const computer of [studio, laptop]) expect(computer.listWorks()).toEqual(['lamp']);
});

test('a computer that slept while the cloud got its database of yesterday hears at once of what is made since', async () => {
  const [studio, laptop] = [await openComputer(), await openComputer()];
  await backend.backUp();
  for (const id of ['cup', 'lamp']) await studio.makeWork(id);
  await studio.sync();
  await laptop.sync();
  await backend.restore(() => expect(studio.sync()).rejects.toThrow());
  await studio.makeWork('hat');
  await studio.sync();

  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 60_000 });
  await laptop.sync();
  expect(laptop.listWorks().toSorted()).toEqual(['cup', 'hat', 'lamp']);
});

test('an edit that the cloud has lost stays, beside another one as a copy', async () => {
  const [studio, laptop] = [await openComputer(), await openComputer()];
  const edited = await studio.makeCanvas();
  await studio.sync();
  await backend.backUp();
  const looked = await studio.makeCanvas();
  await studio.sync();
  await laptop.sync();
  await studio.rename(edited, '春');
  await studio.rename(looked, '夏');
  await backend.restore(async () => {
    for (const computer of [studio, laptop]) await expect(computer.sync()).rejects.toThrow();
  });

  await laptop.rename(edited, '秋');
  await laptop.look(looked);
  for (const computer of [studio, laptop]) {
    await computer.sync();
    expect(computer.listTitles().toSorted()).toEqual(['夏', '春（冲突副本）', '秋']);
  }
});
