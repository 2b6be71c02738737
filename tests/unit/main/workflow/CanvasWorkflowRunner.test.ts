/*
 * Runs canvas workflows from queued picture files through cloud jobs to finished works and charged
 * points. A test usually opens a workflow, queues files, starts the runner and polls the database
 * until it shows the expected states; the charge then tells whether something was ordered twice or
 * not at all. Trouble comes from the cloud through standIn.control, from the line through
 * studio.meddle, from a full disk or from a restart. The cloud server is shared by the tests,
 * while each gets a studio and photos of its own.
 */
import { mkdir, readdir, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import sharp from 'sharp';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { AppDatabase } from '../../../../main/library/AppDatabase.ts';
import { CanvasWorkflowRunner } from '../../../../main/workflow/CanvasWorkflowRunner.ts';
import { ObstacleError } from '../../../../shared/obstacles.ts';
import type {
  CanvasRunnerProgress,
  CanvasRunStep,
  WorkflowNode,
  WorkflowSettings,
} from '../../../../shared/records/workflow.ts';
import { delay } from '../../../../shared/node/delay.ts';
import { connectStudio, openLaptop } from '../../../doubles/openLaptop.ts';
import { openStudio, type Studio } from '../../../doubles/openStudio.ts';
import { type StandIn, startStandIn } from '../../../doubles/startStandIn.ts';
import { createNode, createWorkflow } from '../library/canvasRecords.ts';

let standIn: StandIn;
let studio: Studio;
let photos: string[];
beforeAll(async () => void (standIn = await startStandIn()));
afterAll(() => standIn.stop());
beforeEach(async () => {
  // An order that meets a dead line is given up soon, so that the workflow says what it waits for.
  studio = await openStudio(standIn, { retryWindowMs: 5000 });
  photos = await Promise.all(['teal', 'red', 'gold'].map((color) => addPhoto(color)));
});
afterEach(async () => {
  // The server outlives the test, so held jobs are let go and its rules dropped here; otherwise
  // they would reach into the next test.
  standIn.control.release();
  standIn.control.reset();
  await studio.close();
});

/**
 * The colour is both content and file name. Different colours give different bytes, so the queue
 * does not take them for the same picture; the same colour in the same folder writes the same file
 * again.
 */
async function addPhoto(color: string, folder = studio.folder): Promise<string> {
  const path = join(folder, `${color}.png`);
  const picture = { width: 80, height: 80, channels: 3 as const, background: color };
  await writeFile(path, await sharp({ create: picture }).png().toBuffer());
  return path;
}

/**
 * Points for one picture. An item passes two nodes in the usual workflow, so it costs 2 * 8 = 16,
 * and a failed picture costs nothing.
 */
const price = 8;
const ignore = (): void => undefined;

/** A queue of pictures, a first picture of each, and one more made from that. */
async function openWorkflow(settings: Partial<WorkflowSettings> = {}, change: Partial<WorkflowNode> = {}) {
  const shot = { providerId: 'tovira-cloud', modelId: 'gpt-image-2', prompt: '木桌上' };
  const nodes = [
    createNode('queue', { kind: 'imageQueue' }),
    createNode('first', shot),
    createNode('second', { ...shot, kind: 'imageToImage', prompt: '阳光', ...change }),
  ];
  // Both edges join the same kinds of port; only the nodes differ, so the output of 'first'
  // becomes the source of 'second', which cannot begin before it.
  const edge = { fromPort: 'image', toPort: 'sourceImage', dataType: 'image' } as const;
  const workflowEdges = [
    { id: '1', fromNodeId: 'queue', toNodeId: 'first', ...edge },
    { id: '2', fromNodeId: 'first', toNodeId: 'second', ...edge },
  ];
  const { database, userId } = studio;
  const { id } = await database.saveCanvasProject(userId, { ...createWorkflow(nodes), workflowEdges });
  await database.updateCanvasWorkflowSettings(userId, id, settings);
  // Reads the records afresh at each call. Only the steps of an item's active run are listed, so
  // an item that has not begun adds none. With at, the same user and project are read from another
  // studio, such as the one after a restart.
  const read = (at: Pick<Studio, 'database'> = studio) => {
    const queue = at.database.listCanvasQueue(userId, id);
    const steps = queue.flatMap(({ activeRunId }) => (activeRunId ? at.database.listCanvasRunSteps(activeRunId) : []));
    return { queue, steps, items: queue.map(({ status }) => status) };
  };
  // Polls the database instead of listening to reports, so it sees what is really stored. It fails
  // when the state is not reached in time.
  const waitFor = (
    isReached: (steps: CanvasRunStep[], items: string[]) => boolean,
    at: Pick<Studio, 'database'> = studio,
  ) =>
    vi.waitUntil(() => {
      const { steps, items } = read(at);
      return isReached(steps, items);
    });
  const progress: CanvasRunnerProgress[] = [];
  studio.reports.on('workflow', (report) => progress.push(report));
  return { runner: studio.workflows, progress, userId, projectId: id, read, waitFor };
}

/**
 * Also true for an empty queue, because every holds for an empty list, so the pictures must be
 * queued before this is waited for.
 */
const areAll = (status: string) => (_steps: unknown, items: string[]) => items.every((item) => item === status);

test('each queued picture goes through the workflow once', async () => {
  const { runner, progress, userId, projectId, read, waitFor } = await openWorkflow();
  // Of the five paths only two become items. The second teal is a repeat, gone.png is never
  // written, and the fixture lies outside the studio's folder.
  const gone = join(studio.folder, 'gone.png');
  const foreign = join(import.meta.dirname, '../../../fixtures/thermos-bottle.jpg');
  await runner.enqueueFiles(userId, projectId, [photos[0]!, photos[1]!, photos[0]!, gone, foreign]);
  expect(read().items).toEqual(['pending', 'pending']);
  await runner.start(userId, projectId);
  await waitFor(areAll('completed'));
  // The last item is stored as completed a little before the runner has come to rest, and the
  // final report is only there after that.
  await vi.waitUntil(() => !runner.hasActiveWork());
  const { steps } = read();
  expect(steps.map(({ nodeId, status, outputPaths }) => [nodeId, status, outputPaths.length])).toEqual([
    ['first', 'completed', 1],
    ['second', 'completed', 1],
    ['first', 'completed', 1],
    ['second', 'completed', 1],
  ]);
  expect(steps.map(({ chargedPoints }) => chargedPoints)).toEqual([price, price, price, price]);
  expect(await studio.readCharge()).toBe(4 * price);
  // Finished does not mean stopped: the intent stays 'running', so that pictures queued later are
  // made without another start.
  expect(progress.at(-1)?.state).toMatchObject({ status: 'waiting', intent: 'running', completedCount: 2 });

  // teal and red are known already, so only gold is added, and it runs by itself. The charge grows
  // from 4 to 6 pictures, from 32 to 48 points.
  await runner.enqueueFiles(userId, projectId, photos);
  await waitFor((_steps, items) => items.length === 3 && items.every((item) => item === 'completed'));
  expect(await studio.readCharge()).toBe(6 * price);
});

test('a sign-out while the cloud works, and a new start of the app, cost nothing twice', async () => {
  const { runner, userId, projectId, read, waitFor } = await openWorkflow();
  // Held, so that the sign-out surely falls between the order and its result.
  standIn.control.job({ next: { hold: true } });
  await runner.enqueueFiles(userId, projectId, [photos[0]!]);
  await runner.start(userId, projectId);
  // A remoteJobId shows that the cloud has taken the order. Signing out earlier would test an
  // order that was never sent.
  await waitFor((steps) => steps.some(({ remoteJobId }) => remoteJobId));
  runner.suspendUser(userId);
  await studio.images.suspendUser(userId);
  await vi.waitUntil(() => !runner.hasActiveWork());
  // A sign-out is not a stop by the user: item and step go back to 'pending' and can be taken up
  // again.
  await waitFor((steps, items) => items[0] === 'pending' && steps[0]?.status === 'pending');

  standIn.control.release();
  const next = await studio.restart();
  // The jobs come first, then the workflows, so that the step finds the job it has already
  // ordered. A new order in its place would bring the charge above 16.
  await next.images.resumePendingJobs(userId, ignore);
  await next.workflows.resumeForUser(userId);
  await waitFor(areAll('completed'), next);
  expect(read(next).steps.map(({ chargedPoints }) => chargedPoints)).toEqual([price, price]);
  expect(await studio.readCharge()).toBe(2 * price);
});

test('a sign-out in the middle of a resumption does not keep the next sign-in from going on', async () => {
  const { runner, userId, projectId, waitFor } = await openWorkflow();
  runner.suspendUser(userId);
  await runner.enqueueFiles(userId, projectId, [photos[0]!]);
  await runner.start(userId, projectId);
  // Not awaited on purpose: the suspension in the next line has to fall into the middle of this
  // resumption. The one after it must go on by itself and not end with the first.
  const cutShort = runner.resumeForUser(userId);
  runner.suspendUser(userId);
  await Promise.all([cutShort, runner.resumeForUser(userId)]);
  await waitFor(areAll('completed'));
  expect(await studio.readCharge()).toBe(2 * price);
});

/**
 * Two faces of the same trouble: a dead line rejects the request, while a restarting backend does
 * answer, but with a status and a page that are no result.
 */
const deadLine = () => Promise.reject(new ObstacleError('line', 'socket hang up'));
const restartingBackend = async () => new Response('<html>', { status: 502 });
test.each([
  ['the line is dead', 1, deadLine],
  ['the line is dead', 12, deadLine],
  ['the backend restarts', 1, restartingBackend],
])('a workflow waits while %s, from request %d on', async (_trouble, first, answer) => {
  const { runner, progress, userId, projectId, waitFor } = await openWorkflow();
  let count = 0;
  // count is raised before it is compared. With first = 1 no request gets through; with 12 the
  // first eleven do, so the trouble begins in the midst of the work.
  studio.meddle((_path, send) => ((count += 1) < first ? send() : answer()));
  await runner.enqueueFiles(userId, projectId, photos);
  await runner.start(userId, projectId);
  // The reason shown to the user promises that the work goes on by itself. So the test only mends
  // the line and does not call start again.
  await vi.waitUntil(() => progress.some(({ state }) => state.blockedReason?.includes('自动继续')));
  studio.meddle((_path, send) => send());
  await waitFor(areAll('completed'));
  // Three pictures through two nodes make 2 * 3 * 8 = 48 points; an order repeated after the
  // trouble would show here.
  expect(await studio.readCharge()).toBe(2 * photos.length * price);
});

test('a product that a passing fault meets again and again is made in the end', async () => {
  const { runner, userId, projectId, waitFor } = await openWorkflow();
  // Only requests for the model list are counted. Numbers 1, 3, 5 and so on up to 39 fail, the
  // even ones pass, and from 40 on all do, so the fault returns up to twenty times but not for
  // ever.
  let count = 0;
  // The second look at the same list finds the cloud in order.
  const isHit = (path: string): boolean => path === '/api/models/images' && (count += 1) % 2 === 1 && count < 40;
  studio.meddle((path, send) => (isHit(path) ? deadLine() : send()));
  await runner.enqueueFiles(userId, projectId, [photos[0]!]);
  await runner.start(userId, projectId);
  await waitFor(areAll('completed'));
  expect(await studio.readCharge()).toBe(2 * price);
});

test('after a failure comes what was ordered beside it before the line broke, and the rest with a retry', async () => {
  const { runner, userId, projectId, read, waitFor } = await openWorkflow({
    continueOnError: false,
    maxParallelNodes: 3,
  });
  const { database } = studio;
  const project = database.getCanvasProject(userId, projectId)!;
  const [queue, first] = project.workflowNodes;
  const [edge] = project.workflowEdges;
  // Three nodes side by side, each fed straight from the queue. None depends on another, so with
  // three in parallel the failure of one meets the others at different stages.
  const ids = ['first', 'ordered', 'unsent'];
  await database.saveCanvasProject(userId, {
    ...project,
    workflowNodes: [queue!, ...ids.map((id) => ({ ...first!, id, prompt: id }))],
    workflowEdges: ids.map((id) => ({ ...edge!, id, toNodeId: id })),
  });
  // The first order fails without a picture and the second is held at the cloud.
  standIn.control.job({ next: { make: 0, status: 'failed' } });
  standIn.control.job({ next: { hold: true } });
  let uploads = 0;
  // Two uploads get through and the third meets a dead line, so the third node never sends its
  // order.
  studio.meddle((path, send) => (path.startsWith('/files/') && (uploads += 1) > 2 ? deadLine() : send()));
  await runner.enqueueFiles(userId, projectId, [photos[0]!]);
  await runner.start(userId, projectId);
  await waitFor((steps) => steps.some(({ status }) => status === 'failed'));
  // The line goes down altogether once the failure is known. The item falls back to 'pending',
  // since the held job can be neither finished nor given up for now.
  studio.meddle(deadLine);
  await waitFor((_steps, [status]) => status === 'pending');
  studio.meddle((_path, send) => send());
  standIn.control.release();
  await waitFor(areAll('partial'));
  // Sorted, because it is not fixed which node gets which fate. The held job is still fetched, as
  // it had been ordered before the failure; the unsent one is not ordered any more and ends
  // 'blocked'.
  expect(
    read()
      .steps.map(({ status }) => status)
      .toSorted(),
  ).toEqual(['blocked', 'completed', 'failed']);
  expect(await studio.readCharge()).toBe(price);
  await vi.waitUntil(() => !runner.hasActiveWork());
  // The retry makes the failed and the unsent picture and keeps the finished one: 8 points before,
  // 3 * 8 = 24 after.
  await runner.retryQueueItem(userId, projectId, read().queue[0]!.id);
  await waitFor(areAll('completed'));
  expect(await studio.readCharge()).toBe(3 * price);
});

test('products whose jobs the cloud denies hold up no others', async () => {
  const { runner, userId, projectId, read, waitFor } = await openWorkflow();
  photos.push(...(await Promise.all(['navy', 'pink'].map((color) => addPhoto(color)))));
  const denied: string[] = [];
  // The cloud takes the first four orders and then claims not to know them: requests whose path
  // holds one of their ids get 404. The creation itself is answered truthfully, from a clone,
  // because a body can be read only once and the app still needs it.
  studio.meddle(async (path, send) => {
    if (denied.some((id) => path.includes(id))) return Response.json({ message: '任务不存在。' }, { status: 404 });
    const answer = await send();
    if (path === '/api/generation/image-jobs' && denied.length < 4) {
      denied.push(((await answer.clone().json()) as { id: string }).id);
    }
    return answer;
  });
  await runner.enqueueFiles(userId, projectId, photos);
  await runner.start(userId, projectId);
  // There are five pictures and four denied jobs, so the fifth must get through while the others
  // still wait.
  await waitFor((_steps, items) => items[4] === 'completed');
  expect(read().items.slice(0, 4)).not.toContain('failed');
  studio.meddle((_path, send) => send());
  await waitFor(areAll('completed'));
  // When the cloud knows the jobs again all five are finished for 2 * 5 * 8 = 80 points, so the
  // four denied orders were not paid for a second time.
  expect(await studio.readCharge()).toBe(2 * photos.length * price);
});

test('equal nodes of a workflow make pictures of their own', async () => {
  const { runner, userId, projectId, read, waitFor } = await openWorkflow();
  const { database } = studio;
  const project = database.getCanvasProject(userId, projectId)!;
  const [queue, first] = project.workflowNodes;
  const ids = ['first', 'twin', 'triplet'];
  const [edge] = project.workflowEdges;
  // The nodes differ in nothing but their id. Were equal requests folded into one job, there would
  // be fewer than three output paths and a charge below 24.
  await database.saveCanvasProject(userId, {
    ...project,
    workflowNodes: [queue!, ...ids.map((id) => ({ ...first!, id }))],
    workflowEdges: ids.map((id) => ({ ...edge!, id, toNodeId: id })),
  });
  await runner.enqueueFiles(userId, projectId, [photos[0]!]);
  await runner.start(userId, projectId);
  await waitFor(areAll('completed'));
  expect(new Set(read().steps.flatMap(({ outputPaths }) => outputPaths)).size).toBe(3);
  expect(await studio.readCharge()).toBe(3 * price);
});

test('two computers that take up the same picture pay for it once, and have it once', async () => {
  const { runner, userId, projectId, waitFor } = await openWorkflow();
  await runner.enqueueFiles(userId, projectId, [photos[0]!]);
  const { database } = studio;
  const laptop = await openLaptop(studio);
  // The queue goes to the laptop before either side starts, so both hold the same item and not two
  // that look alike.
  await laptop.database.upsertCloudCanvasSnapshot(database.getCloudSyncCanvasSnapshot(userId, projectId)!);

  // Started together, so that both order the same pictures. The cloud must see one order for each
  // step: 16 points in all, not 32.
  await Promise.all([runner.start(userId, projectId), laptop.workflows.start(userId, projectId)]);
  await waitFor(areAll('completed'));
  await waitFor(areAll('completed'), laptop);
  expect(await studio.readCharge()).toBe(2 * price);

  const libraries = [connectStudio(studio), laptop];
  // The libraries sync one after the other, so what the second sends reaches the first only in the
  // next round. Three rounds leave time for both to settle.
  for (let round = 0; round < 3; round += 1) for (const { sync } of libraries) await sync.syncNow();
  const [works, worksOfLaptop] = libraries.map((one) => one.database.listJobs(userId).map(({ id }) => id));
  // Two works, one for each node, with the same ids in the same order in both libraries, and a
  // single result in each work.
  expect(works).toHaveLength(2);
  expect(worksOfLaptop).toEqual(works);
  for (const one of libraries) {
    for (const { results } of one.database.listJobs(userId)) expect(results).toHaveLength(1);
  }
  await laptop.database.whenIdle();
});

test('after a pause, a retry orders only what is missing', async () => {
  const { runner, userId, projectId, read, waitFor } = await openWorkflow();
  const { database } = studio;
  // The first job runs through and the second is held, so the pause falls when 'first' is done and
  // 'second' is ordered.
  for (const next of [{}, { hold: true }]) standIn.control.job({ next });
  await runner.enqueueFiles(userId, projectId, [photos[0]!]);
  await runner.start(userId, projectId);
  await waitFor((steps) => steps.some(({ nodeId, remoteJobId }) => nodeId === 'second' && remoteJobId));
  expect(await runner.pause(userId, projectId)).toMatchObject({ status: 'paused', intent: 'paused' });
  runner.suspendUser(userId); // A sign-out changes nothing about what the user has stopped.
  standIn.control.release();
  await vi.waitUntil(() => !runner.hasActiveWork());
  // Stopped by the user, the item ends 'canceled' and not 'pending' as after a mere sign-out, so
  // it does not go on by itself.
  expect(read().items).toEqual(['canceled']);
  // Read instead of worked out, so that the check at the end is only about what the retry adds.
  const charge = await studio.readCharge();

  const project = database.getCanvasProject(userId, projectId)!;
  // Neither where the nodes lie nor which other pictures are ticked changes what is made of this one.
  const ticks = { queueImagePaths: photos, selectedQueueImagePaths: [photos[0]!] };
  const workflowNodes = project.workflowNodes.map((node) => ({
    ...node,
    x: node.x + 10,
    ...(node.kind === 'imageQueue' && ticks),
  }));
  await database.saveCanvasProject(userId, { ...project, workflowNodes });
  await runner.start(userId, projectId);
  const retry = runner.retryQueueItem(userId, projectId, read().queue[0]!.id).then(() => true);
  // A resumption yields undefined and only the retry yields true, so the loop keeps resuming for
  // as long as the retry runs. The short delay lets other work have its turn between two looks.
  let isRetried: boolean | void = false;
  // Every look at the history resumes.
  while (!isRetried) isRetried = await Promise.race([retry, runner.resumeForUser(userId).then(() => delay(1))]);
  await waitFor(areAll('completed'));
  // 'first' keeps attempt 0 because its picture is used again; only 'second' is made anew, as
  // attempt 1, for one more price.
  expect(read().steps.map(({ nodeId, attempt }) => [nodeId, attempt])).toEqual([
    ['first', 0],
    ['second', 1],
  ]);
  expect(await studio.readCharge()).toBe(charge + price);
});

test('a workflow that is stopped while the line is dead tells the cloud at the next start', async () => {
  const { runner, userId, projectId, waitFor } = await openWorkflow();
  standIn.control.job({ next: { hold: true } });
  await runner.enqueueFiles(userId, projectId, [photos[0]!]);
  await runner.start(userId, projectId);
  await waitFor((steps) => steps.some(({ remoteJobId }) => remoteJobId));
  // The rule has no end of its own; it holds until the reset below.
  const cutLine = (path: string): void =>
    standIn.control.rule({ match: { path }, action: { drop: 'before' }, times: Infinity });
  // The order to cancel is lost on the way, so the cloud knows nothing of the stop and goes on
  // holding the job.
  cutLine('/api/generation/image-jobs/*/cancel');
  await runner.pause(userId, projectId);
  cutLine('/api/generation/image-jobs/*'); // only now: a step that fails before the stop has nothing to stop
  await vi.waitUntil(() => !runner.hasActiveWork());

  standIn.control.reset();
  const next = await studio.restart();
  // The stop has to reach the cloud here, before release lets the held job finish. Otherwise the
  // picture would be made and charged, and the charge would not be 0.
  await next.images.resumePendingJobs(userId, ignore);
  standIn.control.release();
  expect(next.database.listJobs(userId)).toMatchObject([{ status: 'canceled' }]);
  expect(await next.readCharge()).toBe(0);
});

test('a workflow that is stopped while the disk is full orders and costs nothing more', async () => {
  const { runner, userId, projectId, read, waitFor } = await openWorkflow();
  standIn.control.job({ next: { hold: true } });
  await runner.enqueueFiles(userId, projectId, photos.slice(0, 1));
  await runner.start(userId, projectId);
  await waitFor((steps) => steps.some(({ remoteJobId }) => remoteJobId));
  // From here on the pause cannot be written down. It must hold in memory all the same, and reach
  // the database once there is room again.
  studio.fillDisk(true);
  expect(await runner.pause(userId, projectId)).toMatchObject({ status: 'paused', intent: 'paused' });
  standIn.control.release();
  await vi.waitUntil(() => !runner.hasActiveWork());
  studio.fillDisk(false);
  expect(read().items).toEqual(['canceled']);
  const next = await studio.restart();
  await next.images.resumePendingJobs(userId, ignore);
  await next.workflows.resumeForUser(userId);
  await vi.waitUntil(() => !next.workflows.hasActiveWork());
  // A stop that was forgotten would show after this restart: the item would be 'pending' or at
  // work, and the charge above 0.
  expect(read(next).items).toEqual(['canceled']);
  expect(await next.readCharge()).toBe(0);
});

test('without credits the workflow waits, and goes on in the same run, also after a new start', async () => {
  const { runner, progress, userId, projectId, read, waitFor } = await openWorkflow();
  const creation = { method: 'POST', path: '/api/generation/image-jobs' };
  const refusal = { status: 402, body: { message: '积分余额不足，请先充值。' } };
  // The first order passes and the next nine are refused, so 'first' gets its picture and 'second'
  // has no credits left.
  standIn.control.rule({ match: creation, action: refusal, skip: 1, times: 9 });
  await runner.enqueueFiles(userId, projectId, [photos[0]!]);
  await runner.start(userId, projectId);
  await waitFor(areAll('blocked'));
  await vi.waitUntil(() => !runner.hasActiveWork());
  // Blocked is not stopped: the intent is still 'running', which lets the workflow go on once
  // there are credits.
  expect(progress.at(-1)?.state).toMatchObject({ status: 'blocked', intent: 'running', failedCount: 1 });
  const runId = read().queue[0]!.activeRunId;

  standIn.control.reset();
  const next = await studio.restart();
  await next.workflows.resumeForUser(userId);
  await next.workflows.retryQueueItem(userId, projectId, read(next).queue[0]!.id);
  await waitFor(areAll('completed'), next);
  // The same run goes on, with the picture that 'first' had already made. A new run would order it
  // again and bring the charge to 24 instead of 16.
  expect(read(next).queue[0]!.activeRunId).toBe(runId);
  expect(await studio.readCharge()).toBe(2 * price);
});

test('pictures that wait follow the workflow, as far as it was agreed to, also after a new start', async () => {
  const { runner, userId, projectId, read, waitFor } = await openWorkflow();
  const { database } = studio;
  photos.push(...(await Promise.all(['navy', 'pink'].map((color) => addPhoto(color)))));
  // Four jobs are held, one for each confirmed picture, so these are at work in their first node
  // while the workflow is changed.
  for (let count = 0; count < 4; count += 1) standIn.control.job({ next: { hold: true } });
  const queue = await runner.enqueueFiles(userId, projectId, photos);
  // Only four of the five items are agreed to, at a price for 'first' and one for 'second'. The
  // fifth, at index 4, must stay 'pending' to the end.
  const confirmed = queue.slice(0, 4).map(({ id }) => id);
  await runner.start(userId, projectId, confirmed, { first: price, second: price });
  await waitFor((steps) => steps.filter(({ remoteJobId }) => remoteJobId).length === 4);
  await runner.enqueueFiles(userId, projectId, [await addPhoto('lime')]);

  const project = database.getCanvasProject(userId, projectId)!;
  const [queueNode, first] = project.workflowNodes;
  const [edge] = project.workflowEdges;
  // The prompt of 'first' changes, 'second' goes, and 'copy' comes in with the old prompt. The
  // agreement names no price for 'copy'.
  await database.saveCanvasProject(userId, {
    ...project,
    workflowNodes: [queueNode!, { ...first!, prompt: '雪地' }, { ...first!, id: 'copy' }],
    workflowEdges: [edge!, { ...edge!, id: '3', toNodeId: 'copy' }],
  });
  const waiting = read().queue.at(-1)!;
  // This is lime, queued after the start. It is taken out and put back, this time with true, and
  // is made after the restart although it is not among the confirmed ids.
  await runner.removeQueueItem(userId, projectId, waiting.id);
  await runner.restoreQueueItem(userId, projectId, waiting.id, true);
  // The studio ends before the held jobs are let go, so their results can only be fetched by the
  // next one.
  studio.die();
  standIn.control.release();
  const next = await studio.restart();
  await next.images.resumePendingJobs(userId, ignore);
  await next.workflows.resumeForUser(userId);
  await waitFor(
    (_steps, items) => items.every((item, index) => item === (index === 4 ? 'pending' : 'completed')),
    next,
  );
  await vi.waitUntil(() => !next.workflows.hasActiveWork());
  const briefs = next.database
    .listAllStoredJobs(userId)
    .map(({ request }) => String('productBrief' in request && request.productBrief));
  // Four jobs still have the old prompt, ordered before the change, and lime has the new one.
  // Neither 'second' nor 'copy' adds a job, so the charge is 5 * 8 = 40.
  expect(briefs.toSorted()).toEqual(['木桌上', '木桌上', '木桌上', '木桌上', '雪地']);
  expect(await next.readCharge()).toBe(5 * price);
});

test('after the first look at all workflows only those that have changed or are at work are taken up', async () => {
  const { runner, progress, userId, projectId } = await openWorkflow();
  // Empties the reports first, so that the result names just the projects this one resumption took
  // up.
  const look = async () => {
    progress.length = 0;
    await runner.resumeForUser(userId);
    return progress.map((report) => report.projectId);
  };
  expect(await look()).toEqual([projectId]);
  expect(await look()).toEqual([]);
  await studio.database.updateCanvasWorkflowSettings(userId, projectId, { runnerIntent: 'running' });
  // A workflow that is meant to run is taken up at each look, not only at the first after the
  // change.
  for (let looks = 0; looks < 2; looks += 1) expect(await look()).toContain(projectId);
  // The pause is itself a change, so it brings one more look; after that the workflow is left
  // alone again.
  await studio.database.updateCanvasWorkflowSettings(userId, projectId, { runnerIntent: 'paused' });
  expect(await look()).toEqual([projectId]);
  expect(await look()).toEqual([]);
});

test('missing credits stop one picture, and the click on it goes on with all', async () => {
  const { runner, userId, projectId, read, waitFor } = await openWorkflow();
  photos.push(...(await Promise.all(['navy', 'pink', 'lime'].map((color) => addPhoto(color)))));
  const creation = { method: 'POST', path: '/api/generation/image-jobs' };
  // Two orders pass and those after them are refused, for six pictures that need twelve.
  standIn.control.rule({ match: creation, action: { status: 402 }, skip: 2, times: Infinity });
  await runner.enqueueFiles(userId, projectId, photos);
  await runner.start(userId, projectId);
  await waitFor((_steps, items) => items.includes('blocked'));
  await vi.waitUntil(() => !runner.hasActiveWork());
  // Every look at the history resumes.
  for (let looks = 0; looks < 3; looks += 1) await runner.resumeForUser(userId);
  expect(runner.hasActiveWork()).toBe(false);
  // The refusal marks a single item; the other five return to 'pending'. Marking all of them would
  // ask for six clicks instead of one.
  expect(read().items.toSorted()).toEqual(['blocked', ...Array(5).fill('pending')]);
  standIn.control.reset();
  // Retrying the one blocked item sets the whole queue going again: 2 * 6 * 8 = 96 points.
  await runner.retryQueueItem(userId, projectId, read().queue.find(({ status }) => status === 'blocked')!.id);
  await waitFor(areAll('completed'));
  expect(await studio.readCharge()).toBe(2 * photos.length * price);
});

test('a failure that speaks of credits is that of its picture only', async () => {
  const { runner, userId, projectId, waitFor } = await openWorkflow();
  // The message contains the word for credits, but it belongs to one failed job and does not mean
  // that the account is empty. If the runner went by the word alone, it would hold up the other
  // pictures.
  standIn.control.job({ next: { make: 0, status: 'failed', errorMessage: '生成超时，预留积分将释放（task-7401）。' } });
  await runner.enqueueFiles(userId, projectId, photos);
  await runner.start(userId, projectId);
  // Sorted, because it is open which picture gets the failing job. The two others cost 4 * 8 = 32
  // points.
  await waitFor((_steps, items) => items.toSorted().join() === 'completed,completed,failed');
  expect(await studio.readCharge()).toBe(4 * price);
});

test('a picture that is retried by itself in a stopped workflow is made, also after a new start', async () => {
  const { runner, userId, projectId, read, waitFor } = await openWorkflow();
  await runner.enqueueFiles(userId, projectId, photos);
  standIn.control.job({ next: { hold: true } });
  // start is never called, so only this item may run. The price of 'second' is null, and that node
  // is made all the same.
  await runner.retryQueueItem(userId, projectId, read().queue[1]!.id, { first: price, second: null });
  await waitFor((steps) => steps.some(({ remoteJobId }) => remoteJobId));
  studio.die();
  standIn.control.release();
  const next = await studio.restart();
  await next.images.resumePendingJobs(userId, ignore);
  await next.workflows.resumeForUser(userId);
  await waitFor((_steps, items) => items[1] === 'completed', next);
  await vi.waitUntil(() => !next.workflows.hasActiveWork());
  // The new start takes up the retried item but not its neighbours, which nobody has started.
  expect(read(next).items).toEqual(['pending', 'completed', 'pending']);
  expect(await next.readCharge()).toBe(2 * price);
});

test.each<[continueOnError: boolean, statuses: string[]]>([
  [true, ['failed', 'failed']],
  [false, ['failed']],
])('when a node fails and continueOnError is %s, its steps end %o', async (continueOnError, statuses) => {
  const { runner, userId, projectId, read, waitFor } = await openWorkflow({ continueOnError });
  const creation = { method: 'POST', path: '/api/generation/image-jobs' };
  standIn.control.rule({ match: creation, action: { status: 422 }, times: 9 });
  await runner.enqueueFiles(userId, projectId, [photos[0]!]);
  await runner.start(userId, projectId);
  await waitFor(areAll('failed'));
  const { steps, queue } = read();
  expect(steps.map(({ status }) => status)).toEqual(statuses);
  // With continueOnError the second node gets a step too, which fails because its source does, and
  // both reasons are joined in one text. Without it the run ends at 'first' and 'second' has no
  // step.
  expect(queue[0]!.error).toMatch(continueOnError ? /^first：.+；second 的上游节点失败。$/ : /^first：/);
  expect(await studio.readCharge()).toBe(0);
});

test('a workflow that does not continue on errors orders nothing after the first, until it is retried', async () => {
  const settings = { continueOnError: false, maxParallelNodes: 1 };
  const { runner, userId, projectId, read, waitFor } = await openWorkflow(settings);
  const project = studio.database.getCanvasProject(userId, projectId)!;
  const [edge] = project.workflowEdges;
  // 'last' hangs on the queue and not on 'first', so the failure does not take its source away.
  // With one node at a time it is not yet ordered when 'first' fails, and only continueOnError
  // keeps it back.
  await studio.database.saveCanvasProject(userId, {
    ...project,
    workflowNodes: [...project.workflowNodes, { ...project.workflowNodes[1]!, id: 'last', prompt: '特写' }],
    workflowEdges: [...project.workflowEdges, { ...edge!, id: '3', toNodeId: 'last' }],
  });
  standIn.control.job({ next: { make: 0, status: 'failed' } });
  await runner.enqueueFiles(userId, projectId, [photos[0]!]);
  await runner.start(userId, projectId);
  await waitFor(areAll('failed'));
  expect(read().steps.map(({ nodeId }) => nodeId)).toEqual(['first']);
  await vi.waitUntil(() => !runner.hasActiveWork()); // what is at work still can't be retried
  await runner.retryQueueItem(userId, projectId, read().queue[0]!.id);
  await waitFor(areAll('completed'));
  // The failed order was free, so the retry pays for three pictures: 3 * 8 = 24.
  expect(await studio.readCharge()).toBe(3 * price);
});

test('a workflow stops when the library cannot be written', async () => {
  const { runner, userId, projectId, read } = await openWorkflow();
  await runner.enqueueFiles(userId, projectId, photos);
  // The record of a run cannot be stored, so no picture may be ordered whose result would be lost.
  // One try for each of the three items is enough; more would mean that the runner turns in
  // circles.
  const write = vi.spyOn(studio.database, 'upsertCanvasWorkflowRun').mockRejectedValue(new Error('ENOSPC'));
  await runner.start(userId, projectId);
  await vi.waitUntil(() => !runner.hasActiveWork());
  expect(write).toHaveBeenCalledTimes(photos.length);
  expect(read().items).toEqual(['pending', 'pending', 'pending']);
  write.mockRestore();
});

test('a disk that is full when all has been made costs nothing twice', async () => {
  const { runner, progress, userId, projectId, read, waitFor } = await openWorkflow();
  // The first order succeeds and the second fails, so the item ends 'partial' and the retry has
  // only 'second' to make.
  standIn.control.job({ next: {} });
  standIn.control.job({ next: { make: 0, status: 'failed' } });
  await runner.enqueueFiles(userId, projectId, [photos[0]!]);
  await runner.start(userId, projectId);
  await waitFor(areAll('partial'));
  await vi.waitUntil(() => !runner.hasActiveWork()); // what is at work still can't be retried
  // Taken before the spy is put in place; a later lookup would find the spy, which would then call
  // itself without end.
  const store = studio.database.upsertCanvasWorkflowRun.bind(studio.database);
  let isFull = false;
  vi.spyOn(studio.database, 'upsertCanvasWorkflowRun').mockImplementation((run) => {
    // The disk fills up at the very moment the run is to be stored as completed, when both
    // pictures exist. isFull makes this happen once, so later tries can succeed.
    if (run.status === 'completed' && !isFull) studio.fillDisk((isFull = true));
    return store(run);
  });
  await runner.retryQueueItem(userId, projectId, read().queue[0]!.id);
  await vi.waitUntil(() => progress.some(({ state }) => state.blockedReason?.includes('磁盘')));
  // With room again the runner finishes by itself. The charge stays at 16, so the picture that
  // could not be noted was not ordered again.
  studio.fillDisk(false);
  await vi.waitUntil(() => !runner.hasActiveWork());
  expect(read().items).toEqual(['completed']);
  expect(await studio.readCharge()).toBe(2 * price);
});

test('results are copied into the folder that was chosen', async () => {
  const chosen = join(studio.folder, 'chosen');
  const { runner, userId, projectId, waitFor } = await openWorkflow({ outputDirectory: chosen });
  await runner.enqueueFiles(userId, projectId, [photos[0]!]);
  await runner.start(userId, projectId);
  await waitFor(areAll('completed'));
  // The test does not create the chosen folder itself. The pictures lie in a subfolder named after
  // the source file without its ending, one from each of the two nodes.
  expect(await readdir(join(chosen, '夏季上新', 'teal'))).toHaveLength(2);
});

test('pictures that are saved into a watched folder join the queue, each once', async () => {
  const { runner, progress, userId, projectId, read, waitFor } = await openWorkflow();
  const folder = join(studio.folder, 'inbox');
  await mkdir(join(folder, 'new'), { recursive: true });
  // One picture is there before the watch begins and is found by the first look; red comes later,
  // into a subfolder, and has to be noticed while the watch runs. The text file is passed over.
  await addPhoto('teal', folder);
  await runner.setWatchDirectory(userId, projectId, folder, true);
  expect(read().items).toEqual(['pending']);
  expect(progress.at(-1)).toMatchObject({ source: 'watch-folder', discoveredCount: 1 });
  await addPhoto('red', join(folder, 'new'));
  await writeFile(join(folder, 'notes.txt'), 'x');
  await waitFor((_steps, items) => items.length === 2);
  // Joining the queue orders nothing, since the workflow was never started.
  expect(await studio.readCharge()).toBe(0);

  await expect(runner.setWatchDirectory(userId, projectId, photos[0]!, true)).rejects.toThrow('监听路径不是文件夹。');
  runner.suspendUser(userId);
  // Saved while the user is suspended, so it is up to the resumption to look through the folder.
  // It adds gold alone: three items, not five.
  await addPhoto('gold', folder);
  await studio.database.updateCanvasWorkflowSettings(userId, projectId, { watchDirectory: folder, watchEnabled: true });
  await runner.resumeForUser(userId);
  expect(read().items).toHaveLength(3);
  // Suspended first, so that the folder is not removed from under a workflow that is still
  // watched.
  runner.suspendUser(userId);
  await rm(folder, { recursive: true });
});

test('a picture whose works were made does not come back from the watched folder at the next start', async () => {
  const { runner, userId, projectId, read, waitFor } = await openWorkflow();
  const folder = join(studio.folder, 'inbox');
  await mkdir(folder);
  await addPhoto('teal', folder);
  await runner.setWatchDirectory(userId, projectId, folder, true);
  await runner.start(userId, projectId);
  await waitFor(areAll('completed'));
  await vi.waitUntil(() => !runner.hasActiveWork());
  // Only the queue item goes; teal.png stays in the folder. The next look finds the file again and
  // must remember that its works were made.
  await runner.removeQueueItem(userId, projectId, read().queue[0]!.id);
  runner.suspendUser(userId);
  await runner.resumeForUser(userId);
  expect(read().items).toEqual([]);
  runner.suspendUser(userId);
  await rm(folder, { recursive: true });
});

test('a picture that is removed again while it comes back can come back once more', async () => {
  const { runner, userId, projectId, read } = await openWorkflow();
  await runner.enqueueFiles(userId, projectId, photos.slice(0, 1));
  const { id } = read().queue[0]!;
  await runner.removeQueueItem(userId, projectId, id);
  // Both calls start together, so the removal comes while the restoration is under way. The later
  // wish wins, and the item must not be lost by this: the same id can be restored once more.
  await Promise.all([
    runner.restoreQueueItem(userId, projectId, id, false),
    runner.removeQueueItem(userId, projectId, id),
  ]);
  expect(read().items).toEqual([]);
  await runner.restoreQueueItem(userId, projectId, id, false);
  expect(read().items).toEqual(['pending']);
});

test('a deleted workflow stops, and runs again once another computer has brought it back', async () => {
  const { database } = studio;
  const { runner, userId, projectId, read, waitFor } = await openWorkflow();
  await runner.enqueueFiles(userId, projectId, photos.slice(0, 1));
  // Copied before the deletion, as another computer would still have it.
  const kept = { ...database.getCloudSyncCanvasSnapshot(userId, projectId)! };
  // Comes before the deletion, so that the runner lets go of the project while its records still
  // exist.
  runner.prepareProjectDeletion(userId, projectId);
  await database.deleteCanvasProject(userId, projectId);
  await expect(runner.start(userId, projectId)).rejects.toThrow('找不到无限画布项目');

  // The note of the deletion goes first, and then the copy brings back the project with its queue.
  // The runner must not hold on to the earlier deletion either, or the start would be refused.
  database.forgetDeletion(userId, 'canvas_project', projectId);
  await database.upsertCloudCanvasSnapshot(kept);
  await runner.start(userId, projectId);
  await waitFor(areAll('completed'));
  expect(read().items).toEqual(['completed']);
});

test('a workflow without a picture to make does not start', async () => {
  const { runner, userId } = await openWorkflow();
  // A note makes no picture, so such a workflow is turned away with a message of its own; an
  // unknown id gets a different one.
  const { id } = await studio.database.saveCanvasProject(userId, createWorkflow([createNode('a', { kind: 'note' })]));
  await expect(runner.start(userId, id)).rejects.toThrow('请至少添加一个图片生成节点后再开始。');
  await expect(runner.start(userId, 'gone')).rejects.toThrow('找不到无限画布项目。');
});

test('a library that holds nothing but the records of workflows is enough, and a failure without more than words', async () => {
  const { userId, projectId, read, waitFor } = await openWorkflow();
  const { database, client, canvasAssets, gates } = studio;
  const ofProjects = ['getCanvasProject', 'listCanvasProjects', 'updateCanvasWorkflowSettings'] as const;
  const ofQueues = [
    'listCanvasQueue',
    'getCanvasQueueItem',
    'findCanvasQueueItemByHash',
    'getNextCanvasQueueSortOrder',
    'upsertCanvasQueueItem',
  ] as const;
  const ofRuns = [
    'getCanvasWorkflowRun',
    'upsertCanvasWorkflowRun',
    'listCanvasRunSteps',
    'upsertCanvasRunStep',
    'transitionCanvasRunSteps',
    'recoverInterruptedCanvasWork',
    'hasUnsettledJobForIdempotencyKeys',
  ] as const;
  // Bound to the real database, so the records are genuine. The cast below hides how little is
  // there: calling a method outside these lists would throw, which is how this test shows what the
  // runner needs.
  const methods = [...ofProjects, ...ofQueues, ...ofRuns].map((name) => [name, database[name].bind(database)] as const);
  let refusal: Error | undefined;
  const runner = new CanvasWorkflowRunner({
    database: Object.fromEntries(methods) as unknown as AppDatabase,
    canvasAssetService: canvasAssets,
    getManagedImageModels: () => client.listManagedImageModels(),
    // refusal is looked at for each order, so setting it later makes the following orders fail
    // without building a new runner.
    generateProductShots: (request, id, onRemoteJobId) =>
      refusal ? Promise.reject(refusal) : gates.executeProductShotRequest(request, id, undefined, onRemoteJobId),
    // The workflow has no video or text node, so these should stay unused; if one were called, its
    // step would fail and the test would show it.
    generateVideo: () => Promise.reject(new Error('no videos')),
    cancelImageGeneration: async () => undefined,
    cancelVideoGeneration: async () => undefined,
    generatePrompt: () => Promise.reject(new Error('no texts')),
    onProgress: ignore,
  });
  await runner.enqueueFiles(userId, projectId, photos);
  // Paused before it was ever started: the items stay 'pending', and the resumption must not set
  // them going.
  await runner.pause(userId, projectId);
  await runner.resumeForUser(userId);
  expect(read().items).toEqual(['pending', 'pending', 'pending']);
  await runner.start(userId, projectId);
  await waitFor(areAll('completed'));
  await runner.retryQueueItem(userId, projectId, read().queue[0]!.id);
  await vi.waitUntil(() => !runner.hasActiveWork());
  expect(read().items).toEqual(['completed', 'completed', 'completed']);
  // Retrying an item that is completed makes its pictures anew, so four passes through two nodes
  // are paid: 2 * 4 * 8 = 64.
  expect(await studio.readCharge()).toBe(2 * (photos.length + 1) * price);

  // A plain Error with neither status nor kind; its words alone must tell that the credits are
  // used up. The item is then 'blocked' and not 'failed', and the finished ones stay as they are.
  refusal = new Error('账号积分不足。');
  await runner.retryQueueItem(userId, projectId, read().queue[0]!.id);
  await vi.waitUntil(() => !runner.hasActiveWork());
  expect(read().items).toEqual(['blocked', 'completed', 'completed']);
});
