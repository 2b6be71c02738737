import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { BackendClient } from '../../../../main/cloud/BackendClient.ts';
import { AppDatabase } from '../../../../main/library/AppDatabase.ts';
import { CloudLibrarySyncService } from '../../../../main/sync/CloudLibrarySyncService.ts';
import { type StandIn, startStandIn } from '../../../doubles/startStandIn.ts';
import { createNode, createQueueItem, createRun, createStep, createWorkflow } from '../library/canvasRecords.ts';
import { createImageJob } from '../library/testLibrary.ts';
import { OtherApp } from './OtherApp.ts';

const account = { username: 'seller', password: 'long enough' };
let standIn: StandIn;
let folder: string;
let userId: string;
let backendClient: BackendClient;
let database: AppDatabase;
let service: CloudLibrarySyncService;
let other: OtherApp;
beforeEach(async () => {
  standIn = await startStandIn();
  folder = await mkdtemp(join(tmpdir(), 'tovira-other-'));
  backendClient = new BackendClient(folder, standIn.url);
  ({ userId } = await backendClient.signUp(account));
  database = new AppDatabase(folder);
  await database.init();
  service = new CloudLibrarySyncService({ userDataPath: folder, database, backendClient });
  await service.syncNow();
  // The other app's folder lies inside the first one, so afterEach removes both at once.
  const otherFolder = await mkdtemp(join(folder, 'other-'));
  const otherClient = new BackendClient(otherFolder, standIn.url);
  await otherClient.login(account);
  other = new OtherApp(otherFolder, otherClient, userId);
});
afterEach(async () => {
  // The database finishes its work before its folder is removed.
  await database.whenIdle();
  await standIn.stop();
  await rm(folder, { recursive: true });
});

/**
 * The service goes first, so what was made here reaches the other app within one exchange. What
 * the other app sends last arrives here only with the next one, which is why tests call
 * other.sync() before this when the change was made there.
 */
const exchange = async () => {
  await service.syncNow();
  await other.sync();
};

/** What was made comes to both, nothing was copied, and nothing goes back and forth. */
async function expectPeace() {
  // Three exchanges let late changes travel both ways. Only the fourth is logged, and by then
  // neither side may have anything left to send.
  for (let round = 0; round < 3; round += 1) await exchange();
  standIn.control.reset();
  await exchange();
  const sent = standIn.control.log().filter(({ method }) => method === 'PUT' || method === 'DELETE');
  expect(sent.map(({ path }) => path)).toEqual([]);
  // Titles are compared in sorted order, since the two sides may list their canvases differently.
  const titles = [...other.canvases.values()].map(({ project }) => project.title).toSorted();
  expect(
    database
      .listCanvasProjects(userId)
      .map(({ title }) => title)
      .toSorted(),
  ).toEqual(titles);
  // The copy that a conflict leaves carries this word in its title.
  expect(titles.filter((title) => title.includes('冲突'))).toEqual([]);
  // The other app keeps a deleted work and marks it, so those are filtered out. Its pins leave the
  // map when they are removed, so their number can be taken as it is.
  expect(database.listJobs(userId)).toHaveLength([...other.works.values()].filter((work) => !work.isDeleted).length);
  expect(database.listGalleryItems(userId)).toHaveLength(other.pins.size);
}

/**
 * The content is the name of the file. Read back on the other side, it tells which picture has
 * arrived.
 */
const addPicture = async (name: string) => {
  const path = join(folder, name);
  await writeFile(path, name);
  return path;
};
/**
 * The project is read at the moment of the edit, so the edit builds on what the last sync brought
 * and doesn't put old values back.
 */
const edit = (id: string, changes: object) =>
  database.saveCanvasProject(userId, { ...database.getCanvasProject(userId, id)!, ...changes });

/** A product of the workflow that has gone through it, with its picture. */
async function makeProduct(projectId: string, name: string) {
  const [photo, made] = [await addPicture(`${name}.png`), await addPicture(`${name} made.png`)];
  const now = new Date().toISOString();
  const done = { status: 'completed', createdAt: now, updatedAt: now } as const;
  // The ids tie the three records together: the item names the run as its active one, the run
  // names the item, and the step belongs to the run. Nothing is saved here; the caller puts the
  // records into the database or into the other app's canvas.
  const [runId, files] = [`run ${name}`, { sourcePath: photo, originalPath: photo }];
  const workflowSnapshot = { nodes: [createNode('shot')], edges: [], settings: {} as never };
  return {
    item: createQueueItem(projectId, name, { userId, ...files, activeRunId: runId, ...done }),
    run: createRun(projectId, runId, { userId, queueItemId: name, workflowSnapshot, ...done }),
    step: createStep(runId, 'shot', { outputPaths: [made], ...done }),
  };
}

test('quick edits of a workflow reach another app on the account without one copy', async () => {
  const { id } = await database.saveCanvasProject(userId, createWorkflow([createNode('shot')]));
  await exchange();
  for (const title of ['一', '二', '三', '四', '五', '六']) {
    await edit(id, { title });
    await exchange();
  }
  for (const title of ['七', '八', '九']) {
    // Now the order is turned round: the other app edits and sends, and the service fetches before
    // the next edit.
    other.edit(id, { title });
    await other.sync();
    await service.syncNow();
  }
  await expectPeace();
  expect(database.getCanvasProject(userId, id)?.title).toBe('九');
});

test('a card that only another app knows stays in the workflow, with its connections, after an edit here', async () => {
  // The kind and the volume are forced past the types, to stand for a card that this app has no
  // knowledge of.
  const sound = { ...createNode('sound'), kind: 'sound' as never, volume: 3 };
  const workflow = createWorkflow([createNode('shot'), sound], ['shot>sound']);
  const workflowEdges = workflow.workflowEdges!.map((edge) => ({ ...edge, toPort: 'sourceImage' as const }));
  const id = other.makeCanvas({ workflowNodes: [createNode('shot'), sound], workflowEdges });
  await other.sync();
  await service.syncNow();
  await edit(id, { title: '秋' });
  await exchange();
  // The sound card has to come back whole, with its volume, while of the shot only the id is
  // compared.
  const project = { title: '秋', workflowNodes: [{ id: 'shot' }, sound], workflowEdges };
  expect(other.canvases.get(id)).toMatchObject({ project });
});

test('a workflow that another app runs can be edited here meanwhile', async () => {
  const workflowSettings = {
    templateId: 'blank',
    runnerIntent: 'running',
    maxParallelNodes: 2,
    continueOnError: true,
  } as const;
  const id = other.makeCanvas({ workflowNodes: [createNode('shot')], workflowSettings });
  const canvas = other.canvases.get(id)!;
  const { item, run, step } = await makeProduct(id, 'lamp');
  const showProgress = async (status: 'running' | 'completed') => {
    canvas.queue = [{ ...item, status }];
    canvas.runs = [{ ...run, status }];
    canvas.steps = [{ ...step, status }];
    await other.sync();
  };
  await showProgress('running');
  await service.syncNow();
  await database.recoverInterruptedCanvasWork(userId); // as the runner does all the time
  await service.syncNow();
  // The other app finishes and sends before the title is changed here, and the service hasn't
  // fetched that yet. Both sides have thus changed the same canvas since they last met, and both
  // changes have to survive.
  await showProgress('completed');
  await edit(id, { title: '秋' });
  await expectPeace();
  expect(database.listCanvasProjects(userId).map(({ title }) => title)).toEqual(['秋']);
  expect(database.listCanvasQueue(userId, id)).toMatchObject([{ status: 'completed' }]);
});

test('a gallery that both apps sort and thin out stays one gallery', async () => {
  const pins: string[] = [];
  for (const title of ['a', 'b', 'c', 'd', 'e']) {
    const imagePath = await addPicture(`${title}.png`);
    pins.push((await database.addGalleryItem(userId, { imagePath, title })).id);
  }
  await exchange();
  const [a, b, c, d, e] = pins as [string, string, string, string, string];
  other.removePin(b);
  await other.sync();
  await exchange();
  // With b gone there, this order without c leaves e, a, d. When the other app then removes a, e
  // and d remain, in that order.
  await database.reorderGalleryItems(userId, [e, a, c, d]);
  await database.removeGalleryItem(userId, c);
  await exchange();
  other.removePin(a);
  await other.sync();
  await expectPeace();
  expect(database.listGalleryItems(userId).map(({ title }) => title)).toEqual(['e', 'd']);
});

test('a day of work with another app on the account leaves no conflict', async () => {
  const photo = await addPicture('cup.png');
  const queue = createNode('queue', { kind: 'imageQueue', queueImagePaths: [photo] });
  const { id } = await database.saveCanvasProject(userId, createWorkflow([queue, createNode('shot')], ['queue>shot']));
  const theirs = other.makeCanvas({ title: '别处', workflowNodes: [createNode('note', { kind: 'note' })] });
  await exchange();

  // Products go through the workflow here, and then there.
  const cup = await makeProduct(id, 'cup');
  await database.upsertCanvasQueueItem(cup.item);
  await database.upsertCanvasWorkflowRun(cup.run);
  await database.upsertCanvasRunStep(cup.step);
  const now = new Date().toISOString();
  const results = [{ resultId: '1', imagePath: cup.step.outputPaths[0]! }] as never;
  await database.upsertJob(createImageJob('work', { userId, results, createdAt: now, updatedAt: now }));
  await database.addGalleryItem(userId, { imagePath: cup.step.outputPaths[0]!, title: '杯子' });
  await exchange();
  const canvas = other.canvases.get(id)!;
  // The path comes from the other app's own record, so this shows that the picture can be read
  // there and that it is the right one.
  expect(await readFile(canvas.steps[0]!.outputPaths[0]!, 'utf8')).toBe('cup made.png');
  const lamp = await makeProduct(id, 'lamp');
  // The sort order puts the lamp behind the cup, as the list below expects.
  canvas.queue.push({ ...lamp.item, sortOrder: 1 });
  canvas.runs.push(lamp.run);
  canvas.steps.push(lamp.step);
  // The settings are spread, so that only the runner's intent changes and the rest stays as it
  // arrived.
  other.edit(id, { workflowSettings: { ...canvas.project.workflowSettings, runnerIntent: 'running' } });
  await other.sync();
  await exchange();
  expect(other.canvases.get(id)!.project.workflowSettings.runnerIntent).toBe('running');
  expect(database.listCanvasQueue(userId, id).map((item) => item.id)).toEqual(['cup', 'lamp']);
  expect(await readFile(database.listCanvasRunSteps('run lamp')[0]!.outputPaths[0]!, 'utf8')).toBe('lamp made.png');

  // Photos are added and workflows renamed on both sides, one after the other.
  const vase = await addPicture('vase.png');
  const { workflowNodes } = database.getCanvasProject(userId, id)!;
  await edit(id, {
    workflowNodes: workflowNodes.map((node) =>
      node.id === 'queue' ? { ...node, queueImagePaths: [...node.queueImagePaths!, vase] } : node,
    ),
  });
  await exchange();
  other.edit(id, { title: '秋' });
  await other.sync();
  await exchange();
  // This moves the viewport as well as changing the title. The other app then moves the viewport
  // once more, after it has fetched this edit.
  await edit(theirs, { title: '冬', viewport: { panX: 9 } });
  await exchange();
  other.edit(theirs, { viewport: { panX: 3 } });
  await other.sync();
  await exchange();

  // A work, a pin and a workflow go.
  other.works.get('work')!.isDeleted = true;
  other.pins.clear();
  await other.sync();
  // The service hasn't fetched the other app's deletions yet when it deletes this canvas, so
  // deletions from both sides meet in the first exchange of expectPeace.
  await database.deleteCanvasProject(userId, theirs);
  await expectPeace();
  const { items } = await backendClient.listCloudLibraryChanges();
  const { payload } = items.find((item) => item.id === id)!;
  // This looks at what the cloud holds itself: the canvas that remains must have exactly these
  // five members.
  expect(Object.keys(payload as object).toSorted()).toEqual(['project', 'queue', 'runs', 'schemaVersion', 'steps']);
  expect(database.listCanvasProjects(userId)).toMatchObject([{ id, title: '秋' }]);
  expect([database.listJobs(userId), database.listGalleryItems(userId)]).toEqual([[], []]);
  // The cup was there from the start and the vase was added later, so two photos are expected.
  expect(other.canvases.get(id)!.project.workflowNodes[0]!.queueImagePaths).toHaveLength(2);
});
