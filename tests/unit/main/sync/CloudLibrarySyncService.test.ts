/*
 * Runs the sync of one or more computers against one cloud server and checks that records and
 * files end up alike. openComputer gives each computer its own folder, database, client and
 * service, so they share nothing but the cloud: a change travels when the one that made it syncs,
 * and then the other. settle repeats this until all is quiet. Tests look at the libraries and the
 * server's request log, and use rules on the server or spies on a client to break a single step of
 * a run.
 */
import { randomUUID } from 'node:crypto';
import { mkdtemp, readFile, rm, truncate, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { setImmediate as nextTurn, setTimeout as delay } from 'node:timers/promises';
import sharp from 'sharp';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { AppDatabase } from '../../../../main/library/AppDatabase.ts';
import { BackendClient } from '../../../../main/cloud/BackendClient.ts';
import { CanvasAssetService } from '../../../../main/canvas/assets/CanvasAssetService.ts';
import { RecycleBin } from '../../../../main/storage/RecycleBin.ts';
import { CloudLibrarySyncService } from '../../../../main/sync/CloudLibrarySyncService.ts';
import { QueueIntake } from '../../../../main/workflow/QueueIntake.ts';
import type { ImageGenerationJob } from '../../../../shared/records/generation.ts';
import { dieAt } from '../../../doubles/dieAt.ts';
import { type StandIn, startStandIn } from '../../../doubles/startStandIn.ts';
import { photo as bottle } from '../../../doubles/studioSteps.ts';
import { createNode, createQueueItem, createRun, createStep, createWorkflow } from '../library/canvasRecords.ts';
import { createImageJob } from '../library/testLibrary.ts';

const password = 'long enough';
let standIn: StandIn;
let username: string;
let closings: (() => Promise<void>)[];
beforeAll(async () => void (standIn = await startStandIn()));
afterAll(() => standIn.stop());
// One server serves all tests, so a random user name is what gives each of them an empty cloud
// library. The sign-up goes through a client with a folder of its own, apart from the computers
// under test.
beforeEach(async () => {
  username = randomUUID();
  await new BackendClient(standIn.dataDir, standIn.url).signUp({ username, password });
  closings = [];
});
afterEach(() => {
  // Real timers come back before the closings run, in case a test has ended while they were faked.
  vi.useRealTimers();
  standIn.control.reset();
  return Promise.all(closings.map((close) => close()));
});

type Computer = Awaited<ReturnType<typeof openComputer>>;

/** A computer on which the test's user is signed in, and whose sync has begun. With a folder, it starts again. */
async function openComputer(startedFolder?: string) {
  const folder = startedFolder ?? (await mkdtemp(join(tmpdir(), 'tovira-sync-')));
  const database = new AppDatabase(folder);
  await database.init();
  const backendClient = new BackendClient(folder, standIn.url);
  // Each computer signs in for itself, with the same name and password, and so gets the same user
  // id.
  const { userId } = await backendClient.login({ username, password });
  const service = new CloudLibrarySyncService({ userDataPath: folder, database, backendClient });
  const addFile = async (name: string, content: string | Buffer = name) => {
    await writeFile(join(folder, name), content);
    return join(folder, name);
  };
  // Unless a test names a source image, the job points to a file that does not exist. The space in
  // its name shows how such an address is encoded on the other side.
  const addJob = async (id: string, imagePath: string, sourceImagePath = join(folder, 'missing 1.png')) => {
    const times = { createdAt: new Date().toISOString(), updatedAt: new Date().toISOString() };
    const results = [{ resultId: '1', imagePath }] as never;
    await database.upsertJob(createImageJob(id, { userId, results, sourceImagePath, ...times }));
  };
  // Returns the content of the first result's file, not its path, as the paths differ between
  // computers. It gives null for a job that is not there, and rejects when the job is there but
  // its file is not.
  const readPicture = (id: string) => {
    const job = database.getJobForUser(id, userId);
    return job?.mediaType === 'image' ? readFile(job.results[0]!.imagePath, 'utf8') : null;
  };
  // Waits for pending writes first; otherwise the folder could be removed under a write that is
  // still going on.
  closings.push(async () => {
    await database.whenIdle();
    await rm(folder, { recursive: true, force: true });
  });
  // A computer that starts again does not sync by itself here, so a test can act on what the disk
  // held before the first run.
  if (!startedFolder) await service.syncNow();
  return { folder, database, backendClient, userId, service, addFile, addJob, readPicture };
}

/**
 * Lists the paths of one method in the order they were asked for, since the log was last reset.
 */
const listRequests = (method: string): string[] =>
  standIn.control.log().flatMap((request) => (request.method === method ? request.path : []));

test('works made on one computer arrive on the other with their files, and travel once', async () => {
  const [studio, laptop] = [await openComputer(), await openComputer()];
  // The job, the pin and the canvas node all use this one file.
  const picture = await studio.addFile('cup.png');
  await studio.addJob('job', picture);
  const item = await studio.database.addGalleryItem(studio.userId, { imagePath: picture, title: '杯子' });
  const { id } = await studio.database.saveCanvasProject(
    studio.userId,
    createWorkflow([createNode('a', { sourcePath: picture })]),
  );
  await studio.database.createCanvasProjectVersion(studio.userId, id, 'manualSave');
  await studio.service.syncNow();
  await laptop.service.syncNow();

  expect(await laptop.readPicture('job')).toBe('cup.png');
  // The studio had no such file to send, so the laptop gets an address that says so, with the
  // space as %20.
  expect(laptop.database.getJobForUser('job', laptop.userId)?.sourceImagePath).toBe('local-only://missing%201.png');
  const [arrived] = laptop.database.listGalleryItems(laptop.userId);
  expect(arrived).toMatchObject({ id: item.id, title: '杯子' });
  const canvas = laptop.database.getCanvasProject(laptop.userId, id);
  expect(await readFile(canvas!.workflowNodes[0]!.sourcePath!, 'utf8')).toBe('cup.png');
  expect(laptop.database.listCanvasProjectVersions(laptop.userId, id)).toHaveLength(1);

  // Two runs asked for at once on the same service must not get in each other's way.
  await Promise.all([studio.service.syncNow(), studio.service.syncNow()]);
  await laptop.service.syncNow();
  standIn.control.reset();
  // The counters are read once all is settled. If they stay the same over another run on each
  // side, a sync without news writes nothing to the library, and the empty PUT list shows that it
  // sends nothing either.
  const changes = [studio, laptop].map(({ database }) => database.requireDb().changeCount);
  await studio.service.syncNow();
  await laptop.service.syncNow();
  expect(listRequests('PUT')).toEqual([]);
  expect([studio, laptop].map(({ database }) => database.requireDb().changeCount)).toEqual(changes);
  // What came back from the cloud has not replaced the studio's own path with one in its cache.
  expect(studio.database.listGalleryItems(studio.userId)[0]?.imagePath).toBe(picture);
});

test('works come sooner while somebody makes them on another computer', async () => {
  const [studio, laptop] = [await openComputer(), await openComputer()];
  // Only these timers are faked. setImmediate and the network stay real, so a run that a faked
  // timer starts can still reach the server and end.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval', 'setTimeout', 'clearTimeout'] });
  const syncing = vi.spyOn(laptop.service, 'syncNow');
  /** Whether the computer asks the cloud by itself within this time. */
  const asksWithin = async (seconds: number) => {
    // Forgets earlier runs, moves the clock, and waits for the runs this has started. The extra
    // turn lets the service act on the end of a run, such as planning the next one, before the
    // clock moves again.
    syncing.mockClear();
    vi.advanceTimersByTime(seconds * 1000);
    const runs = syncing.mock.results.map(({ value }) => value as Promise<void>);
    await Promise.all(runs);
    await nextTurn();
    return runs.length > 0;
  };
  laptop.service.start();
  // Gets a run that starting may bring about out of the way, so it does not count below.
  await asksWithin(0);
  // After 29 quiet seconds no run has come; one more second makes 30 and brings the run that
  // fetches the cup. As that run found news, the next one follows within 10 seconds instead of
  // another 30.
  expect(await asksWithin(29)).toBe(false);
  await studio.addJob('cup', await studio.addFile('cup.png'));
  await studio.service.syncNow();
  expect(await asksWithin(1)).toBe(true);
  expect(await laptop.readPicture('cup')).toBe('cup.png');
  expect(await asksWithin(10)).toBe(true);
  laptop.service.stop();
  expect(await asksWithin(60)).toBe(false);
});

test('on a new computer the works that were made last come first', async () => {
  const studio = await openComputer();
  const ids = Array.from({ length: 110 }, (_, number) => `job-${number}`);
  for (const id of ids) await studio.addJob(id, await studio.addFile(`${id}.png`));
  await studio.service.syncNow();
  const laptop = await openComputer();
  // The row ids tell in which order the jobs were written during the first sync, which
  // openComputer has already run. It has to be the reverse of the order in which they were made,
  // so job-0 comes last.
  const arrived = laptop.database.rows('SELECT id FROM product_jobs ORDER BY rowid').map(({ id }) => id);
  expect(arrived).toEqual(ids.toReversed());
  expect(await laptop.readPicture('job-0')).toBe('job-0.png');
});

test('a work that was deleted on one computer goes on the other one too, and comes back with it', async () => {
  const [studio, laptop] = [await openComputer(), await openComputer()];
  const picture = await studio.addFile('cup.png');
  await studio.addJob('job', picture);
  const item = await studio.database.addGalleryItem(studio.userId, { imagePath: picture, title: 'x' });
  const { id } = await studio.database.saveCanvasProject(studio.userId, createWorkflow([]));
  await studio.service.syncNow();
  await laptop.service.syncNow();
  // One record of each kind is removed on the laptop: a job, a pin and a canvas. All three
  // removals have to reach the studio, where the canvas leaves a tombstone.
  await laptop.database.trashJob('job', laptop.userId);
  await laptop.database.removeGalleryItem(laptop.userId, item.id);
  await laptop.database.deleteCanvasProject(laptop.userId, id);
  await laptop.service.syncNow();
  await studio.service.syncNow();
  expect(studio.database.listJobs(studio.userId)).toEqual([]);
  expect(studio.database.listGalleryItems(studio.userId)).toEqual([]);
  expect(studio.database.isCanvasProjectTombstoned(studio.userId, id)).toBe(true);

  // From here on no PUT may be sent: the cloud still holds the record and its files, so bringing
  // the job back needs no new upload.
  standIn.control.reset();
  await studio.database.restoreJob('job', studio.userId);
  await studio.service.syncNow();
  await laptop.service.syncNow();
  expect(laptop.database.listJobs(laptop.userId).map((job) => job.id)).toEqual(['job']);
  expect(listRequests('PUT')).toEqual([]);
});

test('a work that was deleted for good stays so, unless it is restored on another computer', async () => {
  const [studio, laptop] = [await openComputer(), await openComputer()];
  await studio.addJob('job', await studio.addFile('cup.png'), await studio.addFile('photo.png'));
  await settle(studio, laptop);
  const photo = laptop.database.getJobForUser('job', laptop.userId)!.sourceImagePath;
  // Takes the steps of a final deletion one by one: the cloud item first, then the job, then its
  // sync entity. Were the entity left, the studio would still count the job as known to the cloud.
  await studio.backendClient.purgeCloudLibraryItem('job');
  await studio.database.deleteJobForever('job', studio.userId);
  await studio.database.deleteCloudSyncEntity(studio.userId, 'history_job', 'job');
  standIn.control.reset();
  await laptop.service.syncNow();
  await studio.service.syncNow();
  await laptop.service.syncNow();
  // The laptop still has the job and its files. It must not take the empty place in the cloud as a
  // reason to send them again.
  expect(listRequests('PUT')).toEqual([]);
  expect(laptop.database.getJobForUser('job', laptop.userId)?.sourceImagePath).toBe(photo);
  // A restore by the user is such a reason: the laptop sends its own copy, and the studio gets the
  // work back with its picture.
  await laptop.database.restoreJob('job', laptop.userId);
  await settle(laptop, studio);
  expect(await studio.readPicture('job')).toBe('cup.png');
});

test('when both computers changed a canvas, both versions stay', async () => {
  const [studio, laptop] = [await openComputer(), await openComputer()];
  const save = ({ database, userId }: Computer, title: string, projectId?: string) =>
    database.saveCanvasProject(userId, { ...createWorkflow([]), title, id: projectId });
  const { id } = await save(studio, '夏');
  await studio.service.syncNow();
  await laptop.service.syncNow();
  // Both edits start from the same synchronised state. The studio sends first, so its title keeps
  // the id; the laptop then meets the conflict and puts its own version into a second canvas,
  // which the studio's last run fetches.
  await save(studio, '秋', id);
  await save(laptop, '冬', id);
  await studio.service.syncNow();
  await laptop.service.syncNow();
  await studio.service.syncNow();
  const { graphRevision } = laptop.database.getCanvasProject(laptop.userId, id)!;
  expect(graphRevision, 'an open editor must not save over what came').toBe(3);
  for (const { database, userId } of [studio, laptop]) {
    const titles = database.listCanvasProjects(userId).map((project) => project.title);
    expect(titles).toHaveLength(2);
    expect(database.getCanvasProject(userId, id)?.title).toBe('秋');
    expect(titles.some((title) => title.includes('冬'))).toBe(true);
  }
});

test.each(['elsewhere', 'on both sides'])(
  'a canvas that comes back without its queue, changed %s, keeps the products that are here',
  async (place) => {
    const { database, backendClient, userId, service } = await openComputer();
    const { id } = await database.saveCanvasProject(userId, createWorkflow([createNode('a')]));
    await database.upsertCanvasQueueItem(createQueueItem(id, 'cup', { userId, status: 'completed' }));
    await service.syncNow();
    const { items } = await backendClient.listCloudLibraryChanges(undefined, 100);
    // Takes the queue out of the payload and sends the rest back with a new title, as a program
    // that knows no queue would do. The put names the current revision, so the cloud accepts it as
    // an ordinary change.
    const { revision, payload, ...item } = items.find((known) => known.id === id)!;
    const { queue: _, ...rest } = payload as { queue: unknown; project: object };
    const changed = { ...rest, project: { ...rest.project, title: '新' } };
    const input = { ...item, payload: changed, expectedRevision: revision, assetIds: [] };
    await backendClient.putCloudLibraryItem(id, input);
    // In the second case a local change is waiting as well, so the run has to merge instead of
    // just taking what came.
    const isChangedHere = place !== 'elsewhere';
    if (isChangedHere)
      await database.upsertCanvasQueueItem(createQueueItem(id, 'jug', { userId, status: 'completed' }));
    await service.syncNow();
    expect(database.getCanvasProject(userId, id)?.title).toBe('新');
    // A missing queue does not mean an empty one: the cup stays in both cases, and the jug beside
    // it in the second.
    expect(database.listCanvasQueue(userId, id)).toHaveLength(isChangedHere ? 2 : 1);
  },
);

/** Lets every change reach both, and shows that nothing goes back and forth after that. */
async function settle(...computers: Computer[]) {
  // The computers run one after another in the order given, so the first one's changes reach the
  // cloud first and keep the id in a conflict. A second round carries back what the others made of
  // them, and a third leaves room for an answer to that. The reset afterwards empties the log and
  // also drops rules a test has set.
  for (let round = 0; round < 3; round += 1) for (const { service } of computers) await service.syncNow();
  standIn.control.reset();
  for (const { service } of computers) await service.syncNow();
  expect(listRequests('PUT')).toEqual([]);
}

const createQueueProject = (queueImagePaths: string[]) =>
  createWorkflow([createNode('queue', { kind: 'imageQueue', queueImagePaths })]);

/**
 * Swaps the first node for a new one with the changed list of paths and keeps all else of the
 * project, its id included. It works only for canvases whose first node is the queue, as
 * createQueueProject makes them.
 */
async function changeQueue({ database, userId }: Computer, id: string, change: (paths: string[]) => string[]) {
  const { workflowNodes, ...project } = database.getCanvasProject(userId, id)!;
  const changed = createQueueProject(change(workflowNodes[0]!.queueImagePaths!));
  await database.saveCanvasProject(userId, { ...project, workflowNodes: changed.workflowNodes });
}

/**
 * Reads the photos instead of comparing paths. addFile writes a file's name as its content unless
 * told otherwise, so 'cup.png' is known again under whatever path it has on another computer.
 */
const readPhotos = ({ database, userId }: Computer, id: string): Promise<string[]> =>
  Promise.all(
    database.getCanvasProject(userId, id)!.workflowNodes[0]!.queueImagePaths!.map((path) => readFile(path, 'utf8')),
  );

test('a crop that is made while another computer draws on the picture stays in a copy', async () => {
  const [studio, laptop] = [await openComputer(), await openComputer()];
  const source = { kind: 'standalone', imagePath: await studio.addFile('cup.png') };
  const retouch = { ...createWorkflow([]), canvasKind: 'personal', repairSource: source as never } as const;
  const { id } = await studio.database.saveCanvasProject(studio.userId, retouch);
  await settle(studio, laptop);
  const { repairSource, ...received } = laptop.database.getCanvasProject(laptop.userId, id)!;
  const cropRect = { x: 1, y: 1, width: 8, height: 8 };
  // The laptop changes nothing but the crop, and the studio nothing but the nodes. Although the
  // changes touch different fields, they must not be merged, as the drawing belongs to the picture
  // without the crop.
  await laptop.database.saveCanvasProject(laptop.userId, {
    ...received,
    repairSource: { ...repairSource!, cropRect },
  });
  await studio.database.saveCanvasProject(studio.userId, { ...retouch, id, nodes: [{ type: 'text' }] as never });
  await settle(studio, laptop);
  const { database, userId } = studio;
  const canvases = database.listCanvasProjects(userId).map((canvas) => database.getCanvasProject(userId, canvas.id)!);
  // Each canvas is reduced to its crop or, without one, to its nodes. The check takes them in
  // either order, since it does not matter which of the two is the copy.
  const versions = canvases.map((canvas) => canvas.repairSource?.cropRect ?? canvas.nodes);
  expect(versions).toHaveLength(2);
  expect(versions).toEqual(expect.arrayContaining([cropRect, [{ type: 'text' }]]));
});

test('a change from elsewhere leaves the files of this computer where they are', async () => {
  const [studio, laptop] = [await openComputer(), await openComputer()];
  // A second picture lies in the bin of the same job, so that its path is watched as well.
  const binned = { resultId: '2', imagePath: await studio.addFile('binned.png') };
  await studio.addJob('job', await studio.addFile('cup.png'));
  const job = studio.database.getJobForUser('job', studio.userId)!;
  const trashedResults = [{ resultId: '2', result: binned, originalIndex: 1, deletedAt: job.createdAt }] as never;
  await studio.database.upsertJob({ ...job, trashedResults } as typeof job);
  await studio.service.syncNow();
  const own = studio.database.getJobForUser('job', studio.userId);
  await laptop.service.syncNow();
  const received = laptop.database.getJobForUser('job', laptop.userId)!;
  // Only the time changes. As text, '2030' sorts after the current times, so this is the newer
  // version.
  await laptop.database.upsertJob({ ...received, updatedAt: '2030' });
  await settle(laptop, studio);
  expect(studio.database.getJobForUser('job', studio.userId)).toEqual({ ...own, updatedAt: '2030' });
  // An empty cache shows that the studio has fetched none of its own pictures again, the binned
  // one included.
  expect((await studio.service.getCacheStatus(studio.userId)).cacheBytes).toBe(0);
});

test('the copy that a conflict leaves is a canvas like any other', async () => {
  const [studio, laptop] = [await openComputer(), await openComputer()];
  const { userId } = studio;
  const { id } = await studio.database.saveCanvasProject(userId, createWorkflow([]));
  await settle(studio, laptop);
  const save = ({ database }: Computer, projectId: string, title: string) =>
    database.saveCanvasProject(userId, { ...createWorkflow([]), id: projectId, title });
  await save(studio, id, '秋');
  await save(laptop, id, '冬');
  await settle(studio, laptop);
  const copy = studio.database.listCanvasProjects(userId).find((project) => project.id !== id)!;
  // The copy now changes on both sides in turn: a queued product on the studio, then a title on
  // the laptop. Both must travel under the copy's own id, as with a canvas that was made by hand.
  await studio.database.upsertCanvasQueueItem(createQueueItem(copy.id, 'cup', { userId }));
  await settle(studio, laptop);
  await save(laptop, copy.id, '春');
  await settle(laptop, studio);
  for (const { database } of [studio, laptop]) {
    expect(database.getCanvasProject(userId, copy.id)?.title).toBe('春');
    expect(database.listCanvasQueue(userId, copy.id)).toHaveLength(1);
  }
});

/** A canvas that two computers have changed at once, so that each has a copy beside it. */
async function changeCanvasTwice() {
  const [studio, laptop] = [await openComputer(), await openComputer()];
  const save = ({ database, userId }: Computer, title: string, id?: string) =>
    database.saveCanvasProject(userId, { ...createWorkflow([]), title, id });
  const { id } = await save(studio, '夏');
  await settle(studio, laptop);
  await save(studio, '秋', id);
  await save(laptop, '冬', id);
  // The studio goes first, so '秋' stays under the shared id on both computers, and the laptop's
  // '冬' becomes the copy.
  await settle(studio, laptop);
  return { studio, laptop, id, save };
}

test('the copy that a conflict left goes when the user deletes it', async () => {
  const { studio, laptop, id } = await changeCanvasTwice();
  const [copy] = studio.database.listCanvasProjects(studio.userId).filter((project) => project.id !== id);
  await studio.database.deleteCanvasProject(studio.userId, copy!.id);
  // Were the copy made anew from the old conflict, it would return here after its deletion.
  await settle(studio, laptop);
  for (const { database, userId } of [studio, laptop]) {
    expect(database.listCanvasProjects(userId).map(({ title }) => title)).toEqual(['秋']);
  }
});

test('what a proxy keeps from being deleted is deleted later, and leaves no copies', async () => {
  const [studio, laptop] = [await openComputer(), await openComputer()];
  const picture = await studio.addFile('cup.png');
  await studio.addJob('job', picture);
  const { id } = await studio.database.addGalleryItem(studio.userId, { imagePath: picture, title: '杯子' });
  for (const { service } of [studio, laptop]) await service.syncNow();
  await studio.database.trashJob('job', studio.userId);
  await studio.database.removeGalleryItem(studio.userId, id);
  // Every DELETE is refused from here on, while other requests pass, as behind a proxy that blocks
  // this method.
  standIn.control.rule({ match: { method: 'DELETE' }, action: { status: 403 }, times: 100 });
  // Several failing runs in a row show that a removal which is still waiting is not taken for a
  // conflict, which would leave a copy each time.
  for (let runs = 0; runs < 3; runs += 1) await expect(studio.service.syncNow()).rejects.toThrow();
  await laptop.service.syncNow();
  expect(laptop.database.listJobs(laptop.userId)).toHaveLength(1);

  // The reset lifts the rule. The removals are still pending, so the next run sends them without
  // any new act of the user.
  standIn.control.reset();
  for (const { service } of [studio, laptop]) await service.syncNow();
  expect(laptop.database.listJobs(laptop.userId)).toEqual([]);
  expect(laptop.database.listGalleryItems(laptop.userId)).toEqual([]);
});

test('a picture that vanished from the cache is fetched again', async () => {
  const [studio, laptop] = [await openComputer(), await openComputer()];
  await studio.addJob('job', await studio.addFile('cup.png'));
  await settle(studio, laptop);
  const job = laptop.database.getJobForUser('job', laptop.userId)!;
  // Takes the cached file away and then saves the job without any change, so that the next run
  // looks at it again. The missing file must be neither dropped from the record nor reported as
  // lost to the studio.
  await rm(job.mediaType === 'image' ? job.results[0]!.imagePath : '');
  await laptop.database.upsertJob(job);
  await settle(laptop, studio);
  expect(await laptop.readPicture('job')).toBe('cup.png');
});

test('when both computers saved versions of a canvas, it still settles', async () => {
  const [studio, laptop] = [await openComputer(), await openComputer()];
  // Saves a canvas and at once keeps a version of that state, so each version can be told by the
  // title in its snapshot.
  const save = async ({ database, userId }: Computer, title: string, id?: string) => {
    const project = await database.saveCanvasProject(userId, { id, title, canvasKind: 'personal', nodes: [] });
    await database.createCanvasProjectVersion(userId, project.id, 'manualSave');
    return project.id;
  };
  const id = await save(studio, '夏');
  await settle(studio, laptop);
  // Now both sides have a new title and a new version since the last common state.
  await save(studio, '秋', id);
  await save(laptop, '冬', id);
  await settle(studio, laptop);
  for (const { database, userId } of [studio, laptop]) {
    const projects = database.listCanvasProjects(userId);
    // The laptop's canvas became the copy, with the suffix that marks it as one.
    expect(projects.map(({ title }) => title).toSorted()).toEqual(['冬（冲突副本）', '秋']);
    const versions = projects.flatMap((project) => database.listCanvasProjectVersions(userId, project.id));
    // Three versions were kept in all, yet each computer ends with two, those of '秋' and '冬'.
    // Neither of them shows up twice, as would happen if the canvas and its copy both took along
    // everything.
    expect(versions.map(({ snapshot }) => snapshot.title).toSorted()).toEqual(['冬', '秋']);
  }
});

test('a workflow goes on travelling after both computers have kept versions of it', async () => {
  const [studio, laptop] = [await openComputer(), await openComputer()];
  const { id } = await studio.database.saveCanvasProject(studio.userId, createWorkflow([]));
  await settle(studio, laptop);
  // Each side keeps a version of the same state and queues a product of its own. The two changes
  // can stand side by side, so both queues must end with the cup and the jug.
  for (const [{ database, userId }, name] of [[studio, 'cup'] as const, [laptop, 'jug'] as const]) {
    await database.createCanvasProjectVersion(userId, id, 'manualSave');
    await database.upsertCanvasQueueItem(createQueueItem(id, name, { userId }));
  }
  await settle(studio, laptop);
  for (const { database, userId } of [studio, laptop]) expect(database.listCanvasQueue(userId, id)).toHaveLength(2);
});

test.each(['deletion', 'change'])(
  'a canvas that was deleted on one computer lives on with what another one had done meanwhile: %s first',
  async (first) => {
    const [studio, laptop] = [await openComputer(), await openComputer()];
    const { id } = await studio.database.saveCanvasProject(studio.userId, createWorkflow([]));
    await settle(studio, laptop);
    await laptop.database.saveCanvasProject(laptop.userId, { ...createWorkflow([createNode('work')]), id });
    await studio.database.deleteCanvasProject(studio.userId, id);
    // The one that is named syncs first, so the other meets either a deletion while it has a
    // change, or a change while it has a deletion. In both orders the canvas must live on under
    // its id, with the node.
    await (first === 'deletion' ? studio : laptop).service.syncNow();
    await settle(studio, laptop);
    for (const { database, userId } of [studio, laptop]) {
      expect(database.listCanvasProjects(userId)).toHaveLength(1);
      expect(database.getCanvasProject(userId, id)?.workflowNodes).toHaveLength(1);
    }
  },
);

test('a canvas that is deleted elsewhere while the user works on it lives on with all of the work', async () => {
  const [studio, laptop] = [await openComputer(), await openComputer()];
  const { database, userId } = laptop;
  const { id } = await studio.database.saveCanvasProject(studio.userId, createWorkflow([]));
  await settle(studio, laptop);
  await database.saveCanvasProject(userId, { ...createWorkflow([createNode('work')]), id });
  // Keeps hold of the real method, bound to its client, before the spy takes its place.
  const put = laptop.backendClient.putCloudLibraryItem.bind(laptop.backendClient);
  // Everything inside happens after the laptop has put its request together and before the cloud
  // gets it: the studio's deletion arrives there, and the user adds a second node. The request
  // thus starts from a revision that is gone and lacks the newest work.
  vi.spyOn(laptop.backendClient, 'putCloudLibraryItem').mockImplementationOnce(async (itemId, input) => {
    await studio.database.deleteCanvasProject(studio.userId, id);
    await studio.service.syncNow();
    await database.saveCanvasProject(userId, { ...createWorkflow([createNode('work'), createNode('more')]), id });
    return put(itemId, input);
  });
  await settle(laptop, studio);
  expect(studio.database.listCanvasProjects(userId)).toHaveLength(1);
  // Both nodes must arrive. If the run revived only what it had in hand, 'more' would be missing.
  expect(studio.database.getCanvasProject(userId, id)?.workflowNodes).toHaveLength(2);
});

test('a work that changes between two runs while it leaves the recycle bin arrives as it is', async () => {
  const [studio, laptop] = [await openComputer(), await openComputer()];
  await studio.addJob('job', await studio.addFile('cup.png'));
  await settle(studio, laptop);
  await studio.database.trashJob('job', studio.userId);
  await settle(studio, laptop);
  const job = studio.database.getJobForUser('job', studio.userId)!;
  // One millisecond is added to the stored time, so the change counts as newer even if the clock
  // has not moved on since.
  const updatedAt = new Date(Date.parse(job.updatedAt) + 1).toISOString();
  // The job is changed while it lies in the bin and restored before any sync. The next run
  // therefore has two things to tell, the restore and the new content; telling only the first
  // would bring back the old status.
  await studio.database.updateJobForUser({ ...job, status: 'partial', sourceImagePath: '', updatedAt }, studio.userId);
  await studio.database.restoreJob('job', studio.userId);
  await settle(studio, laptop);
  const arrived = laptop.database.listJobs(laptop.userId);
  expect(arrived).toMatchObject([{ status: 'partial', sourceImagePath: '' }]);
  expect(await laptop.readPicture('job')).toBe('cup.png');
});

test('a picture that was taken out of the gallery and pinned again stays in it everywhere', async () => {
  const [studio, laptop] = [await openComputer(), await openComputer()];
  const request = { imagePath: await studio.addFile('cup.png'), title: '杯子' };
  const { id, createdAt } = await studio.database.addGalleryItem(studio.userId, request);
  await settle(studio, laptop);
  await studio.database.removeGalleryItem(studio.userId, id);
  // Waits until the clock has passed the first pin's time. Within the same millisecond the new pin
  // could not be told from the removed one by its date.
  await vi.waitUntil(() => new Date().toISOString() > createdAt, { interval: 1 });
  await studio.database.addGalleryItem(studio.userId, request);
  await settle(studio, laptop);
  expect(laptop.database.listGalleryItems(laptop.userId)).toHaveLength(1);
});

test('of a gallery only what has moved is sent, after all that was made', async () => {
  const [studio, laptop] = [await openComputer(), await openComputer()];
  const { database, userId, service, addFile } = studio;
  const pin = async (name: string) =>
    (await database.addGalleryItem(userId, { imagePath: await addFile(name), title: name })).id;
  // Syncs and returns the ids of the records that were sent, in order. PUT requests to other paths
  // are left out.
  const listSent = async () => {
    standIn.control.reset();
    await service.syncNow();
    return listRequests('PUT').flatMap((path) => (path.includes('/items/') ? basename(path) : []));
  };
  const [a, b, c, d] = [await pin('a.png'), await pin('b.png'), await pin('c.png'), await pin('d.png')];
  await settle(studio, laptop);
  await database.removeGalleryItem(userId, a);
  // The pins behind the removed one move up, but none of them is sent for that.
  expect(await listSent()).toEqual([]);
  const e = await pin('e.png');
  expect(await listSent()).toEqual([e]);
  // c and d change places while b keeps its own, and e, which is not named, stays at the end. So
  // two pins are sent, not four.
  await database.reorderGalleryItems(userId, [b, d, c]);
  const canvas = await database.saveCanvasProject(userId, createWorkflow([]));
  // The canvas was made after the pins were sorted, yet it goes first.
  expect(await listSent()).toEqual([canvas.id, c, d]);
  await settle(laptop, studio);
  expect(laptop.database.listGalleryItems(userId).map(({ id }) => id)).toEqual([b, d, c, e]);
});

test('a gallery that was sorted on both computers holds each picture once', async () => {
  const [studio, laptop] = [await openComputer(), await openComputer()];
  const pin = async (name: string) =>
    studio.database.addGalleryItem(studio.userId, { imagePath: await studio.addFile(name), title: name });
  const [a, b, c] = [await pin('a'), await pin('b'), await pin('c')];
  await settle(studio, laptop);
  await studio.database.reorderGalleryItems(studio.userId, [c.id, b.id, a.id]);
  // The two orders contradict each other for each of the three pins.
  await laptop.database.reorderGalleryItems(laptop.userId, [b.id, a.id, c.id]);
  await settle(studio, laptop);
  const [titles, others] = [studio, laptop].map(({ database, userId }) =>
    database.listGalleryItems(userId).map(({ title }) => title),
  );
  // Which order wins is left open. Both computers must show the same one, with no picture doubled
  // or lost.
  expect(titles).toEqual(others);
  expect(titles?.toSorted()).toEqual(['a', 'b', 'c']);
});

test('a queued picture that was made on one computer does not wait again because of the other', async () => {
  const [studio, laptop] = [await openComputer(), await openComputer()];
  const { userId } = studio;
  const { id } = await studio.database.saveCanvasProject(userId, createWorkflow([]));
  const items = ['cup', 'jug'].map((name) => createQueueItem(id, name, { userId }));
  for (const item of items) await studio.database.upsertCanvasQueueItem(item);
  await settle(studio, laptop);
  await studio.database.upsertCanvasQueueItem({ ...items[0]!, status: 'completed' });
  // The laptop sorts and renames while its own cup is still pending, and it syncs first. Its old
  // state of the cup therefore reaches the cloud before the studio's 'completed' and must not win
  // over it.
  await laptop.database.reorderCanvasQueue(userId, id, ['jug']);
  await laptop.database.saveCanvasProject(userId, { ...createWorkflow([]), id, title: '冬' });
  await settle(laptop, studio);
  const readQueue = ({ database }: Computer) =>
    database.listCanvasQueue(userId, id).map((item) => `${item.id} ${item.status}`);
  // Sorted before the comparison, as only the states matter here.
  expect([studio, laptop].map((computer) => readQueue(computer).toSorted())).toEqual([
    ['cup completed', 'jug pending'],
    ['cup completed', 'jug pending'],
  ]);
  // A removal is no missing news: the jug has to go on the studio as well, instead of being put
  // back from there.
  await laptop.database.removeCanvasQueueItem(userId, id, 'jug');
  await settle(laptop, studio);
  expect([studio, laptop].map(readQueue)).toEqual([['cup completed'], ['cup completed']]);
});

test('two people fill the queue of one workflow, while one of them edits it', async () => {
  const [studio, laptop] = [await openComputer(), await openComputer()];
  const { userId } = studio;
  const photos = { queueImagePaths: [await studio.addFile('bag.png'), await studio.addFile('cup.png')] };
  const nodes = [createNode('queue', { kind: 'imageQueue', ...photos }), createNode('shot')];
  const { id } = await studio.database.saveCanvasProject(userId, createWorkflow(nodes, ['queue>shot']));
  await studio.database.upsertCanvasQueueItem(createQueueItem(id, 'bag', { userId }));
  await settle(studio, laptop);
  // Does what the page does when somebody adds a photo: the queue node gets the file, the next
  // node other ticked results and perhaps a prompt, and the queue a finished product.
  const fill = async (computer: Computer, name: string, change: (paths: string[]) => string[], prompt?: string) => {
    const { workflowNodes, ...project } = computer.database.getCanvasProject(userId, id)!;
    const [queue, shot] = workflowNodes;
    const queueImagePaths = [...change(queue!.queueImagePaths!), await computer.addFile(`${name}.png`)];
    // With other photos the page ticks other results.
    const changed = [
      { ...queue!, queueImagePaths },
      { ...shot!, prompt, selectedOutputIndices: [queueImagePaths.length], passedResults: [name] },
    ];
    await computer.database.saveCanvasProject(userId, { ...project, workflowNodes: changed });
    await computer.database.upsertCanvasQueueItem(createQueueItem(id, name, { userId, status: 'completed' }));
  };
  // The studio drops the bag and adds the lamp, which makes 2 photos; the laptop keeps both and
  // adds the vase, which makes 3. So selectedOutputIndices becomes [2] here and [3] there, a
  // difference that must not count as a conflict.
  await fill(studio, 'lamp', ([_bag, cup]) => [cup!]);
  await studio.database.removeCanvasQueueItem(userId, id, 'bag');
  await fill(laptop, 'vase', (paths) => paths, '木桌上');
  await settle(studio, laptop);
  for (const { database } of [studio, laptop]) {
    // One canvas means that the two sides were merged and no copy was made.
    expect(database.listCanvasProjects(userId)).toHaveLength(1);
    const [queue, shot] = database.getCanvasProject(userId, id)!.workflowNodes;
    const names = await Promise.all(queue!.queueImagePaths!.map((path) => readFile(path, 'utf8')));
    // The bag stays out although the laptop still listed it, and both new photos are in.
    expect(names.toSorted()).toEqual(['cup.png', 'lamp.png', 'vase.png']);
    // The prompt comes from the laptop, the only side that wrote one. The merged node is marked
    // stale.
    expect(shot).toMatchObject({ prompt: '木桌上', stale: true });
    const products = database.listCanvasQueue(userId, id).map((item) => `${item.id} ${item.status}`);
    expect(products.toSorted()).toEqual(['lamp completed', 'vase completed']);
  }
});

test('of hundreds of products each arrives with what was made of it', async () => {
  const [studio, laptop] = [await openComputer(), await openComputer()];
  const { database, userId } = studio;
  const { id } = await database.saveCanvasProject(userId, createWorkflow([createNode('a')]));
  // The product names the run 'first' as the one it was made by, and that is the oldest of all.
  await database.upsertCanvasQueueItem(createQueueItem(id, 'cup', { userId, status: 'partial', activeRunId: 'first' }));
  const picture = await studio.addFile('cup on a table.png');
  for (let index = 0; index < 102; index += 1) {
    // A day beyond the end of a month rolls over: index 0 gives 1 January and index 101 gives 12
    // April. So each run is one day younger than the one before it.
    const createdAt = new Date(Date.UTC(2025, 0, 1 + index)).toISOString();
    const runId = index === 0 ? 'first' : `later ${index}`;
    await database.unsaved.upsertCanvasWorkflowRun(createRun(id, runId, { userId, createdAt }));
  }
  await database.upsertCanvasRunStep(createStep('first', 'a', { outputPaths: [picture] }));
  await settle(studio, laptop);
  // If only the newest runs travelled, 'first' would be left behind, and the product would arrive
  // without its picture. It has to come along because the product names it.
  const [step] = laptop.database.listCanvasRunSteps('first');
  expect(await readFile(step!.outputPaths[0]!, 'utf8')).toBe('cup on a table.png');
});

test('of the files of a workflow none is sent again, whether the line breaks or the cloud refuses the workflow', async () => {
  const { database, userId, service, backendClient, addFile } = await openComputer();
  const nodes = ['cup', 'jug', 'hat'].map(async (name) =>
    createNode(name, { sourcePath: await addFile(`${name}.png`) }),
  );
  await database.saveCanvasProject(userId, createWorkflow(await Promise.all(nodes)));
  const upload = backendClient.uploadCloudLibraryAsset.bind(backendClient);
  const sent = vi.spyOn(backendClient, 'uploadCloudLibraryAsset');
  // The list of calls already includes the current one, so the third upload fails and the others
  // go through.
  sent.mockImplementation((path, input) =>
    sent.mock.calls.length === 3 ? Promise.reject(new Error('offline')) : upload(path, input),
  );
  await expect(service.syncNow()).rejects.toThrow('offline');
  // Now the files get through but the record does not. The first of these two runs sends the one
  // file still missing; the second must send none.
  const put = vi.spyOn(backendClient, 'putCloudLibraryItem').mockRejectedValue(new Error('too large'));
  for (let run = 0; run < 2; run += 1) await expect(service.syncNow()).rejects.toThrow('too large');
  put.mockRestore();
  await service.syncNow();
  // Two uploads that worked, one that failed and its repetition make 4. The record still names all
  // three files, so those sent earlier were not forgotten.
  expect(sent).toHaveBeenCalledTimes(4);
  expect((await backendClient.listCloudLibraryChanges()).items).toMatchObject([{ assets: [{}, {}, {}] }]);
});

test('runs for which the cloud has no room stay where they are, and change nothing elsewhere', async () => {
  const [studio, laptop] = [await openComputer(), await openComputer()];
  const { database, userId } = studio;
  const { id } = await database.saveCanvasProject(userId, createWorkflow([]));
  // The long prompt makes each run larger than 5 MiB, so all five together come to more than 25
  // MiB.
  const workflowSnapshot = { nodes: [createNode('a', { prompt: 'x'.repeat(5 * 1024 ** 2) })], edges: [], settings: {} };
  for (let day = 1; day < 6; day += 1) {
    const createdAt = `2025-01-0${day}T00:00:00.000Z`;
    await database.upsertCanvasWorkflowRun(createRun(id, `${day}`, { userId, createdAt, workflowSnapshot } as never));
  }
  const listRuns = (computer: Computer) => computer.database.listCanvasWorkflowRuns(userId, id).map((run) => run.id);
  await settle(studio, laptop);
  // Newest first, the laptop gets three of the five; the two oldest did not fit.
  expect(listRuns(laptop)).toEqual(['5', '4', '3']);
  // The laptop sends the canvas back with only the runs it knows. For the studio this must not
  // mean that '1' and '2' were deleted.
  await laptop.database.saveCanvasProject(userId, { ...laptop.database.getCanvasProject(userId, id)!, title: '冬' });
  await settle(laptop, studio);
  expect(database.listCanvasProjects(userId)).toMatchObject([{ title: '冬' }]);
  expect(listRuns(studio)).toEqual(['5', '4', '3', '2', '1']);
});

test('a conflict with what only a later version can read makes one copy', async () => {
  const studio = await openComputer();
  await studio.addJob('job', await studio.addFile('cup.png'));
  await studio.service.syncNow();
  const { items } = await studio.backendClient.listCloudLibraryChanges();
  // A schema version that this program does not read. The record keeps its id and kind, so the
  // studio knows what it belongs to but cannot merge it.
  const payload = { schemaVersion: 2, work: {} };
  const later = { ...items[0]!, expectedRevision: items[0]!.revision, payload, assetIds: [] };
  await studio.backendClient.putCloudLibraryItem('job', later);
  const job = studio.database.getJobForUser('job', studio.userId)!;
  // The local change turns the unreadable record into a conflict. settle runs four times, and the
  // count of 2 shows that one copy was made and not one for each run.
  await studio.database.upsertJob({ ...job, updatedAt: '2030' });
  await settle(studio);
  expect(studio.database.listJobs(studio.userId)).toHaveLength(2);
  expect(await studio.readPicture('job')).toBe('cup.png');
});

test('what is still being made stays with the computer that makes it', async () => {
  const [studio, laptop] = [await openComputer(), await openComputer()];
  await studio.addJob('job', await studio.addFile('cup.png'));
  const job = studio.database.getJobForUser('job', studio.userId)!;
  // Set to 'running' before the first sync, so the cloud has not heard of the job yet.
  await studio.database.upsertJob({ ...job, status: 'running' });
  await settle(studio, laptop);
  expect(laptop.database.listJobs(laptop.userId)).toEqual([]);
  // Saves the job as it was before it ran. From then on it may travel.
  await studio.database.upsertJob(job);
  await settle(studio, laptop);
  expect(laptop.database.listJobs(laptop.userId)).toHaveLength(1);
});

test('what the user saves while files come in is not overwritten', async () => {
  const [studio, laptop] = [await openComputer(), await openComputer()];
  const { database, userId } = laptop;
  const { id } = await studio.database.saveCanvasProject(userId, createWorkflow([]));
  await settle(studio, laptop);
  const sourcePath = await studio.addFile('cup.png');
  await studio.database.saveCanvasProject(userId, { ...createWorkflow([createNode('a', { sourcePath })]), id });
  await studio.service.syncNow();
  const download = laptop.backendClient.downloadCloudLibraryAsset.bind(laptop.backendClient);
  // The user saves just as the first file is being fetched, after the run has read the canvas and
  // before it writes the new state.
  vi.spyOn(laptop.backendClient, 'downloadCloudLibraryAsset').mockImplementationOnce(async (assetId) => {
    await database.saveCanvasProject(userId, { ...createWorkflow([]), id, title: '冬' });
    return download(assetId);
  });
  // The run gives up on this canvas instead of writing over '冬'. The next ones then see an
  // ordinary conflict, which ends with two canvases.
  await expect(laptop.service.syncNow()).rejects.toThrow('changed during the sync');
  expect(database.getCanvasProject(userId, id)?.title).toBe('冬');
  await settle(laptop, studio);
  expect(database.listCanvasProjects(userId)).toHaveLength(2);
});

test('a record that cannot be brought over holds up none of the others', async () => {
  const [studio, laptop] = [await openComputer(), await openComputer()];
  // Writes a record to the cloud directly, past the sync, so that its payload can have a form the
  // sync would not produce. Revision 0 stands for a record that is not there yet.
  const put = (id: string, kind: 'history_job' | 'canvas_project', payload: object) =>
    studio.backendClient.putCloudLibraryItem(id, {
      kind,
      title: 'x',
      mediaType: 'image',
      sourceEntityId: id,
      expectedRevision: 0,
      payload,
      assetIds: [],
    });
  // The versions are a text instead of a list, which makes the canvas unreadable.
  await put('broken', 'canvas_project', { project: { id: 'broken', nodes: [] }, versions: 'none' });
  await put('later', 'history_job', { schemaVersion: 2, work: {} });
  await studio.addJob('job', await studio.addFile('cup.png'));
  // A name of 304 characters is longer than common file systems allow. Reading it fails in another
  // way than for a missing file.
  await studio.addJob('unreadable', `/${'x'.repeat(300)}.png`);
  // The run ends with the error of the broken record, but only after it has dealt with the others:
  // the next lines show that the job has reached the laptop.
  await expect(studio.service.syncNow()).rejects.toThrow('Cloud canvas extension fields are invalid.');
  await expect(laptop.service.syncNow()).rejects.toThrow('Cloud canvas extension fields');
  expect(await laptop.readPicture('job')).toBe('cup.png');
  const { items } = await laptop.backendClient.listCloudLibraryChanges();
  // What could not be read must not be taken for something that was deleted here.
  expect(items.filter(({ deletedAt }) => deletedAt)).toEqual([]);
});

test('a feed with damaged entries, and with more that it never tells, brings what is sound', async () => {
  const [studio, laptop] = [await openComputer(), await openComputer()];
  await studio.addJob('job', await studio.addFile('cup.png'));
  await studio.service.syncNow();
  const { items } = await studio.backendClient.listCloudLibraryChanges();
  // The real entries stand between useless ones, and the feed claims to have more without saying
  // where. Without a limit the sync would ask the same question for ever.
  const patch = { items: [null, {}, ...items], hasMore: true, nextCursor: undefined };
  standIn.control.reset();
  standIn.control.rule({ match: { path: '/api/library/sync' }, action: { patch }, times: 100 });
  await laptop.service.syncNow();
  expect(await laptop.readPicture('job')).toBe('cup.png');
  // The second answer brings nothing new.
  expect(listRequests('GET').filter((path) => path === '/api/library/sync')).toHaveLength(2);
});

test('a feed that names ever new positions, and no changes there, is left until the next time', async () => {
  const { service, backendClient } = await openComputer();
  let asked = 0;
  vi.spyOn(backendClient, 'listCloudLibraryChanges').mockImplementation(async () => {
    // Ends a loop that does not stop by itself, so the test fails with a message instead of
    // hanging.
    if (asked > 50) throw new Error('It never ends.');
    // The positions are '1', '2', '3' and so on. A check for a repeated position would not stop
    // this feed, so empty answers have to count as a reason to leave.
    return { items: [], hasMore: true, nextCursor: String((asked += 1)) };
  });
  await service.syncNow();
  expect(asked).toBeLessThan(5);
});

test('a work comes back everywhere, although the cloud has not said what it had restored', async () => {
  const [studio, laptop] = [await openComputer(), await openComputer()];
  await studio.addJob('job', await studio.addFile('cup.png'));
  for (const { service } of [studio, laptop]) await service.syncNow();
  await studio.database.trashJob('job', studio.userId);
  for (const { service } of [studio, laptop]) await service.syncNow();
  await studio.database.restoreJob('job', studio.userId);
  const restore = studio.backendClient.restoreCloudLibraryItem.bind(studio.backendClient);
  // The restore really happens in the cloud, but the answer is cut down to the id and the
  // revision. The run must get along without the record that the answer otherwise holds.
  vi.spyOn(studio.backendClient, 'restoreCloudLibraryItem').mockImplementationOnce(async (itemId) => {
    const { id, revision } = await restore(itemId);
    return { id, revision } as never;
  });
  for (const { service } of [studio, laptop]) await service.syncNow();
  expect(laptop.database.listJobs(laptop.userId)).toMatchObject([{ id: 'job' }]);
});

test('works also travel when the clock was ahead as the sync began', async () => {
  const { database, userId, service, addJob, addFile } = await openComputer();
  // The start of the sync now lies far after every time that the jobs get. If it served as a lower
  // limit for what is new, neither job would be sent.
  await database.updateCloudSyncState(userId, { startedAt: '2999-01-01T00:00:00.000Z' });
  // The second round shows that the first run has not spoiled things for a later one.
  for (const id of ['first', 'next']) {
    await addJob(id, await addFile(`${id}.png`));
    await service.syncNow();
    expect(database.getCloudSyncEntity(userId, 'history_job', id)).toMatchObject({ status: 'synced' });
  }
});

test('a run ends when another user signs in', async () => {
  const studio = await openComputer();
  await studio.addJob('job', await studio.addFile('cup.png'));
  // Another account becomes the active one in the middle of the run, after the sync has begun for
  // the first user.
  vi.spyOn(studio.backendClient, 'getCloudLibraryStatus').mockImplementationOnce(async () => {
    await studio.backendClient.signUp({ username: randomUUID(), password });
    return { enabled: true };
  });
  await expect(studio.service.syncNow()).rejects.toThrow('the active account changed');
  // This list belongs to the new account. It is empty, so the first user's job was not sent there.
  expect(await studio.backendClient.listCloudLibraryChanges()).toMatchObject({ items: [] });
});

test('the cache lets go what no record names, the longest unused first', async () => {
  const [studio, laptop] = [await openComputer(), await openComputer()];
  // Each file is 100 bytes long and has its own content, so the laptop's cache comes to 300 bytes.
  for (const name of ['a', 'b', 'c']) await studio.addJob(name, await studio.addFile(`${name}.png`, name.repeat(100)));
  await studio.service.syncNow();
  await laptop.service.syncNow();
  expect(await laptop.service.getCacheStatus(laptop.userId)).toEqual({
    cacheBytes: 300,
    cacheLimitBytes: 10 * 1024 ** 3,
  });
  // No record names a and c any more. b is still in use, which protects it from the limits below.
  await laptop.database.deleteJobForever('a', laptop.userId);
  await laptop.database.deleteJobForever('c', laptop.userId);
  const limit = (bytes: number) => laptop.service.setCacheLimitAndEnforce(laptop.userId, bytes);
  // The limit is cut to the whole number 299. The 300 bytes are above it, and removing one file of
  // 100 is enough.
  expect(await limit(299.9)).toMatchObject({ cacheBytes: 200, cacheLimitBytes: 299, removedFiles: 1, freedBytes: 100 });
  // A limit of 0 would call for an empty cache, but only the second unused file may go. b stays,
  // so 100 bytes remain above the limit.
  expect(await limit(0)).toMatchObject({ cacheBytes: 100, removedFiles: 1 });
  expect(await laptop.readPicture('b')).toBe('b'.repeat(100));
  await expect(limit(-1)).rejects.toThrow('non-negative safe number');
  await expect(laptop.service.getCacheStatus(' ')).rejects.toThrow('A signed-in user is required');
});

test('a work keeps one path in all records that show it, also where it arrives', async () => {
  const [studio, laptop] = [await openComputer(), await openComputer()];
  const picture = await studio.addFile('cup.png');
  await studio.addJob('job', picture);
  await studio.service.syncNow();
  await laptop.service.syncNow();
  // Pins the job's picture under the path it has on that computer, which for the laptop is the
  // fetched file.
  const pin = ({ database, userId }: Computer) => {
    const job = database.getJobForUser('job', userId);
    return database.addGalleryItem(userId, {
      imagePath: job?.mediaType === 'image' ? job.results[0]!.imagePath : '',
      title: '杯子',
    });
  };
  const first = await pin(laptop);
  const { id } = await laptop.database.saveCanvasProject(
    laptop.userId,
    createWorkflow([createNode('a', { resultPath: first.imagePath })]),
  );
  // Makes the second pin later than the first, so it is clear which of the two is kept.
  await vi.waitUntil(() => new Date().toISOString() > first.createdAt, { interval: 1 });
  const second = await pin(studio);
  await settle(laptop, studio);
  // Both pins show the same work, so one remains, the later. Each computer keeps its own path in
  // it, and on the laptop that is still the path the job and the canvas use.
  expect(studio.database.listGalleryItems(studio.userId)).toEqual([second]);
  expect(laptop.database.listGalleryItems(laptop.userId)).toEqual([{ ...second, imagePath: first.imagePath }]);
  // The canvas came with the laptop's path and was turned back to the file that the studio has had
  // from the start.
  expect(studio.database.getCanvasProject(studio.userId, id)?.workflowNodes[0]?.resultPath).toBe(picture);
});

test('what a workflow starts from is no work, even if it looks like one: it stays when the work is deleted', async () => {
  const [studio, laptop] = [await openComputer(), await openComputer()];
  await studio.addJob('job', await studio.addFile('cup.png'));
  // The photo has the same bytes as the job's picture and thus the same digest. Were files told
  // apart by that alone, photo and work would share one path on the laptop.
  const sourcePath = await studio.addFile('photo.png', 'cup.png');
  const node = createNode('photo', { kind: 'upload', sourcePath, resultPath: sourcePath });
  const { id } = await studio.database.saveCanvasProject(studio.userId, createWorkflow([node]));
  await studio.database.upsertCanvasQueueItem(createQueueItem(id, 'cup', { userId: studio.userId, sourcePath }));
  await settle(studio, laptop);
  const { database, userId } = laptop;
  const job = database.getJobForUser('job', userId);
  // Removes what refers to the picture of the work, as its deletion does. The node and the queued
  // product must keep their photo, since it was brought in as a source.
  await database.removeAssetReferences(userId, job?.mediaType === 'image' ? job.results[0]!.imagePath : '');
  const [photo] = database.getCanvasProject(userId, id)!.workflowNodes;
  const [queued] = database.listCanvasQueue(userId, id);
  for (const path of [photo?.resultPath, queued?.sourcePath]) expect(await readFile(path!, 'utf8')).toBe('cup.png');
});

test('a photo that works were made from arrives once, with its name', async () => {
  const [studio, laptop] = [await openComputer(), await openComputer()];
  const sourceImagePath = await studio.addFile('2026-01-02T03-04-05-678Z-保温杯.png');
  for (const id of ['a', 'b']) {
    await studio.addJob(id, await studio.addFile(`${id}.png`));
    // addJob gave each job a missing source; here both get the same real photo instead.
    const job = studio.database.getJobForUser(id, studio.userId)!;
    await studio.database.upsertJob({ ...job, sourceImagePath });
  }
  await settle(studio, laptop);
  const paths = laptop.database.listJobs(laptop.userId).map((job) => job.sourceImagePath);
  expect(paths.map((path) => basename(path))).toEqual([basename(sourceImagePath), basename(sourceImagePath)]);
  // One path for both jobs means that the photo was stored once, although two records brought it
  // along.
  expect(new Set(paths).size).toBe(1);
});

test('what a card has made keeps its name, by which the card knows the product', async () => {
  const [studio, laptop] = [await openComputer(), await openComputer()];
  const name = 'image-2d705cbf3d162bd980f5af02.png';
  const resultPath = await studio.addFile(name);
  // The product is looked up by the name of the result's file. A file that arrived under another
  // name would no longer lead to 'cup.jpg'.
  const card = createNode('card', { resultPath, resultProducts: { [name]: 'cup.jpg' } });
  const { id } = await studio.database.saveCanvasProject(studio.userId, createWorkflow([card]));
  await settle(studio, laptop);
  const [received] = laptop.database.getCanvasProject(laptop.userId, id)!.workflowNodes;
  // The name is passed in an array because it holds a dot, which a plain string would treat as a
  // step into a nested object.
  expect(received?.resultProducts).toHaveProperty([basename(received!.resultPath!)], 'cup.jpg');
});

test('a photo that is queued again on another computer keeps its name', async () => {
  const [studio, laptop] = [await openComputer(), await openComputer()];
  const canvasAssetService = new CanvasAssetService(laptop.folder);
  const { sourcePath } = await new CanvasAssetService(studio.folder).stageQueueImage('any', bottle);
  // The shown name hangs on the base name of the stored file, so it is lost if the file is renamed
  // on the way.
  const queueImageNames = { [basename(sourcePath)]: '保温杯.jpg' };
  const queue = createNode('queue', { kind: 'imageQueue', queueImagePaths: [sourcePath], queueImageNames });
  const { id } = await studio.database.saveCanvasProject(studio.userId, createWorkflow([queue]));
  await settle(studio, laptop);
  const [received] = laptop.database.getCanvasProject(laptop.userId, id)!.workflowNodes;
  const [path] = received!.queueImagePaths!;
  expect(queueImageNames).toHaveProperty([basename(path!)]); // so that the workflow shows its name

  const formerPath = await laptop.addFile('7fee954a.jpg', await readFile(path!)); // as earlier versions have called it
  const intake = new QueueIntake({ database: laptop.database, canvasAssetService });
  // The same bytes come in once more under a name the workflow does not know. The shown name can
  // only be found if the content leads back to the known file.
  await intake.addFiles(laptop.userId, id, [formerPath], 'manual');
  expect(laptop.database.listCanvasQueue(laptop.userId, id)).toMatchObject([{ displayName: '保温杯.jpg' }]);
});

test('the copy that a conflict left stays when the first canvas is deleted', async () => {
  const { studio, laptop, id, save } = await changeCanvasTwice();
  // This deletion is not synchronised yet when the laptop goes on working on the copy.
  await studio.database.deleteCanvasProject(studio.userId, id);
  const [copy] = laptop.database.listCanvasProjects(laptop.userId).filter((project) => project.id !== id);
  await save(laptop, '春', copy!.id);
  await settle(laptop, studio);
  await save(studio, '雪', copy!.id);
  // The new computer has its first sync inside openComputer, before the studio sends '雪'. It
  // therefore starts with an older state and has to follow the later change as well.
  const newComputer = await openComputer();
  await settle(studio, laptop, newComputer);
  for (const { database, userId } of [studio, laptop, newComputer]) {
    // One title on all three: the first canvas is gone, and the copy lives on without it.
    expect(database.listCanvasProjects(userId).map(({ title }) => title)).toEqual(['雪']);
  }
});

test('a file that one computer loses stays on the others', async () => {
  const [studio, laptop] = [await openComputer(), await openComputer()];
  const picture = await studio.addFile('cup.png');
  await studio.addJob('job', picture);
  await settle(studio, laptop);
  await rm(picture);
  // The job changes after its file is gone, so the studio sends a record for which it can supply
  // no picture. The laptop must take the new time and yet keep the picture.
  await studio.database.upsertJob({ ...studio.database.getJobForUser('job', studio.userId)!, updatedAt: '2030' });
  await settle(studio, laptop);
  expect(laptop.database.getJobForUser('job', laptop.userId)?.updatedAt).toBe('2030');
  expect(await laptop.readPicture('job')).toBe('cup.png');
  await laptop.database.upsertJob({ ...laptop.database.getJobForUser('job', laptop.userId)!, updatedAt: '2031' });
  await settle(laptop, studio);
  expect(await studio.readPicture('job'), 'it comes back with the next change').toBe('cup.png');

  const unsent = await studio.addFile('lamp.png');
  await studio.addJob('unsent', unsent);
  // The upload fails before the file is lost, so this time the cloud has not got the content
  // either.
  vi.spyOn(studio.backendClient, 'uploadCloudLibraryAsset').mockRejectedValueOnce(new Error('offline'));
  await expect(studio.service.syncNow()).rejects.toThrow('offline');
  await rm(unsent);
  // Whether this run succeeds is of no matter here; the ones in settle have to.
  await studio.service.syncNow().catch(() => undefined);
  await settle(studio, laptop);
  // Nobody has the file any more, so the work arrives with an address that says so instead of
  // holding up the sync.
  expect(laptop.database.getJobForUser('unsent', laptop.userId)?.results).toMatchObject([
    { imagePath: 'local-only://lamp.png' },
  ]);
});

test('a picture that has vanished here goes with its new pin, as the cloud still has it', async () => {
  const [studio, laptop] = [await openComputer(), await openComputer()];
  const imagePath = await studio.addFile('cup.png');
  await studio.addJob('job', imagePath);
  await settle(studio, laptop);
  await rm(imagePath);
  // The new pin names a file that is missing here, but whose content the cloud knows from the job.
  await studio.database.addGalleryItem(studio.userId, { imagePath, title: '杯子' });
  await settle(studio, laptop);
  const [pin] = laptop.database.listGalleryItems(laptop.userId);
  // On the laptop the pin and the job have the same path, so the picture was recognised as the
  // same one.
  expect(laptop.database.getJobForUser('job', laptop.userId)).toMatchObject({
    results: [{ imagePath: pin!.imagePath }],
  });
  // The studio has it back in its former place, which keeps its own records valid.
  expect(await readFile(imagePath, 'utf8')).toBe('cup.png');
});

test.each([0, 40])(
  'a picture of which a power cut leaves %d bytes is fetched again, and harms no other computer',
  async (size) => {
    const [studio, laptop] = [await openComputer(), await openComputer()];
    const background = { r: 200, g: 120, b: 40 };
    // A real PNG rather than plain text, as the sync has to tell a whole picture from a damaged
    // one.
    const bytes = await sharp({ create: { width: 8, height: 8, channels: 3, background } })
      .png()
      .toBuffer();
    // Decoding the bytes as text loses some of them, but readPicture decodes in the same way, so
    // the two can still be compared.
    const [picture, content] = [await studio.addFile('cup.png', bytes), bytes.toString()];
    await studio.addJob('job', picture);
    await studio.database.addGalleryItem(studio.userId, { imagePath: picture, title: '杯子' });
    await settle(studio, laptop);
    // An empty file and one cut off after 40 bytes both exist and can be read, so looking for a
    // missing file is not enough. Sent as a new version, the rest would replace the whole picture
    // elsewhere.
    await truncate(picture, size);
    await studio.database.upsertJob({ ...studio.database.getJobForUser('job', studio.userId)! });
    await settle(studio, laptop);
    expect([await studio.readPicture('job'), await laptop.readPicture('job')]).toEqual([content, content]);
    // The pin keeps the path, so the repaired picture lies where the damaged one was.
    expect(studio.database.listGalleryItems(studio.userId)).toMatchObject([{ imagePath: picture }]);
  },
);

test('when the answer to its own change is lost, a computer knows the change again', async () => {
  const studio = await openComputer();
  const { database, userId, backendClient, service } = studio;
  const { id } = await database.saveCanvasProject(userId, { ...createWorkflow([]), title: '夏' });
  await studio.addJob('job', await studio.addFile('cup.png'));
  await settle(studio);
  // Lets one request take effect in the cloud and then fails. The computer thus believes that its
  // change was not made, while the cloud already has a newer revision.
  const loseAnswer = (method: 'putCloudLibraryItem' | 'trashCloudLibraryItem') => {
    const send = backendClient[method].bind(backendClient) as (...input: unknown[]) => Promise<never>;
    vi.spyOn(backendClient, method).mockImplementationOnce(async (...input: unknown[]) => {
      await send(...input);
      throw new Error('no answer');
    });
  };
  await database.saveCanvasProject(userId, { ...createWorkflow([]), id, title: '秋' });
  loseAnswer('putCloudLibraryItem');
  await expect(service.syncNow()).rejects.toThrow('no answer');
  // The cloud now holds '秋', sent from here, and the user has gone on to '冬'. If the studio took
  // '秋' for somebody else's change, it would make a copy.
  await database.saveCanvasProject(userId, { ...createWorkflow([]), id, title: '冬' });
  await database.trashJob('job', userId);
  loseAnswer('trashCloudLibraryItem');
  await expect(service.syncNow()).rejects.toThrow('no answer');
  // The same for the bin: the cloud has trashed the job without the studio knowing, and the user
  // has already brought it back. The job must not vanish again.
  await database.restoreJob('job', userId);
  await settle(studio);
  expect(database.listCanvasProjects(userId)).toMatchObject([{ id, title: '冬' }]);
  expect(database.listJobs(userId)).toHaveLength(1);
});

test.each([
  { moment: 'it has sent the photo', isSent: true, method: 'putCloudLibraryItem' as const },
  { moment: 'the photo has come', isSent: false, method: 'downloadCloudLibraryAsset' as const },
])('a photo that is taken out after a crash stays out: when $moment', async ({ isSent, method }) => {
  const [studio, laptop] = [await openComputer(), await openComputer()];
  const { userId } = studio;
  const { id } = await studio.database.saveCanvasProject(userId, createQueueProject([]));
  // A second canvas gives the run another record to work on, so it can be stopped after the first
  // is done and before everything is.
  const { id: otherId } = await studio.database.saveCanvasProject(userId, createQueueProject([]));
  await settle(studio, laptop);
  const adder = isSent ? studio : laptop;
  const [cup, bag] = [await adder.addFile('cup.png'), await adder.addFile('bag.png')];
  // In the first case the studio adds the photos and is stopped while sending. In the second the
  // laptop adds and sends them, and the studio is stopped while fetching.
  await changeQueue(adder, id, () => [cup]);
  await changeQueue(adder, otherId, () => [bag]);
  if (!isSent) await laptop.service.syncNow();

  const death = dieAt(studio.backendClient, method, { skip: 1 });
  // Not awaited, as a run that is cut off has no proper end; the test goes on as soon as the
  // chosen moment has come.
  void studio.service.syncNow();
  await death;
  // What the user does until then is written, and with it what else the library holds.
  if (!isSent) await studio.addJob('job', await studio.addFile('lamp.png'));
  // A new database over the same folder sees only what had reached the disk, as after a real
  // start.
  const next = await openComputer(studio.folder);
  expect(await readPhotos(next, id)).toEqual(['cup.png']);
  // The user takes the photo out without knowing how far the broken run had come. The laptop then
  // adds the vase to a list that still holds the cup, so the merge must tell a photo taken out
  // here from one added there.
  await changeQueue(next, id, () => []);
  if (isSent) await laptop.service.syncNow();
  const vase = await laptop.addFile('vase.png');
  await changeQueue(laptop, id, (paths) => [...paths, vase]);
  await settle(laptop, next);
  for (const computer of [laptop, next]) {
    // Two canvases are those made at the start, so no conflict has left a copy.
    expect(computer.database.listCanvasProjects(userId)).toHaveLength(2);
    expect(await readPhotos(computer, id)).toEqual(['vase.png']);
  }
});

test.each(['studio first', 'laptop first', 'both at once'])(
  'what two computers have fetched of one job is one work with all pictures: %s',
  async (order) => {
    const [studio, laptop] = [await openComputer(), await openComputer()];
    const { userId } = studio;
    // Gives a computer its own work under the shared id 'job', as if each had fetched the results
    // of the same order. front.png is on both sides; the other picture is only on one.
    const addWork = async ({ database, addFile }: Computer, names: string[], createdAt: string) => {
      const results = names.map(async (resultId) => ({ resultId, imagePath: await addFile(resultId) }));
      const times = { createdAt, updatedAt: new Date().toISOString() };
      await database.upsertJob(
        createImageJob('job', { userId, results: (await Promise.all(results)) as never, ...times }),
      );
    };
    const start = Date.now();
    // The two records also differ in when they were made, one second apart, so they are not equal
    // even where they share a picture.
    await addWork(studio, ['front.png', 'side.png'], new Date(start + 1000).toISOString());
    await addWork(laptop, ['front.png', 'back.png'], new Date(start + 2000).toISOString());
    if (order === 'both at once') {
      // The one that is slower has already sent its work.
      vi.spyOn(laptop.backendClient, 'putCloudLibraryItem').mockRejectedValueOnce(new Error('offline'));
      await laptop.service.syncNow().catch(() => undefined);
    }
    await settle(...(order === 'laptop first' ? [laptop, studio] : [studio, laptop]));
    for (const { database } of [studio, laptop]) {
      const [work, ...others] = database.listJobs(userId) as ImageGenerationJob[];
      expect(others).toEqual([]);
      // The three names show that the lists were joined: the common picture appears once, and
      // neither side has lost its own.
      expect(work!.results.map(({ resultId }) => resultId).toSorted()).toEqual(['back.png', 'front.png', 'side.png']);
    }
  },
);

test('what is moved between the works and the bin on two computers goes together', async () => {
  const [studio, laptop] = [await openComputer(), await openComputer()];
  const { userId } = studio;
  await studio.addJob('job', await studio.addFile('1.png'));
  const job = studio.database.getJobForUser('job', userId)!;
  const results = await Promise.all(
    ['1', '2', '3'].map(async (resultId) => ({ resultId, imagePath: await studio.addFile(`${resultId}.png`) })),
  );
  await studio.database.upsertJob({ ...job, results } as never);
  await settle(studio, laptop);
  // Moves one result into the bin. The path is only filled in because the request has such a
  // field.
  const throwAway = ({ database }: Computer, resultId: string) =>
    database.deleteJobResult(userId, { jobId: 'job', resultId, resultPath: '-' });
  // Each computer bins another picture of the same job. Taking either list as a whole would undo
  // the other's move.
  await throwAway(studio, '1');
  await throwAway(laptop, '3');
  await settle(studio, laptop);
  for (const { database } of [studio, laptop]) {
    expect(database.listJobs(userId)).toMatchObject([{ results: [{ resultId: '2' }] }]);
    expect(database.listTrashedJobs(userId)).toMatchObject([{ trashedResults: [{}, {}] }]);
  }
  // Picture 1 is now deleted for good on one side while 2 is binned on the other. That leaves 2
  // and 3 in the bin; a plain union of both bins would bring 1 back.
  await studio.database.deleteJobResultForever(userId, { jobId: 'job', resultId: '1' });
  await throwAway(laptop, '2');
  await settle(studio, laptop);
  for (const { database } of [studio, laptop]) {
    const [binned] = database.listTrashedJobs(userId) as ImageGenerationJob[];
    expect(binned?.trashedResults?.map(({ resultId }) => resultId).toSorted()).toEqual(['2', '3']);
  }
});

test.each([
  ['stays out', 'studio'],
  ['stays out', 'laptop'],
  ['is binned again with the whole work', 'studio'],
  ['is binned again with the whole work', 'laptop'],
])('a picture out of the bin %s, whatever becomes of the other one: %s first', async (end, first) => {
  const [studio, laptop] = [await openComputer(), await openComputer()];
  const { database, userId } = studio;
  await studio.addJob('job', await studio.addFile('1.png'));
  const job = database.getJobForUser('job', userId) as ImageGenerationJob;
  const other = { ...job.results[0]!, resultId: '2', imagePath: await studio.addFile('2.png') };
  await database.upsertJob({ ...job, results: [...job.results, other] });
  const one = { jobId: 'job', resultId: '1', resultPath: '-' };
  const two = { ...one, resultId: '2' };
  await database.deleteJobResult(userId, one);
  await settle(studio, laptop);

  // The studio takes picture 1 out of the bin and, in half of the cases, then bins the whole job.
  // Meanwhile the laptop deletes picture 2 for good, so each side holds an old state of what the
  // other has changed.
  await database.restoreJobResult(userId, one);
  if (end !== 'stays out') await database.trashJob('job', userId);
  await laptop.database.deleteJobResult(userId, two);
  await laptop.database.deleteJobResultForever(userId, two);
  await (first === 'studio' ? settle(studio, laptop) : settle(laptop, studio));
  for (const computer of [studio, laptop]) {
    // The job is looked for where the studio has left it. In either list its results hold picture
    // 1 alone, so binning the job did not put that picture back among the ones binned singly.
    const list = end === 'stays out' ? computer.database.listJobs(userId) : computer.database.listTrashedJobs(userId);
    expect(list).toMatchObject([{ id: 'job' }]);
    expect(list[0]!.results).toMatchObject([{ resultId: '1' }]);
  }
});

test('a work that another computer meets half on its way out of the bin comes out', async () => {
  const [studio, laptop] = [await openComputer(), await openComputer()];
  const { database, userId, backendClient } = studio;
  await studio.addJob('job', await studio.addFile('cup.png'));
  await settle(studio, laptop);
  // The only result goes into the bin, so no picture of the work is shown until it is restored.
  await database.deleteJobResult(userId, { jobId: 'job', resultId: '1', resultPath: '-' });
  await settle(studio, laptop);
  await database.restoreJobResult(userId, { jobId: 'job', resultId: '1' });
  // The restored content does not reach the cloud in this run. Whatever the run did before the put
  // has taken effect, so the laptop may meet a record whose state and content do not agree yet.
  vi.spyOn(backendClient, 'putCloudLibraryItem').mockRejectedValueOnce(new Error('offline'));
  await expect(studio.service.syncNow()).rejects.toThrow('offline');
  // The laptop goes first and sees that half state. It must not settle it by sending the work back
  // to the bin.
  await settle(laptop, studio);
  for (const computer of [studio, laptop]) {
    expect(computer.database.listJobs(userId)).toMatchObject([{ results: [{ resultId: '1' }] }]);
  }
});

test('a picture that is deleted for good while a run sends it does not come back as a copy', async () => {
  const { database, userId, backendClient, service, folder, addFile, addJob } = await openComputer();
  // The bin works with the same client and sync service as the runs, so that a deletion and a run
  // can take notice of each other.
  const bin = new RecycleBin(folder, database, backendClient, service, new CanvasAssetService(folder));
  const request = { jobId: 'job', resultId: '1' };
  const resultPath = await addFile('cup.png');
  await addJob('job', resultPath);
  await service.syncNow();

  const put = backendClient.putCloudLibraryItem;
  let deletion: Promise<unknown> | undefined;
  vi.spyOn(backendClient, 'putCloudLibraryItem').mockImplementation(async (...item) => {
    // Only the first put starts the deletion; later ones wait for the same one.
    deletion ??= bin.deleteResultForever(userId, request);
    // The deletion may itself be waiting for the run to end. Waiting for it without a limit would
    // then block both, so the put goes on after 200 milliseconds at the latest.
    await Promise.race([deletion, delay(200)]);
    return put(...item);
  });
  await bin.trashResult(userId, { ...request, resultPath });
  await service.syncNow();
  expect(await deletion).toMatchObject({ changed: true });
  const requests = standIn.control.log().map(({ method, path }) => `${method} ${path}`);
  const end = requests.indexOf('DELETE /api/library/items/job/permanent');
  // No PUT of the job may follow its final deletion, as that would create the item anew. Had there
  // been no such deletion, end would be -1 and the check would fail as well.
  expect(requests.lastIndexOf('PUT /api/library/items/job')).toBeLessThan(end);
  await service.syncNow();
  // One more run brings nothing back, neither among the works nor in the bin.
  expect([database.listJobs(userId), database.listTrashedJobs(userId)]).toEqual([[], []]);
});
