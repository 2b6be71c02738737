import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import sharp from 'sharp';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import {
  buildProductionBoardRows,
  productionBoardProgress,
} from '../../../../renderer/infinite-canvas/board/buildProductionBoardRows.ts';
import { deriveShownRuns } from '../../../../renderer/infinite-canvas/board/shownRuns.ts';
import {
  type DisplayedCanvasNode,
  findDisplayedNode,
} from '../../../../renderer/infinite-canvas/runs/displayedNodes.ts';
import { followReceivedProjects } from '../../../../renderer/infinite-canvas/project/followReceivedProjects.ts';
import { estimateRangePoints, type RunRange } from '../../../../renderer/infinite-canvas/runs/createRangeRuns.ts';
import { deriveNodeOrders } from '../../../../renderer/infinite-canvas/runs/nodeCosts.ts';
import { showProduct } from '../../../../renderer/infinite-canvas/runs/runSelection.ts';
import { announceReceivedWorks } from '../../../../renderer/page/receivedWorks.ts';
import { ObstacleError } from '../../../../shared/obstacles.ts';
import type { ManagedVideoModel } from '../../../../shared/records/models.ts';
import type {
  CanvasQueueItem,
  CanvasRunnerState,
  CanvasRunStep,
  WorkflowEdge,
  WorkflowNode,
} from '../../../../shared/records/workflow.ts';
import { dieAt } from '../../../doubles/dieAt.ts';
import { type OpenCanvas, openCanvas } from '../../../doubles/openCanvas.ts';
import { openStudio, type Studio } from '../../../doubles/openStudio.ts';
import { type StandIn, startStandIn } from '../../../doubles/startStandIn.ts';
import { makeEdge, makeNode } from './graph.ts';

/**
 * Points for one picture of standard quality. Expected charges are written as multiples of it, so
 * that a test shows how many pictures were paid for: 3 * price is 24 points and three pictures.
 * One film costs as much as five of them.
 */
const price = 8;
const filmPrice = 40;
const shot = { providerId: 'tovira-cloud', modelId: 'gpt-image-2', quality: 'standard', prompt: '木桌上' };

let standIn: StandIn;
let studio: Studio;
let canvas: OpenCanvas;
beforeEach(async () => {
  standIn = await startStandIn();
  studio = await openStudio(standIn);
  canvas = await openCanvas(studio);
});
afterEach(async () => {
  standIn.control.release();
  canvas.close();
  await studio.close();
  await standIn.stop();
});

async function drawPhoto(background: string): Promise<string> {
  // The colour is both the content and the name of the file, so teal gives teal.png, which
  // messages and queue items are compared with later. Drawing a colour twice writes the same path
  // again.
  const path = join(studio.folder, `${background}.png`);
  await sharp({ create: { width: 80, height: 80, channels: 3, background } })
    .png()
    .toFile(path);
  return path;
}

async function addPhotos(...colors: string[]): Promise<void> {
  // The array is emptied and refilled in place, so whoever holds it sees the new files.
  // Promise.all keeps the order of the colours, hence place 0 of an empty queue becomes the first
  // colour. The promise covers the import and also the question about a price, if the photos raise
  // one: a test that holds that question back must not await it at once.
  canvas.picked.splice(0, Infinity, ...(await Promise.all(colors.map(drawPhoto))));
  await canvas.runs.importQueueNodeImages('queue');
}

/** "queue" holds the products; the others follow. */
function draw(nodes: WorkflowNode[], edges: WorkflowEdge[]): void {
  // Replaces all cards and edges together, with a queue node that holds no images. Calling it
  // after photos were added takes them off the stage, so photos come afterwards. Edges may name a
  // card that is added later.
  canvas.editing.changeProject({ workflowNodes: [makeNode('queue', 'imageQueue'), ...nodes], workflowEdges: edges });
}

/** Cards for products: "scene", and behind it "banner". */
function drawChain(): void {
  draw(
    ['scene', 'banner'].map((id) => makeNode(id, 'imageToImage', shot)),
    [makeEdge('queue.image > scene.sourceImage'), makeEdge('scene.image > banner.sourceImage')],
  );
}

/** Each with a card of its own. */
function drawTwoQueues(): void {
  draw(
    [makeNode('others', 'imageQueue'), makeNode('a', 'imageToImage', shot), makeNode('b', 'imageToImage', shot)],
    [makeEdge('queue.image > a.sourceImage'), makeEdge('others.image > b.sourceImage')],
  );
}

function addNode(node: WorkflowNode, ...edges: WorkflowEdge[]): void {
  // Appends to what is there instead of replacing it, so the queue keeps its photos, and the new
  // card is the last in the list. It is a change like one made by the user, possibly while the
  // workflow runs.
  const { workflowNodes, workflowEdges } = canvas.store.get().project;
  canvas.editing.changeProject({
    workflowNodes: [...workflowNodes, node],
    workflowEdges: [...workflowEdges, ...edges],
  });
}

async function runWorkflow(): Promise<void> {
  // The first call opens the question with the price and orders nothing; confirming it starts the
  // work. The last call is the same button again and stops the waiting workflow, so that cards can
  // be run by themselves afterwards. A product that fails or is blocked would let the wait time
  // out, so this suits runs in which all goes well.
  await canvas.runs.runOrStopWorkflow();
  await canvas.runs.confirmWorkflowRun();
  await vi.waitUntil(() => listStatuses().every((status) => status === 'completed'));
  await canvas.runs.runOrStopWorkflow();
}

/** It has made what is there, and waits for more. */
async function leaveRunning(): Promise<void> {
  await canvas.runs.runOrStopWorkflow();
  await canvas.runs.confirmWorkflowRun();
  // Unlike the run above, the workflow is left switched on. Waiting means that it has nothing more
  // to make but takes up photos as soon as they arrive, which the tests about added photos depend
  // on.
  await vi.waitUntil(() => canvas.store.get().runnerState?.status === 'waiting');
}

/**
 * Reads the card as the stage shows it, with results and states worked out from the store, and not
 * the bare node of the project. The tests call it again after each step, since an earlier answer
 * does not follow the store.
 */
const findNode = (nodeId: string): DisplayedCanvasNode => findDisplayedNode(canvas.store.get(), nodeId)!;
/**
 * The place counts all images of the queue, ticked or not, so the same number finds the same photo
 * after it was unticked.
 */
const togglePhoto = (place: number): Promise<void> =>
  canvas.runs.toggleQueueNodeImage('queue', findNode('queue').queueImagePaths![place]!);
const readMessage = (): string => canvas.store.get().statusMessage;
/**
 * Steps as they lie in the store, for whichever runs have been loaded. The board may show another
 * state for the same step, so tests about the board go through deriveShownRuns instead.
 */
const listSteps = (): CanvasRunStep[] => Object.values(canvas.store.get().stepsByRunId).flat();
const findBlocked = (): CanvasQueueItem | undefined =>
  canvas.store.get().queueItems.find(({ status }) => status === 'blocked');
const listStatuses = (): string[] => canvas.store.get().queueItems.map(({ status }) => status);

/** The app, with the same project open. */
async function restart(): Promise<void> {
  // The id is read before the canvas closes, since the new canvas starts without this project.
  // Both variables are replaced; functions taken from the former canvas, such as a spied bridge,
  // have no effect on the new one.
  const { id } = canvas.store.get().project;
  canvas.close();
  studio = await studio.restart();
  canvas = await openCanvas(studio);
  await canvas.projects.openInfiniteCanvasProject(id);
}

test('a node orders each product by itself, and after a failure only what is missing', async () => {
  draw([makeNode('scene', 'imageToImage', shot)], [makeEdge('queue.image > scene.sourceImage')]);
  await addPhotos('teal', 'red', 'gold');
  // An empty object stands for a job that simply succeeds, so the first photo gets its picture and
  // the second job makes nothing. One picture and 8 points are the result: what has failed is not
  // charged.
  for (const next of [{}, { make: 0, status: 'failed' as const }]) standIn.control.job({ next });
  await canvas.runs.runCanvasNode('scene');
  expect(findNode('scene')).toMatchObject({ status: 'failed', selectedOutputIndices: [0] });
  expect(findNode('scene').resultPaths).toHaveLength(1);
  expect(await studio.readCharge()).toBe(price);
  expect(canvas.notices).toEqual(['无限画布图片节点未完成']);
  const readPrice = () => deriveNodeOrders(canvas.store.get()).get('scene')?.points;
  expect(readPrice()).toBe(2 * price);
  // The missing two cost 2 × 8 = 16. New words have no picture at all yet, so the price rises to 3
  // × 8 = 24, and undo brings back the words that one picture already fits, and with them the
  // lower price.
  canvas.editing.patchCanvasNode('scene', { prompt: '阳光' });
  expect(readPrice()).toBe(3 * price);
  canvas.editing.undoCanvasChange();

  await canvas.runs.runCanvasNode('scene');
  expect(findNode('scene')).toMatchObject({ status: 'done', stale: false, selectedOutputIndices: [0] });
  expect(findNode('scene').resultPaths).toHaveLength(3);
  expect(findNode('scene').chargedPoints).toBe(3 * price);
  expect(await studio.readCharge()).toBe(3 * price);
  const stored = await canvas.bridge.getCanvasProject(canvas.store.get().project.id);
  expect(stored?.workflowNodes.find(({ id }) => id === 'scene')?.resultPaths).toHaveLength(3);

  // Three more pictures are put behind the first three, at places 3 to 5, and the choice moves to
  // 3. Undo returns the words and the choice of 0, but keeps all six pictures, because results are
  // no edit that could be taken back.
  canvas.editing.patchCanvasNode('scene', { prompt: '阳光' });
  await canvas.runs.runCanvasNode('scene');
  expect(findNode('scene').selectedOutputIndices).toEqual([3]);
  canvas.editing.undoCanvasChange();
  expect(findNode('scene')).toMatchObject({ prompt: shot.prompt, stale: false, selectedOutputIndices: [0] });
  expect(findNode('scene').resultPaths).toHaveLength(6);
});

test('a chosen picture gives its place to what a correction has made, and to nothing else', async () => {
  draw([makeNode('scene', 'imageToImage', shot)], [makeEdge('queue.image > scene.sourceImage')]);
  await addPhotos('teal');
  const readChoice = (): number[] | undefined =>
    canvas.store.get().project.workflowNodes.find(({ id }) => id === 'scene')?.selectedOutputIndices;
  const run = async (): Promise<number[] | undefined> => {
    await canvas.runs.runCanvasNode('scene');
    return readChoice();
  };
  await run();
  // The second run adds a picture at place 1 from the same words, and the choice stays at 0. A
  // repetition is an alternative to look at, while a correction is meant to replace what was
  // passed on.
  expect(await run()).toEqual([0]);
  // Unticks 0 and ticks 1, which makes the choice the user's own. The next run works for two
  // photos and fills places 2 and 3; the second photo is new, yet the chosen 1 stays.
  for (const index of [0, 1]) await canvas.nodes.toggleCandidateOutput('scene', index);
  await addPhotos('red'); // which marks the card
  expect(await run()).toEqual([1]);

  // Now 1 and 3 are chosen, one picture for each photo. Removing resultWishes leaves the card
  // nothing but its bare indices to go by, and the replacements below must still find their
  // places.
  await canvas.nodes.toggleCandidateOutput('scene', 3);
  const [queue, scene] = canvas.store.get().project.workflowNodes;
  const fromBefore = { ...scene!, resultWishes: undefined }; // as earlier versions have left it
  canvas.editing.changeProject({ workflowNodes: [queue!, fromBefore] });
  const corrections = { 阳光: [4, 3], 海边: [5, 3] }; // a film is made from the first
  for (const [prompt, choice] of Object.entries(corrections)) {
    canvas.editing.patchCanvasNode('scene', { prompt });
    // For each correction the first photo succeeds and the second fails. So 1 gives way to 4, then
    // 4 to 5, and 3 stays in second place because nothing has come to replace it. The order
    // matters as much as the numbers.
    for (const next of [{}, { make: 0, status: 'failed' as const }]) standIn.control.job({ next });
    expect(await run()).toEqual(choice);
  }
  // With the same words only the missing photo is ordered. Its picture lands at place 6 and takes
  // the place of 3, which completes the second correction.
  expect(await run()).toEqual([5, 6]);

  canvas.editing.patchCanvasNode('scene', { prompt: '花园' });
  // The app dies once the first order is done and before the second. After the restart the card
  // has failed, but picture 7 has already taken the place of 5, while 6 waits for a successor that
  // was not ordered.
  const death = dieAt(canvas.bridge, 'generateProductShots', { isDone: true });
  void run();
  await death;
  await restart();
  await vi.waitUntil(() => findNode('scene').status === 'failed');
  expect(readChoice()).toEqual([7, 6]);
});

test('undo gives the ticks back that a correction has moved, also behind it, and those of nothing else', async () => {
  const cards = [makeNode('a', 'imageToImage', shot), makeNode('b', 'imageToImage', shot)];
  draw(cards, [makeEdge('queue.image > a.sourceImage'), makeEdge('a.image > b.sourceImage')]);
  await addPhotos('teal');
  const readChoices = (): unknown[] => ['a', 'b'].map((id) => findNode(id).selectedOutputIndices);
  const run = async (): Promise<void> => {
    for (const id of ['a', 'b']) await canvas.runs.runCanvasNode(id);
  };
  await run();
  canvas.editing.patchCanvasNode('a', { prompt: '海边' });
  // A change of the title comes between the correction and the undo. Taking it back must move no
  // tick, so both cards still pass on picture 1; the next undo takes back the words, and both
  // return to 0, also "b", whose own words were not touched.
  canvas.editing.patchCanvasNode('b', { title: '细节' });
  await run();
  expect(readChoices()).toEqual([[1], [1]]);
  canvas.editing.undoCanvasChange();
  expect(readChoices()).toEqual([[1], [1]]);
  canvas.editing.undoCanvasChange();
  expect(readChoices()).toEqual([[0], [0]]);
  // This run adds a picture at place 2 to each card. Nothing differs from the words of picture 0,
  // so the choice stays; the following correction is then picture 3, which does take over in both.
  await run(); // with the words of before, which changes nothing
  expect(readChoices()).toEqual([[0], [0]]);
  canvas.editing.patchCanvasNode('a', { prompt: '花园' });
  await run();
  expect(readChoices()).toEqual([[3], [3]]);
});

test('a picture that has come since stays passed on when a change of another card is taken back', async () => {
  drawChain();
  await addPhotos('teal');
  await canvas.runs.runCanvasNode('scene');
  canvas.editing.patchCanvasNode('scene', { prompt: '海边' });
  // The job for the second wording is held, so that two more edits can be made while it is under
  // way: one to the same card and one to "banner". Its jobId shows that the order has really gone
  // out before they happen.
  standIn.control.job({ next: { hold: true } });
  const run = canvas.runs.runCanvasNode('scene');
  await vi.waitUntil(() => canvas.localGenerations.get('scene')?.jobId);
  canvas.editing.patchCanvasNode('scene', { prompt: '花园' });
  canvas.editing.patchCanvasNode('banner', { prompt: '细节' });
  standIn.control.release();
  await run;
  // The first undo takes back the edit of "banner" and leaves the new picture 1 chosen. Two more
  // take back both wordings of "scene", and with the original words picture 0 is chosen again.
  canvas.editing.undoCanvasChange();
  expect(findNode('scene').selectedOutputIndices).toEqual([1]);
  canvas.editing.undoCanvasChange();
  canvas.editing.undoCanvasChange();
  expect(findNode('scene').selectedOutputIndices).toEqual([0]);
});

test('cards work for the products that take part, whichever they have worked for before', async () => {
  drawChain();
  /** Runs the cards one by one; whether the second has worked on what the first has made. */
  const doesFlowOn = async (): Promise<boolean> => {
    for (const id of ['scene', 'banner']) await canvas.runs.runCanvasNode(id);
    // The history begins with the newest, so "banner" is first and "scene" second. The source of
    // the one is looked for among the results of the other; pictures without a path, such as
    // failed ones, are passed over.
    const [last, before] = await canvas.bridge.listHistory();
    const { sourceImagePath } = last!.request;
    return before!.results.some((result) => 'imagePath' in result && result.imagePath === sourceImagePath);
  };
  await addPhotos('teal');
  expect(await doesFlowOn()).toBe(true);
  await canvas.runs.removeQueueNodeImage('queue', findNode('queue').queueImagePaths![0]!);
  await addPhotos('red');
  expect(await doesFlowOn()).toBe(true);
  // Two steps back undo the red photo and the removal of the teal one. The card then shows the
  // picture it had made for teal, at place 0, and two steps forward restore the state with red.
  canvas.editing.undoCanvasChange();
  canvas.editing.undoCanvasChange();
  expect(findNode('scene').selectedOutputIndices).toEqual([0]);
  canvas.editing.redoCanvasChange();
  canvas.editing.redoCanvasChange();

  await addPhotos('gold');
  await runWorkflow();
  // Red is unticked, so gold alone takes part. "banner" must work from the picture that "scene"
  // has just made for gold and not from a result of the whole run, which had covered both photos.
  await togglePhoto(0);
  canvas.editing.patchCanvasNode('scene', { prompt: '海边' });
  expect(await doesFlowOn()).toBe(true);
});

test.each(['before', 'after'])('a range ends with what it began with, %s a run of the workflow', async (moment) => {
  drawChain();
  await addPhotos('teal', 'red');
  if (moment === 'after') await runWorkflow();
  // Unticks teal, so the range begins with red alone. While "scene" is held, the ticks are swapped
  // and the words changed; all of this is meant for a later run and must not reach the cards of
  // this one.
  await togglePhoto(0);
  canvas.store.set({ selectedNodeId: 'scene', selectedNodeIds: ['scene'] });
  standIn.control.job({ next: { hold: true } });
  const run = canvas.runs.runReachableNodes('from');
  await vi.waitUntil(() => canvas.localGenerations.get('scene')?.jobId);
  await togglePhoto(0);
  await togglePhoto(1);
  canvas.editing.patchCanvasNode('scene', { prompt: '海边' });
  standIn.control.release();
  await run;
  // Jobs are listed with the newest first. "scene" must have worked from the photo at place 1,
  // which is red, and "banner" from the single picture that came of it.
  const [banner, scene] = studio.database.listJobs(studio.userId);
  expect(scene!.sourceImagePath).toBe(findNode('queue').queueImagePaths![1]);
  expect(scene!.results).toMatchObject([{ imagePath: banner!.sourceImagePath }]);
});

test('neither a look at a former run nor opening the canvas again moves a tick', async () => {
  drawChain();
  await addPhotos('teal');
  await runWorkflow();
  await canvas.runs.runCanvasNode('banner');
  // Two pictures per product are asked for now, so after the second run "scene" has a second
  // candidate to tick. "banner" is run once more by itself, which gives it two candidates to
  // choose between.
  canvas.editing.patchCanvasNode('scene', { prompt: '海边', outputCount: 2 });
  await runWorkflow();
  await canvas.runs.runCanvasNode('banner');
  // For these two together nothing was made yet.
  await canvas.nodes.toggleCandidateOutput('scene', 1);
  const readTicks = () => findNode('banner').candidateSet.candidates.map(({ selected }) => selected);
  expect(readTicks()).toEqual([false, true]);

  const [item] = canvas.store.get().queueItems;
  const runIds = canvas.store.get().runs.map(({ id }) => id);
  // Runs are listed with the newest first, so the reversed list walks from the oldest to the
  // present one. Waiting for the outputStep of the requested run makes sure that the look has
  // really taken place before the ticks are compared again.
  for (const runId of runIds.toReversed()) {
    canvas.store.set(showProduct(item!.id, runId));
    await vi.waitUntil(() => findNode('scene').outputStep?.runId === runId);
  }
  expect(readTicks()).toEqual([false, true]);
  await restart();
  await vi.waitUntil(() => findNode('scene').outputStep);
  expect(readTicks()).toEqual([false, true]);
});

test('a look at a former run holds no tick up once its photo sits out', async () => {
  drawChain();
  await addPhotos('teal', 'red');
  await runWorkflow();
  canvas.editing.patchCanvasNode('scene', { prompt: '海边' });
  await runWorkflow();
  await canvas.runs.runCanvasNode('scene');
  canvas.editing.patchCanvasNode('scene', { prompt: '花园' });
  await canvas.runs.runCanvasNode('scene');
  // The last run in the list that belongs to teal is its oldest. Showing it pins the card to
  // results from the first words, while the card itself has meanwhile gone through two
  // corrections.
  const [teal] = canvas.store.get().queueItems;
  const former = canvas.store.get().runs.findLast(({ queueItemId }) => queueItemId === teal!.id)!;
  canvas.store.set(showProduct(teal!.id, former.id));
  await vi.waitUntil(() => findNode('scene').outputStep);
  // Teal sits out now, so the former run on show no longer counts and the ticks follow the product
  // that is left. They go with the words: the second candidate for the last wording, the first for
  // the wording before it.
  await togglePhoto(0);
  const readTicks = () => findNode('scene').candidateSet.candidates.map(({ selected }) => selected);
  expect(readTicks()).toEqual([false, true]);
  canvas.editing.patchCanvasNode('scene', { prompt: '海边' });
  expect(readTicks()).toEqual([true, false]);
});

test('a card is made again only for what it has not made yet, and all from here when that is asked for', async () => {
  const cards = ['scene', 'banner'];
  drawChain();
  await addPhotos('teal');
  await canvas.runs.runChangedNodes();
  canvas.editing.patchCanvasNode('scene', { prompt: '海边' });
  expect(cards.map((id) => findNode(id).stale)).toEqual([true, true]);
  // The new words are tried once and fail, which leaves a failed card. Going back to the old words
  // clears the stale mark of both cards, since their pictures were made from exactly these, and
  // the run of changed nodes finds nothing to do.
  standIn.control.job({ next: { make: 0, status: 'failed' } });
  await canvas.runs.runCanvasNode('scene');
  expect(findNode('scene').status).toBe('failed');
  canvas.editing.patchCanvasNode('scene', { prompt: shot.prompt });
  expect(cards.map((id) => findNode(id).stale)).toEqual([false, false]);
  await canvas.runs.runChangedNodes();
  expect(readMessage()).toBe('当前范围没有需要运行的节点。');

  await addPhotos('red');
  await canvas.runs.runChangedNodes();
  // With red added, "scene" works for both photos and has 1 + 2 = 3 pictures. "banner" stays at
  // one, because the picture passed on to it is the same as before.
  expect(cards.map((id) => findNode(id).resultPaths?.length)).toEqual([3, 1]);
  await addPhotos('gold');
  canvas.store.set({ selectedNodeId: 'scene', selectedNodeIds: ['scene'] });
  // From "scene" onwards all is made again, changed or not: three photos bring it to 3 + 3 = 6,
  // and "banner" gets its second picture. That is the difference to running what has changed.
  await canvas.runs.runReachableNodes('from');
  expect(cards.map((id) => findNode(id).resultPaths?.length)).toEqual([6, 2]);
});

test('a canvas that is up to date stays as it is, also behind a text', async () => {
  // The text is both a result and an input here. The run that made it must not count it as a
  // change for the card behind it, or each further run of changed nodes would order and charge
  // again.
  draw(
    [makeNode('text', 'promptExtract'), makeNode('scene', 'imageToImage', shot)],
    [
      makeEdge('queue.image > text.sourceImage'),
      makeEdge('text.prompt > scene.prompt', 'prompt'),
      makeEdge('queue.image > scene.sourceImage'),
    ],
  );
  await addPhotos('teal');
  await canvas.runs.runChangedNodes();
  const charge = await studio.readCharge();
  await canvas.runs.runChangedNodes();
  expect([await studio.readCharge(), readMessage()]).toEqual([charge, '当前范围没有需要运行的节点。']);
});

test('a card whose photo was on the way as the line broke is ordered as it stands at the next click', async () => {
  draw([makeNode('scene', 'imageToImage', shot)], [makeEdge('queue.image > scene.sourceImage')]);
  await addPhotos('teal');
  // The upload of the photo breaks off before any job is ordered. If the first attempt were kept
  // and repeated later, a picture with the old words would appear beside the new one; instead a
  // single job with the new words is found, for 8 points.
  studio.meddle((path, send) =>
    path.startsWith('/api/generation/input-assets') ? Promise.reject(new TypeError('fetch failed')) : send(),
  );
  await canvas.runs.runCanvasNode('scene');
  studio.meddle((_path, send) => send());
  canvas.editing.patchCanvasNode('scene', { prompt: '阳光' });
  await canvas.runs.runCanvasNode('scene');
  const jobs = studio.database.listJobs(studio.userId);
  expect(jobs.map(({ request }) => 'productBrief' in request && request.productBrief)).toEqual(['阳光']);
  expect(findNode('scene').resultPaths).toHaveLength(1);
  expect(await studio.readCharge()).toBe(price);
});

test('a card orders nothing for more than it names', async () => {
  draw([makeNode('scene', 'imageToImage', shot)], [makeEdge('queue.image > scene.sourceImage')]);
  await addPhotos('teal');
  // The cloud charges 1.5 times as much from here on, 12 instead of 8, while the card still names
  // 8. The order is refused with both figures and costs nothing; once the card shows the new
  // price, the next click counts as consent to it.
  standIn.control.switch({ prices: 1.5 });
  await canvas.runs.runCanvasNode('scene');
  expect(findNode('scene')).toMatchObject({
    status: 'failed',
    error: expect.stringContaining('价格已从 8积分涨到 12积分'),
  });
  expect(await studio.readCharge()).toBe(0);
  await vi.waitUntil(() => deriveNodeOrders(canvas.store.get()).get('scene')?.points === 1.5 * price);
  await canvas.runs.runCanvasNode('scene');
  expect(findNode('scene')).toMatchObject({ status: 'done', chargedPoints: 1.5 * price });
});

test('a card orders nothing while the cloud names no price', async () => {
  draw([makeNode('scene', 'imageToImage', shot)], [makeEdge('queue.image > scene.sourceImage')]);
  await addPhotos('teal');
  standIn.control.switch({ prices: 1.5 });
  // Now the list of models can't be read at all, so whether the price still holds remains open.
  // The card fails without an order instead of assuming the price it knew.
  standIn.control.rule({ match: { path: '/api/models/images' }, times: Infinity, action: { status: 503 } });
  await canvas.runs.runCanvasNode('scene');
  expect(findNode('scene').status).toBe('failed');
  expect(await studio.readCharge()).toBe(0);
});

test('a node that was cancelled goes on with the products that are missing', async () => {
  draw([makeNode('scene', 'imageToImage', shot)], [makeEdge('queue.image > scene.sourceImage')]);
  await addPhotos('teal', 'red', 'gold');
  // The first photo is made at once and the second is held. The cancellation comes only after the
  // message says 2/3 and the job has its remote id, so that it has to reach the cloud and is not
  // just dropped locally.
  for (const next of [{}, { hold: true }]) standIn.control.job({ next });
  const run = canvas.runs.runCanvasNode('scene');
  const isOrdered = (): boolean => Boolean(studio.database.listPendingImageJobs(studio.userId)[0]?.remoteJobId);
  await vi.waitUntil(() => readMessage().includes('2/3') && isOrdered());
  await canvas.runs.runCanvasNode('scene');
  await run;
  expect(findNode('scene')).toMatchObject({ status: 'ready', resultPaths: [expect.any(String)] });
  // One of three is there, so the rest costs 2 × 8 = 16. The cancelled job was not charged, and
  // after the second run the total is 24 points for three pictures.
  expect(deriveNodeOrders(canvas.store.get()).get('scene')).toMatchObject({ points: 2 * price, isRest: true });
  await canvas.runs.runCanvasNode('scene');
  expect(findNode('scene')).toMatchObject({ status: 'done' });
  expect(findNode('scene').resultPaths).toHaveLength(3);
  expect(await studio.readCharge()).toBe(3 * price);
});

test('a node that the death of the app cut off has what it ordered, and orders only the rest', async () => {
  draw([makeNode('scene', 'imageToImage', shot)], [makeEdge('queue.image > scene.sourceImage')]);
  await addPhotos('teal', 'red', 'gold');
  // One call is skipped and the app dies when the second one is done. Two pictures are therefore
  // paid for, of which the canvas has not recorded everything; after the restart the card must
  // find both and say that one is missing.
  const death = dieAt(canvas.bridge, 'generateProductShots', { isDone: true, skip: 1 });
  void canvas.runs.runCanvasNode('scene');
  await death;
  await restart();
  await vi.waitUntil(() => findNode('scene').status === 'failed');
  expect(findNode('scene').error).toMatch('还差 1 次生成');
  expect(findNode('scene').resultPaths).toHaveLength(2);
  expect(await studio.readCharge()).toBe(2 * price);
  // The next click orders just the third photo. Repeating all would end at 5 × 8 points instead of
  // 3 × 8.
  await canvas.runs.runCanvasNode('scene');
  expect(findNode('scene')).toMatchObject({ status: 'done', error: undefined });
  expect(findNode('scene').resultPaths).toHaveLength(3);
  expect(await studio.readCharge()).toBe(3 * price);
});

test('a card has what the cloud makes while the line is cut, and orders the rest', async () => {
  draw([makeNode('scene', 'imageToImage', shot)], [makeEdge('queue.image > scene.sourceImage')]);
  await addPhotos('teal', 'red');
  standIn.control.job({ next: { hold: true } });
  const run = canvas.runs.runCanvasNode('scene');
  await vi.waitUntil(() => studio.database.listPendingImageJobs(studio.userId)[0]?.remoteJobId);
  // All requests fail from now on while the cloud keeps the held job. A broken line is no failure
  // of the job, so the card goes on running with a message that it will continue, and picks the
  // result up once requests pass again.
  studio.meddle(() => Promise.reject(new ObstacleError('line', 'socket hang up')));
  await vi.waitUntil(() => readMessage().includes('恢复连接后会自动继续'));
  expect(findNode('scene').status).toBe('running');
  studio.meddle((_path, send) => send());
  standIn.control.release();
  await run;
  expect(findNode('scene')).toMatchObject({ status: 'done', error: undefined });
  expect(findNode('scene').resultPaths).toHaveLength(2);
  expect(await studio.readCharge()).toBe(2 * price);
});

test('a card has at the next start what the cloud was making when the user left', async () => {
  draw([makeNode('scene', 'textToImage', shot)], []);
  standIn.control.job({ next: { hold: true } });
  void canvas.runs.runCanvasNode('scene');
  await vi.waitUntil(() => studio.database.listPendingImageJobs(studio.userId)[0]?.remoteJobId);
  // The user leaves after the order has reached the cloud. The job is released while nobody
  // follows it, and at the next start the card takes its one picture without being pressed, for
  // the 8 points of the first order.
  await studio.images.suspendUser(studio.userId);
  await vi.waitUntil(() => readMessage().includes('自动继续'));
  standIn.control.release();
  await restart();
  await vi.waitUntil(() => findNode('scene').status === 'done');
  expect(findNode('scene').resultPaths).toHaveLength(1);
  expect(await studio.readCharge()).toBe(price);
});

test('a node that is called off right after a restart has what it had ordered before', async () => {
  draw([makeNode('scene', 'textToImage', shot)], []);
  const death = dieAt(canvas.bridge, 'generateProductShots', { isDone: true });
  void canvas.runs.runCanvasNode('scene');
  await death;
  await restart();
  // The first call takes the card up again and the second, made before the first has ended, calls
  // it off. Neither may order anew: the picture from before the crash is delivered, and the charge
  // stays at a single order.
  const run = canvas.runs.runCanvasNode('scene');
  await Promise.all([run, canvas.runs.runCanvasNode('scene')]);
  await vi.waitUntil(() => findNode('scene').status === 'done');
  expect(findNode('scene').resultPaths).toHaveLength(1);
  expect(await studio.readCharge()).toBe(price);
});

test('what is edited before a node while it runs leaves it to be run again', async () => {
  const nodes = [makeNode('first', 'textToImage', shot), makeNode('second', 'imageToImage', shot)];
  draw(nodes, [makeEdge('first.image > second.sourceImage')]);
  await canvas.runs.runChangedNodes();
  expect(findNode('second').stale).toBe(false);

  standIn.control.job({ next: { hold: true } });
  const run = canvas.runs.runCanvasNode('second');
  await vi.waitUntil(() => canvas.localGenerations.get('second')?.jobId);
  expect(findNode('second')).toMatchObject({ status: 'running', stale: false });
  // The card in front changes while the second one is under way with the earlier input. The result
  // is still accepted, but it no longer fits what stands before the card, so it ends as done and
  // stale at once.
  canvas.editing.patchCanvasNode('first', { prompt: '阳光' });
  standIn.control.release();
  await run;
  expect(findNode('second')).toMatchObject({ status: 'done', stale: true });
});

test('a second press cancels the node instead of ordering it again', async () => {
  draw([makeNode('scene', 'textToImage', shot)], []);
  standIn.control.job({ next: { hold: true } });
  const run = canvas.runs.runCanvasNode('scene');
  await vi.waitUntil(() => canvas.localGenerations.get('scene')?.jobId);
  // The second press is not awaited, so the third falls into the time in which the cancellation is
  // under way. It only gets a message; it neither cancels again nor starts a new order, and in the
  // end nothing is charged.
  const cancellation = canvas.runs.runCanvasNode('scene');
  await canvas.runs.runCanvasNode('scene');
  expect(readMessage()).toBe('当前节点正在取消，请等待云端确认。');
  await Promise.all([run, cancellation]);
  expect(readMessage()).toBe('已取消当前节点。');
  expect(findNode('scene')).toMatchObject({ status: 'ready' });
  expect(canvas.localGenerations.size).toBe(0);
  expect(await studio.readCharge()).toBe(0);
});

test('a node waits for what reaches it through a collection, in a range and in a whole run', async () => {
  const nodes = [
    makeNode('first', 'textToImage', shot),
    makeNode('all', 'collection'),
    makeNode('second', 'imageToImage', shot),
  ];
  // The collection makes nothing itself, so the dependency of "second" on "first" has to be
  // followed through it. Otherwise both cards could start together, and "second" would have no
  // source picture yet.
  draw(nodes, [makeEdge('first.image > all.items', 'bundle'), makeEdge('all.image > second.sourceImage')]);
  await canvas.runs.runChangedNodes();
  expect(readMessage()).toBe('仅运行变化节点已结束。');
  expect(findNode('second').status).toBe('done');
  expect(await studio.readCharge()).toBe(2 * price);
  await canvas.runs.runChangedNodes();
  expect(readMessage()).toBe('当前范围没有需要运行的节点。');

  await addPhotos('teal');
  await canvas.runs.runOrStopWorkflow();
  await canvas.runs.confirmWorkflowRun();
  await vi.waitUntil(() => listStatuses().join() === 'completed');
  const steps = await canvas.bridge.listCanvasRunSteps(canvas.store.get().queueItems[0]!.activeRunId!);
  // In the whole run the same rule is read from the times of the steps: the second card may not
  // begin before the first has finished.
  const [first, second] = ['first', 'second'].map((id) => steps.find(({ nodeId }) => nodeId === id)!);
  expect(second!.startedAt! >= first!.finishedAt!).toBe(true);
});

test('a whole run starts only after its cost was confirmed, goes on while the user edits, and is not paid twice', async () => {
  draw([makeNode('scene', 'imageToImage', shot)], [makeEdge('queue.image > scene.sourceImage')]);
  await addPhotos('teal', 'red');
  await canvas.runs.runOrStopWorkflow();
  const { images, estimatedTotalPoints } = canvas.store.get().runConfirmation!;
  // Two photos through one card give 2 × 8 = 16 points. Cancelling the question leaves the charge
  // at 0, which shows that opening it orders nothing.
  expect([images.length, estimatedTotalPoints]).toEqual([2, 2 * price]);
  canvas.runs.cancelWorkflowRun();
  expect(await studio.readCharge()).toBe(0);

  await canvas.runs.runOrStopWorkflow();
  standIn.control.job({ next: { hold: true } });
  await canvas.runs.confirmWorkflowRun();
  // The title is changed and the project saved while the first jobs are on their way. Neither the
  // edit nor the save may start the products a second time, so the total remains two pictures.
  canvas.editing.patchCanvasNode('scene', { title: '场景' });
  await canvas.saving.saveInfiniteCanvas();
  await vi.waitUntil(() => listSteps().some(({ remoteJobId }) => remoteJobId));
  standIn.control.release();
  await vi.waitUntil(() => listStatuses().join() === 'completed,completed');
  expect(await studio.readCharge()).toBe(2 * price);
  // The card shows one picture although two were made, since after a run it shows the product in
  // view and not all of them together.
  await vi.waitUntil(() => findNode('scene').resultPaths?.length === 1);

  // An image that is added to a running workflow is taken up at once.
  standIn.control.job({ next: { hold: true } });
  await addPhotos('gold');
  await vi.waitUntil(() => readMessage().includes('已开始生成其中 1 张'));
  standIn.control.release();
  await vi.waitUntil(() => listStatuses().join() === 'completed,completed,completed');
  await canvas.runs.runOrStopWorkflow();
  expect(canvas.store.get().runnerState?.intent).toBe('paused');

  // What the page makes afterwards is not hidden behind the run.
  await canvas.runs.runCanvasNode('scene');
  // Run by itself, the card works for all three photos and shows these pictures, newer than those
  // of the run. Pinning the run brings its single picture back into view; nothing is made or lost
  // by that.
  expect(findNode('scene').resultPaths).toHaveLength(3);
  canvas.store.set({ isRunPinned: true });
  expect(findNode('scene').resultPaths).toHaveLength(1);
});

test('a node that has failed by itself says so after a run of the workflow, whose pictures stay', async () => {
  draw([makeNode('scene', 'imageToImage', shot)], [makeEdge('queue.image > scene.sourceImage')]);
  await addPhotos('teal');
  await runWorkflow();
  await vi.waitUntil(() => findNode('scene').status === 'done');
  const made = findNode('scene').resultPaths;
  // The attempt by hand fails after a successful run. The card reports its own failure with a
  // reason, yet keeps the pictures of the run, which are still good to pass on.
  standIn.control.job({ next: { make: 0, status: 'failed' } });
  await canvas.runs.runCanvasNode('scene');
  expect(findNode('scene')).toMatchObject({ status: 'failed', resultPaths: made });
  expect(findNode('scene').error).toMatch(/未返回生成结果。.+/);

  await canvas.runs.runOrStopWorkflow();
  // From now on the steps can't be read by this call, whichever run is asked for. The card must
  // still show the new picture, a different one from before, so it may not depend on that one
  // request.
  vi.spyOn(canvas.bridge, 'listCanvasRunSteps').mockRejectedValue(new Error('The library is busy.'));
  await canvas.runs.confirmWorkflowRun();
  await vi.waitUntil(() => findNode('scene').status === 'done');
  expect(findNode('scene').resultPaths).toHaveLength(1);
  expect(findNode('scene').resultPaths).not.toEqual(made);
});

test('a run that is missing hides no other on the board', async () => {
  draw([makeNode('scene', 'imageToImage', shot)], [makeEdge('queue.image > scene.sourceImage')]);
  await addPhotos('teal', 'red');
  await runWorkflow();
  const [lost, other] = canvas.store.get().queueItems;
  // Takes away the run of the first product while its queue item still refers to it. After the
  // restart the board asks for both, and the one that can't be found must not keep the steps of
  // the other from being loaded.
  studio.database.run('DELETE FROM canvas_workflow_runs WHERE id = ?', [lost!.activeRunId]);
  await restart();
  canvas.store.set({ canvasViewMode: 'production' });
  await vi.waitUntil(() => listSteps().length > 0);
  expect(listSteps()).toMatchObject([{ runId: other!.activeRunId, status: 'completed' }]);
});

test('a run of the workflow closes what a node had left open: it then orders every product anew', async () => {
  draw([makeNode('scene', 'imageToImage', shot)], [makeEdge('queue.image > scene.sourceImage')]);
  await addPhotos('teal', 'red');
  for (const next of [{}, { make: 0, status: 'failed' as const }]) standIn.control.job({ next });
  await canvas.runs.runCanvasNode('scene');
  await runWorkflow();
  await vi.waitUntil(() => findNode('scene').source === 'run' && findNode('scene').status === 'done');
  await canvas.runs.runCanvasNode('scene');
  // Alone the card makes 1 picture and fails for the other photo, the workflow makes 2, and the
  // card then makes 2 more: 5 × 8 = 40 points. Had the gap from the beginning still been open, the
  // last click would have ordered just one.
  expect(await studio.readCharge()).toBe((1 + 2 + 2) * price);
});

test('a card that has failed in a run of the workflow is mended there, for its product alone', async () => {
  const edges = ['queue.image > a.sourceImage', 'a.image > b.sourceImage'].map((ends) => makeEdge(ends));
  draw([makeNode('a', 'imageToImage', shot), makeNode('b', 'imageToImage', { ...shot, prompt: '阳光' })], edges);
  await addPhotos('teal', 'red');
  standIn.control.job({ next: { make: 0, status: 'failed' } });
  await canvas.runs.runOrStopWorkflow();
  await canvas.runs.confirmWorkflowRun();
  // Either product may get the failing job, so the states are sorted before they are compared. The
  // failed product is then looked up and shown, because mending applies to the product in view.
  await vi.waitUntil(() => listStatuses().toSorted().join() === 'completed,failed');
  await vi.waitUntil(() => canvas.store.get().runnerState?.status === 'waiting');
  canvas.store.set(showProduct(canvas.store.get().queueItems.find(({ status }) => status === 'failed')!.id));
  await vi.waitUntil(() => findNode('a').status === 'failed');
  // The card itself needs one request, but the product also lacks "b" behind it, so mending costs
  // 2 × 8 = 16. In the end both products have both cards, four pictures for 32 points.
  expect(deriveNodeOrders(canvas.store.get()).get('a')).toMatchObject({ requestCount: 1, mendingPoints: 2 * price });
  await canvas.runs.runCanvasNode('a');
  expect(listStatuses()).toEqual(['completed', 'completed']);
  await vi.waitUntil(() => ['a', 'b'].every((id) => findNode(id).status === 'done'));
  expect(await studio.readCharge()).toBe(4 * price);
});

test('what a card makes lies with the product that was shown when it was ordered', async () => {
  const edges = ['queue.image > a.sourceImage', 'a.image > b.sourceImage', 'b.image > film.sourceImage'];
  const [{ providerId, modelId }] = canvas.store.get().props.managedVideoModels as [ManagedVideoModel];
  const film = makeNode('film', 'video', { providerId, modelId });
  const nodes = [makeNode('a', 'imageToImage', shot), makeNode('b', 'imageToImage', shot), film];
  // The film card is left out at first, so the workflow never makes a film. It is added to the
  // finished products afterwards and has to keep a film for each of them by itself.
  draw(
    nodes.slice(0, 2),
    edges.slice(0, 2).map((ends) => makeEdge(ends)),
  );
  await addPhotos('teal', 'red');
  await runWorkflow();
  canvas.editing.commitGraphChange(
    [...canvas.store.get().project.workflowNodes, nodes[2]!],
    edges.map((ends) => makeEdge(ends)),
  );
  const [teal, red] = canvas.store.get().queueItems.map(({ id }) => id) as [string, string];
  // Showing a product takes effect in steps: the choice is set at once, but the results of its run
  // may still have to be loaded, so the helper waits until the card has them.
  const show = async (itemId: string): Promise<void> => {
    canvas.store.set(showProduct(itemId));
    await vi.waitUntil(() => findNode('a').outputStep);
  };
  const listShown = (nodeId: string) => findNode(nodeId).candidateSet.candidates.map(({ displayPath }) => displayPath);
  await show(red);
  const redB = listShown('b');
  await show(teal);
  const tealB = listShown('b');
  // "b" is ordered while teal is shown, and red is shown before the job ends. The picture belongs
  // to teal; red must look as it did before, and the film ordered next must start from the picture
  // of red.
  standIn.control.job({ next: { hold: true } });
  const run = canvas.runs.runCanvasNode('b');
  await vi.waitUntil(() => canvas.localGenerations.get('b')?.jobId);
  await show(red);
  standIn.control.release();
  await run;
  expect(listShown('b')).toEqual(redB);
  expect(findNode('b').resultPath).toBe(redB[0]);

  await canvas.runs.runCanvasNode('film');
  const [job] = studio.database.listJobs(studio.userId);
  expect(job!.sourceImagePath).toBe(redB[0]);
  const redFilm = findNode('film').resultPath;
  await canvas.runs.runCanvasNode('b');
  const newRedB = listShown('b');
  await show(teal);
  // Teal has no film yet, although one was made for red. Its "b" shows exactly one picture, which
  // is none of those seen before: this is the one that arrived while red was in view.
  expect(findNode('film')).toMatchObject({ status: 'ready', resultPath: undefined });
  const newTealB = listShown('b');
  expect(newTealB).toHaveLength(1);
  expect([...redB, ...tealB, ...newRedB]).not.toContain(newTealB[0]);
  await canvas.runs.runCanvasNode('film');
  const tealFilm = findNode('film').resultPath;
  // Back at red, the earlier film is still there, although "b" has since been made anew for it.
  // Each product keeps its own results side by side, and looking at one changes nothing in the
  // other.
  await show(red);
  expect(findNode('film').resultPath).toBe(redFilm);
  expect(findNode('b')).toMatchObject({ status: 'done', resultPath: newRedB[0] });
  // The board has to agree with the stage: for both products the step of "b" carries the newer
  // picture that the card has made by itself, with the 8 points it cost, and not that of the run.
  const { selectedRunIdByQueueItemId, stepsByRunId } = deriveShownRuns(canvas.store.get());
  const onBoard = [teal, red].map((id) => stepsByRunId[selectedRunIdByQueueItemId[id]!]!);
  expect(onBoard.map((steps) => steps.find(({ nodeId }) => nodeId === 'b'))).toMatchObject([
    { outputPaths: newTealB, chargedPoints: price },
    { outputPaths: newRedB, chargedPoints: price },
  ]);
  await restart();
  await vi.waitUntil(() => findNode('film').product);
  expect(findNode('film').resultPath).toBe(tealFilm);
});

/** Its first node fails, and the runner rests. */
async function runWithFailure(): Promise<void> {
  const edges = ['a', 'b', 'c'].map((id) => makeEdge(`queue.image > ${id}.sourceImage`));
  draw(
    ['a', 'b', 'c'].map((id) => makeNode(id, 'imageToImage', { ...shot, prompt: id })),
    edges,
  );
  const { workflowSettings } = canvas.store.get().project;
  // One card at a time makes sure that the prepared failure hits "a", and going on after an error
  // lets "b" and "c" finish. The product ends as partial with 2 × 8 = 16 points charged, and the
  // workflow is then stopped.
  canvas.editing.changeProject({
    workflowSettings: { ...workflowSettings, maxParallelNodes: 1, continueOnError: true },
  });
  await addPhotos('teal');
  standIn.control.job({ next: { make: 0, status: 'failed' } });
  await canvas.runs.runOrStopWorkflow();
  await canvas.runs.confirmWorkflowRun();
  await vi.waitUntil(() => listStatuses().join() === 'partial' && !studio.workflows.hasActiveWork());
  await canvas.runs.runOrStopWorkflow();
}

// The edits are wrapped in functions because the table is built when the module loads, before any
// canvas exists. The last number counts the runs afterwards: mending or deleting the failed card
// continues the same run, while changing a finished card begins a second one and leaves the first
// to be looked at.
test.each<[edit: string, change: () => void, prompts: string[], runs: number]>([
  ['is mended', () => canvas.editing.patchCanvasNode('a', { prompt: '阳光' }), ['阳光'], 1],
  ['is deleted', () => canvas.stage.deleteCanvasNodes(['a']), [], 1],
  [
    'stays, and a finished one changes',
    () => canvas.editing.patchCanvasNode('b', { prompt: '阳光' }),
    ['a', '阳光'],
    2,
  ],
])('when a failed node %s, a new run makes that, for the confirmed price', async (_edit, change, prompts, runs) => {
  await runWithFailure();
  const [charge, { length: jobCount }] = [await studio.readCharge(), studio.database.listJobs(studio.userId)];
  change();
  await canvas.runs.runOrStopWorkflow();
  // Of three cards those are kept that need no new order. One prompt keeps two; a deleted "a"
  // costs nothing and also keeps two; two prompts keep one, 3 - 2.
  expect(canvas.store.get().runConfirmation).toMatchObject({
    estimatedTotalPoints: prompts.length * price,
    keptResultCount: 3 - Math.max(prompts.length, 1),
  });
  await canvas.runs.confirmWorkflowRun();
  await vi.waitUntil(() => listStatuses().join() === 'completed');
  // New jobs stand in front of the old ones, so cutting off as many as there were before leaves
  // what was ordered since. Reversed, they are in the order of ordering.
  const ordered = studio.database.listJobs(studio.userId).slice(0, -jobCount);
  expect(ordered.map(({ request }) => 'productBrief' in request && request.productBrief).toReversed()).toEqual(prompts);
  expect(await studio.readCharge()).toBe(charge + prompts.length * price);
  // What was replaced can still be looked at.
  expect(await canvas.bridge.listCanvasRuns(canvas.store.get().project.id)).toHaveLength(runs);
});

test('of finished products a new run makes what was changed since, and all of it only when nothing was', async () => {
  const ids = ['a', 'b'];
  draw(
    ids.map((id) => makeNode(id, 'imageToImage', { ...shot, prompt: id })),
    ids.map((id) => makeEdge(`queue.image > ${id}.sourceImage`)),
  );
  await addPhotos('teal', 'red');
  // Takes the expected number of remade products and returns the announced price, after checking
  // that just this was charged. It stops the workflow again, so that the next call opens a new
  // question instead of stopping the run.
  const run = async (remadeCount: number): Promise<number> => {
    const charge = await studio.readCharge();
    await canvas.runs.runOrStopWorkflow();
    expect(canvas.store.get().runConfirmation).toMatchObject({ remadeCount });
    const announced = canvas.store.get().runConfirmation?.estimatedTotalPoints;
    await canvas.runs.confirmWorkflowRun();
    await vi.waitUntil(() => listStatuses().join() === 'completed,completed' && !studio.workflows.hasActiveWork());
    await canvas.runs.runOrStopWorkflow();
    expect(await studio.readCharge()).toBe(charge + announced!);
    return announced!;
  };
  expect(await run(0)).toBe(4 * price);
  canvas.editing.patchCanvasNode('b', { prompt: '阳光' });
  // Two photos through two cards cost 32 points. After the edit of "b" only its two pictures are
  // made, for 16; with nothing changed all four are made again, for 32; a new card adds two for 16
  // and replaces nothing.
  expect(await run(2)).toBe(2 * price);
  expect(await run(2)).toBe(4 * price);
  addNode(makeNode('c', 'imageToImage', shot), makeEdge('queue.image > c.sourceImage'));
  expect(await run(0)).toBe(2 * price);
  await vi.waitUntil(() => ['a', 'b', 'c'].every((id) => findNode(id).status === 'done'));
});

test('a retry makes what has failed, and asks before it makes more', async () => {
  await runWithFailure();
  const charge = await studio.readCharge();
  const retry = (): Promise<void> => canvas.runs.retryRunnerQueueItem(canvas.store.get().queueItems[0]!);
  // With "b" changed as well, the retry would make two pictures, which is more than what has
  // failed. It asks for 16 points first, and declining leaves the product partial as it was.
  canvas.editing.patchCanvasNode('b', { prompt: '阳光' });
  await retry();
  expect(canvas.store.get().runConfirmation).toMatchObject({ estimatedTotalPoints: 2 * price, isRetry: true });
  canvas.runs.cancelWorkflowRun();
  expect(listStatuses()).toEqual(['partial']);
  // The old words are back, so just the failed "a" is missing. That was agreed to when the
  // workflow was started, and the retry goes ahead without a question for 8 points.
  canvas.editing.patchCanvasNode('b', { prompt: 'b' });
  await retry();
  expect(canvas.store.get().runConfirmation).toBeNull();
  await vi.waitUntil(() => listStatuses().join() === 'completed' && !studio.workflows.hasActiveWork());
  expect(await studio.readCharge()).toBe(charge + price);

  // Nothing is missing any more, so a further retry means all three cards anew. It asks for 24
  // points; together with the 8 from before this adds 4 × 8 to the charge.
  await retry();
  expect(canvas.store.get().runConfirmation).toMatchObject({ estimatedTotalPoints: 3 * price });
  await canvas.runs.confirmWorkflowRun();
  await vi.waitUntil(() => listStatuses().join() === 'completed' && !studio.workflows.hasActiveWork());
  expect(await studio.readCharge()).toBe(charge + 4 * price);
});

test('what stands in for a model that the cloud has closed is ordered, for the price that is shown', async () => {
  draw([makeNode('scene', 'imageToImage', shot)], [makeEdge('queue.image > scene.sourceImage')]);
  await addPhotos('teal');
  standIn.control.switch({ models: { 'gpt-image-2': false } });
  // The canvas gets its models as props, so the new list has to be handed over here before it can
  // name the price of the replacement. The price is read from the question, since it need not be
  // 8.
  const managedImageModels = await studio.client.listManagedImageModels();
  canvas.store.set(({ props }) => ({ props: { ...props, managedImageModels } }));
  await canvas.runs.runOrStopWorkflow();
  const { estimatedTotalPoints } = canvas.store.get().runConfirmation!;
  await canvas.runs.confirmWorkflowRun();
  await vi.waitUntil(() => listStatuses().join() === 'completed');
  standIn.control.switch({ models: { 'gpt-image-2': true } });
  expect(estimatedTotalPoints).toBeGreaterThan(0);
  expect(await studio.readCharge()).toBe(estimatedTotalPoints);
  // The card keeps the model that was chosen for it and does not count as changed once that one is
  // open again, although the picture was made by another.
  expect(findNode('scene')).toMatchObject({ modelId: 'gpt-image-2', stale: false });
});

test('an edit counts for a retry that follows at once, which runs no other product of a stopped workflow', async () => {
  draw(
    [makeNode('scene', 'imageToImage', { ...shot, quality: 'high' })],
    [makeEdge('queue.image > scene.sourceImage')],
  );
  await addPhotos('teal', 'red');
  // The credits suffice for one picture of standard quality but not for a high one, so the first
  // product is blocked and the second waits untouched.
  standIn.control.credits({ user: studio.userId, permanent: price });
  await canvas.runs.runOrStopWorkflow();
  await canvas.runs.confirmWorkflowRun();
  // The expected states have to be given in alphabetical order, since the actual ones are sorted.
  // The check for active work matters because a state can be set before the backend has come to
  // rest.
  const areAtRest = (...statuses: string[]): boolean =>
    listStatuses().toSorted().join() === statuses.join() && !studio.workflows.hasActiveWork();
  await vi.waitUntil(() => areAtRest('blocked', 'pending'));
  await canvas.runs.runOrStopWorkflow();
  // The cheaper quality is set without saving, and the retry follows at once; the order must
  // nevertheless use it. The workflow is stopped, so the other photo stays pending and one picture
  // is charged.
  canvas.editing.patchCanvasNode('scene', { quality: 'standard' });
  await canvas.runs.retryRunnerQueueItem(findBlocked()!);
  await vi.waitUntil(() => areAtRest('completed', 'pending'));
  expect(await studio.readCharge()).toBe(price);
});

test('each product goes through the nodes behind its own queue', async () => {
  const nodes = [
    makeNode('others', 'imageQueue'),
    makeNode('a', 'imageToImage', shot),
    makeNode('b', 'imageToImage', shot),
  ];
  draw(nodes, [makeEdge('queue.image > a.sourceImage'), makeEdge('others.image > b.sourceImage')]);
  await addPhotos('teal');
  const known = findNode('queue').queueImagePaths!;
  await addPhotos('red');
  const [red] = findNode('queue').queueImagePaths!.filter((path) => !known.includes(path));
  // Both photos were imported into "queue", and red is then moved to "others" by hand. Each has
  // one card behind its queue, so two pictures are made for 16 points; sending all photos through
  // all cards would cost 32.
  canvas.editing.patchCanvasNode('queue', { queueImagePaths: known, selectedQueueImagePaths: known });
  canvas.editing.patchCanvasNode('others', { queueImagePaths: [red!], selectedQueueImagePaths: [red!] });

  await canvas.runs.runOrStopWorkflow();
  expect(canvas.store.get().runConfirmation).toMatchObject({ estimatedTotalPoints: 2 * price });
  await canvas.runs.confirmWorkflowRun();
  await vi.waitUntil(() => listStatuses().join() === 'completed,completed');
  expect(await studio.readCharge()).toBe(2 * price);
  await vi.waitUntil(() => ['a', 'b'].every((id) => findNode(id).status === 'done'));
  expect(estimateRangePoints(canvas.store.get(), 'changed')).toBe(0);
  const { queueItems, stepsByRunId, project } = canvas.store.get();
  // The board has a column for both cards, but a row counts only the card that its product goes
  // through. Each row is therefore complete with 1 of 1 and not stuck at 1 of 2.
  const rows = buildProductionBoardRows({
    queueItems,
    nodes: project.workflowNodes.filter(({ id }) => id === 'a' || id === 'b'),
    workflow: { nodes: project.workflowNodes, edges: project.workflowEdges },
    stepsByRunId,
    estimatedPointsByNodeId: {},
    selectedRunIdByQueueItemId: {},
  });
  expect(rows.map(productionBoardProgress)).toEqual([
    { completed: 1, total: 1 },
    { completed: 1, total: 1 },
  ]);
});

test('looking at a product brings no older pictures back, unless a former run is asked for', async () => {
  draw([makeNode('scene', 'imageToImage', shot)], [makeEdge('queue.image > scene.sourceImage')]);
  await addPhotos('teal');
  await runWorkflow();
  await runWorkflow();
  await canvas.runs.runCanvasNode('scene');
  const [own] = findNode('scene').resultPaths!;
  const [{ id }] = canvas.store.get().queueItems as [CanvasQueueItem];
  canvas.store.set(showProduct(id));
  // Choosing a product without naming a run leaves the newest picture in view, the one that the
  // card has made by itself. The run before the last is the second in the list; only when its id
  // is given does the card change over to results of a run.
  expect(findNode('scene').resultPaths).toEqual([own]);
  const [, former] = await canvas.bridge.listCanvasRuns(canvas.store.get().project.id);
  canvas.store.set(showProduct(id, former!.id));
  await vi.waitUntil(() => findNode('scene').source === 'run');
  expect(findNode('scene').resultPaths).not.toEqual([own]);
});

test('of pictures that end together each is counted, although their reports come one after another', () => {
  // Puts made-up states straight into the store, with no backend involved. The runner already
  // rests when the second photo still counts as running, so the summary has to wait for the last
  // report instead of being written at the first sign of rest.
  const report = (status: CanvasRunnerState['status'], ...results: CanvasQueueItem['status'][]): void =>
    canvas.store.set({
      runnerState: { status } as CanvasRunnerState,
      queueItems: results.map((result, index) => ({ id: String(index), status: result }) as CanvasQueueItem),
    });
  report('running', 'running', 'running');
  report('waiting', 'completed', 'running');
  report('waiting', 'completed', 'partial');
  expect(readMessage()).toContain('有 1 张图片未全部完成');
});

test('the board says of what stands behind a failure that it is blocked, until a retry gets there', async () => {
  const nodes = [makeNode('first', 'imageToImage', shot), makeNode('second', 'imageToImage', shot)];
  draw(nodes, [makeEdge('queue.image > first.sourceImage'), makeEdge('first.image > second.sourceImage')]);
  await addPhotos('teal');
  standIn.control.job({ next: { make: 0, status: 'failed' } });
  await canvas.runs.runOrStopWorkflow();
  await canvas.runs.confirmWorkflowRun();
  const readBoard = (): string[] =>
    ['first', 'second'].map((id) => {
      // Reads the states that the board shows, not those stored in the steps. A card without a
      // step counts as waiting, so that this can't be confused with blocked.
      const steps = Object.values(deriveShownRuns(canvas.store.get()).stepsByRunId).flat();
      return steps.find(({ nodeId }) => nodeId === id)?.status ?? 'waiting';
    });
  canvas.store.set({ canvasViewMode: 'production' });
  // The second card was not ordered, because the first gave it nothing to work from; the board
  // calls that blocked. After the retry the first card succeeds, and the second must follow
  // without a retry of its own.
  await vi.waitUntil(() => readBoard().join() === 'failed,blocked');
  await vi.waitUntil(() => readMessage().includes('有 1 张图片未全部完成'));
  await canvas.runs.retryRunnerQueueItem(canvas.store.get().queueItems[0]!);
  await expect.poll(readBoard).toEqual(['completed', 'completed']);
});

test('after a whole run only what was edited is run again, from what the stage shows', async () => {
  const nodes = [makeNode('first', 'imageToImage', shot), makeNode('second', 'imageToImage', shot)];
  draw(nodes, [makeEdge('queue.image > first.sourceImage'), makeEdge('first.image > second.sourceImage')]);
  await addPhotos('teal');
  await canvas.runs.runOrStopWorkflow();
  await canvas.runs.confirmWorkflowRun();
  await vi.waitUntil(
    () => findNode('second').status === 'done' && canvas.store.get().runnerState?.status === 'waiting',
  );
  await canvas.runs.runChangedNodes();
  expect(readMessage()).toBe('当前范围没有需要运行的节点。');

  await vi.waitUntil(() => canvas.store.get().runs.length === 1);
  canvas.editing.patchCanvasNode('second', { prompt: '阳光' });
  // The edit touches the last card alone, so the first stays up to date and its picture from the
  // run serves as the source. One picture for 8 points is added to the two of the whole run, 24 in
  // all.
  expect(['first', 'second'].map((id) => findNode(id).stale)).toEqual([false, true]);
  expect(estimateRangePoints(canvas.store.get(), 'changed')).toBe(price);
  await canvas.runs.runChangedNodes();
  expect(findNode('second')).toMatchObject({ status: 'done', stale: false });
  expect(await studio.readCharge()).toBe(3 * price);
});

test('what is put into a queue that leads nowhere waits there, also while the workflow runs', async () => {
  draw([makeNode('scene', 'imageToImage', shot)], [makeEdge('queue.image > scene.sourceImage')]);
  await addPhotos('teal');
  await leaveRunning();
  // The new queue has no edge, so its image becomes no product, even though the workflow is
  // running and would take up photos elsewhere.
  await canvas.runs.createQueueNodeFromImages(findNode('scene').resultPaths!, { x: 0, y: 0 });
  expect(readMessage()).toBe('已从 1 张图片新建队列，原来源内容保持不变。');
  expect(listStatuses()).toEqual(['completed']);

  // Stops the workflow and asks anew; the question still speaks of one image. Then a copy of the
  // first edge is hung on the new queue, the last node in the list, and the next run has a second
  // product for another 8 points.
  await canvas.runs.runOrStopWorkflow();
  await canvas.runs.runOrStopWorkflow();
  expect(canvas.store.get().runConfirmation!.images).toHaveLength(1);
  const { workflowEdges, workflowNodes } = canvas.store.get().project;
  const edge = { ...workflowEdges[0]!, id: 'new', fromNodeId: workflowNodes.at(-1)!.id };
  canvas.editing.changeProject({ workflowEdges: [...workflowEdges, edge] });
  await runWorkflow();
  expect(listStatuses()).toHaveLength(2);
  expect(await studio.readCharge()).toBe(2 * price);
});

/**
 * The id is fixed, so a canvas can take this card once. It hangs on "queue", which makes each
 * photo there cost one picture more.
 */
const addCard = (): void => addNode(makeNode('new', 'imageToImage', shot), makeEdge('queue.image > new.sourceImage'));

// The points are those for one added photo after the edit. A replaced card costs the same 8 as
// before and is asked about all the same, since consent was given for the former card and not for
// a sum.
test.each<[change: string, edit: () => void, points: number]>([
  ['a card has come', addCard, 2 * price],
  ['a card has taken the place of another', () => (canvas.stage.deleteCanvasNodes(['scene']), addCard()), price],
  ['a better quality was chosen', () => canvas.editing.patchCanvasNode('scene', { quality: 'high' }), 2 * price],
])('once %s, photos are added to a running workflow after a question, and then without', async (_, edit, points) => {
  draw([makeNode('scene', 'imageToImage', shot)], [makeEdge('queue.image > scene.sourceImage')]);
  await addPhotos('teal');
  await leaveRunning();
  edit();
  await addPhotos('red');
  expect(canvas.store.get().runConfirmation).toMatchObject({ estimatedTotalPoints: points });
  // Nothing may be under way while the question is open. Once it is confirmed, the same price
  // holds for the next photo, so gold is taken up at once: 8 points for teal and twice the new
  // price, for example 8 + 2 × 16 = 40.
  expect(studio.workflows.hasActiveWork()).toBe(false);
  await canvas.runs.confirmWorkflowRun();
  await addPhotos('gold');
  expect(canvas.store.get().runConfirmation).toBeNull();
  await vi.waitUntil(() => listStatuses().join() === 'completed,completed,completed');
  expect(await studio.readCharge()).toBe(price + 2 * points);
});

const isAsked = (): boolean => canvas.store.get().runConfirmation !== null;

test.each(['before', 'after'])(
  'photos wait for one retry, whether their question was declined or nobody saw it: left %s they are queued',
  async (moment) => {
    draw([makeNode('scene', 'imageToImage', shot)], [makeEdge('queue.image > scene.sourceImage')]);
    await addPhotos('teal');
    await leaveRunning();
    addCard();
    await addPhotos('red');
    canvas.runs.cancelWorkflowRun();
    // The real function is taken out before the spy covers it. The mock stores the photos and then
    // removes the stage, as if the user had left the canvas between the two steps; the other case
    // removes it before the photos come.
    const { enqueueCanvasImages } = canvas.bridge;
    vi.spyOn(canvas.bridge, 'enqueueCanvasImages').mockImplementationOnce(async (request) => {
      const queue = await enqueueCanvasImages(request);
      canvas.elements.stage = null;
      return queue;
    });
    if (moment === 'before') canvas.elements.stage = null;
    await addPhotos('gold');
    expect(isAsked()).toBe(false);
    await restart();
    await vi.waitUntil(() => readMessage().startsWith('有图片停着：新图片的价格还没有确认'));
    // The declined red photo and the gold one that nobody was asked about end up the same way,
    // blocked. A single retry asks for both: two photos through two cards are 4 × 8 = 32, and with
    // teal the charge is 40.
    expect(listStatuses()).toEqual(['completed', 'blocked', 'blocked']);
    await canvas.runs.retryRunnerQueueItem(findBlocked()!);
    expect(canvas.store.get().runConfirmation).toMatchObject({ estimatedTotalPoints: 4 * price });
    await canvas.runs.confirmWorkflowRun();
    await vi.waitUntil(() => listStatuses().every((status) => status === 'completed'));
    expect(await studio.readCharge()).toBe(5 * price);
  },
);

test('the question about added photos waits until nobody types, and for the end of other dialogs', async () => {
  draw([makeNode('scene', 'imageToImage', shot)], [makeEdge('queue.image > scene.sourceImage')]);
  await addPhotos('teal');
  await leaveRunning();
  addCard();
  // The card counts as being typed in, so a question would take the focus away from it. The import
  // is not awaited, because it does not end before the question has been shown.
  canvas.saving.noteTyping('new', true);
  const arrival = addPhotos('red');
  await vi.waitUntil(findBlocked);
  await delay(300);
  expect(isAsked()).toBe(false);
  // An element found around the stage makes the canvas believe that another dialog is open. The
  // typing has ended by now, so the long delay proves that this second reason is enough to hold
  // the question back.
  const findDialog = vi.spyOn(canvas.elements.stage!, 'closest').mockReturnValue({} as Element);
  canvas.saving.noteTyping('new', false);
  await delay(2500);
  expect(isAsked()).toBe(false);
  findDialog.mockRestore();
  await arrival;
  expect(isAsked()).toBe(true);
});

test('a question that waits for the end of a text keeps no stopped workflow from its start', async () => {
  draw([makeNode('scene', 'imageToImage', shot)], [makeEdge('queue.image > scene.sourceImage')]);
  await addPhotos('teal');
  await leaveRunning();
  addCard();
  canvas.saving.noteTyping('new', true);
  const arrival = addPhotos('red');
  await vi.waitUntil(findBlocked);
  // The first call stops the workflow and the second asks for a new start, although typing goes on
  // and the question about red is still held back. The price covers red through both cards and
  // teal through the new one: 3 × 8 = 24.
  await canvas.runs.runOrStopWorkflow();
  await canvas.runs.runOrStopWorkflow();
  expect(canvas.store.get()).toMatchObject({
    typedNodeId: 'new',
    runConfirmation: { estimatedTotalPoints: 3 * price },
  });
  await arrival;
});

test('a photo whose price nobody has agreed to holds up no other', async () => {
  drawTwoQueues();
  await addPhotos('teal');
  await leaveRunning();
  await canvas.runs.dropQueueNodeImages('others', [await drawPhoto('lime')]);
  await canvas.runs.confirmWorkflowRun();
  // The new card stands behind "queue", so red has a price that nobody has agreed to, and after
  // the refusal it stays blocked. The photos in "others" pass through "b" alone and have no part
  // in that.
  addCard();
  await addPhotos('red');
  canvas.runs.cancelWorkflowRun();
  const messages: string[] = [];
  const note = (): void => void messages.push(readMessage());
  onTestFinished(canvas.store.watch(({ statusMessageSerial }) => [statusMessageSerial], note));
  await canvas.runs.dropQueueNodeImages('others', [await drawPhoto('gold')]);
  await vi.waitUntil(() => readMessage().startsWith('工作流正在等待新图片。有 1 张图片未全部完成'));
  expect(messages.join()).toMatch('已开始生成其中 1 张');
  // In order of arrival these are teal, lime, red and gold. Gold was finished although red in
  // front of it is stuck.
  expect(listStatuses()).toEqual(['completed', 'completed', 'blocked', 'completed']);

  // Now navy is stopped for lack of credits. The message names navy alone as waiting; red waits
  // for consent and would not go on by topping up, so it is not listed with it.
  standIn.control.credits({ user: studio.userId, permanent: 0 });
  await canvas.runs.dropQueueNodeImages('others', [await drawPhoto('navy')]);
  await vi.waitUntil(() => listStatuses()[4] === 'blocked' && !studio.workflows.hasActiveWork());
  expect(readMessage()).toMatch(/积分余额不足.*等待处理：navy.png。$/);
  standIn.control.credits({ user: studio.userId, permanent: 10 * price });
  await canvas.runs.retryRunnerQueueItem(canvas.store.get().queueItems[4]!);
  expect(isAsked()).toBe(false);
  await vi.waitUntil(() => listStatuses()[4] === 'completed');
  expect(listStatuses()[2]).toBe('blocked');

  const charge = await studio.readCharge();
  // While the words of "b" are being typed, pink is held back, and a press on the card orders
  // nothing beside it. When the typing ends pink is made once, so the charge grows by a single
  // picture.
  canvas.saving.noteTyping('b', true);
  await canvas.runs.dropQueueNodeImages('others', [await drawPhoto('pink')]);
  await canvas.runs.runCanvasNode('b');
  canvas.saving.noteTyping('b', false);
  await vi.waitUntil(() => listStatuses()[5] === 'completed');
  expect(await studio.readCharge()).toBe(charge + price);
  expect(messages.join()).not.toMatch('工作流已停下：新图片');
});

test('a photo whose price nobody has agreed to stays as it is when it goes and comes back, and asks nothing by itself', async () => {
  draw([makeNode('scene', 'imageToImage', shot)], [makeEdge('queue.image > scene.sourceImage')]);
  await addPhotos('teal');
  await leaveRunning();
  addCard();
  await addPhotos('red');
  canvas.runs.cancelWorkflowRun();
  // Undo takes the photo out of the queue, and redo brings it back still blocked. Losing its state
  // on the way would let the running workflow order it without consent, or ask the same question
  // again unprompted.
  canvas.editing.undoCanvasChange();
  await vi.waitUntil(() => listStatuses().join() === 'completed');
  canvas.editing.redoCanvasChange();
  await vi.waitUntil(() => listStatuses().join() === 'completed,blocked');
  await canvas.runs.retryRunnerQueueItem(findBlocked()!);
  expect(canvas.store.get().runConfirmation).toMatchObject({ estimatedTotalPoints: 2 * price });
  canvas.runs.cancelWorkflowRun();
  // The workflow is stopped, so gold is only put in the queue and raises no question. The retry
  // then concerns red alone, two cards for 16 points, and gold stays pending after it.
  await canvas.runs.runOrStopWorkflow();
  await addPhotos('gold');
  expect(isAsked()).toBe(false);
  await canvas.runs.retryRunnerQueueItem(findBlocked()!);
  expect(canvas.store.get().runConfirmation).toMatchObject({ estimatedTotalPoints: 2 * price });
  await canvas.runs.confirmWorkflowRun();
  await vi.waitUntil(() => listStatuses().join() === 'completed,completed,pending');
  expect(await studio.readCharge()).toBe(3 * price);
});

test('what is deleted elsewhere stops no photo that nothing is made from', async () => {
  draw(
    [
      makeNode('others', 'imageQueue'),
      makeNode('note', 'note'),
      makeNode('all', 'collection'),
      makeNode('a', 'imageToImage', shot),
      makeNode('b', 'imageToImage', shot),
    ],
    [
      makeEdge('queue.image > a.sourceImage'),
      makeEdge('queue.image > b.sourceImage'),
      makeEdge('others.image > all.items'),
    ],
  );
  await addPhotos('teal');
  await leaveRunning();
  // Neither the note nor "b" lies on the way of the photos in "others", which lead to a collection
  // and to no card that makes anything. Gold therefore counts as completed at once and must not be
  // stopped by the deletions.
  canvas.stage.deleteCanvasNodes(['note', 'b']);
  await canvas.runs.dropQueueNodeImages('others', [await drawPhoto('gold')]);
  await expect.poll(listStatuses).toEqual(['completed', 'completed']);
});

test('photos whose canvas was closed while they were read come into no other one', async () => {
  draw([makeNode('scene', 'imageToImage', shot)], [makeEdge('queue.image > scene.sourceImage')]);
  await addPhotos('teal');
  const { id } = await canvas.bridge.duplicateCanvasProject(canvas.store.get().project.id);
  // The real import is kept for the mock to call. Before it does, the copy of the project is
  // opened, which has a queue node with the same id; the photo must not slip into that one just
  // because the name fits.
  const { importImage } = canvas.bridge;
  vi.spyOn(canvas.bridge, 'importImage').mockImplementationOnce(async (path) => {
    await canvas.projects.openInfiniteCanvasProject(id);
    return importImage(path);
  });
  await canvas.runs.dropQueueNodeImages('queue', [await drawPhoto('red')]);
  expect(readMessage()).toBe('目标图片队列已不存在，图片没有加入。');
  expect(await canvas.bridge.listCanvasQueue(id)).toEqual([]);
});

test('whoever puts photos that were made before into another queue is told how they are made there', async () => {
  drawTwoQueues();
  await addPhotos('teal');
  await leaveRunning();
  const [{ sourcePath }] = canvas.store.get().queueItems as [CanvasQueueItem];
  // The running workflow has already finished this photo, through "a". Put into "others" it would
  // have to go through "b" as well, which a product that is done does not do by itself, so the
  // message explains how to stop and run all.
  await canvas.runs.dropQueueNodeImages('others', [sourcePath]);
  expect(readMessage()).toMatch('请先选择“停止全部运行”，再选择“全部运行”');
  await canvas.runs.dropQueueNodeImages('others', [sourcePath]);
  expect(readMessage()).toMatch(/^所选图片已在“others”中，已重新勾选。.*停止全部运行/);
  // Stops the workflow and starts it anew, after which the photo has been made by both cards for
  // 16 points.
  await canvas.runs.runOrStopWorkflow();
  await leaveRunning();
  expect(await studio.readCharge()).toBe(2 * price);
  // Whoever ran everything again would pay for the same picture once more.
  addNode(makeNode('third', 'imageQueue'), makeEdge('third.image > b.sourceImage'));
  await canvas.runs.dropQueueNodeImages('third', [sourcePath]);
  expect(readMessage()).toBe('已向“third”加入 1 张图片并默认勾选。');
});

test.each([
  ['all', { scene: price, new: price }],
  ['a part', { scene: price }],
])('of what another computer has made %s of while the question was open, only the rest is made', async (_, made) => {
  draw([makeNode('scene', 'imageToImage', shot)], [makeEdge('queue.image > scene.sourceImage')]);
  await addPhotos('teal');
  await leaveRunning();
  addCard();
  await addPhotos('red');
  const { project, queueItems } = canvas.store.get();
  // Goes past the canvas, straight to the backend, with the price agreed for each card, while the
  // question is still open on this side. The first row agrees to both cards, the second to "scene"
  // alone.
  await studio.workflows.retryQueueItem(studio.userId, project.id, queueItems[1]!.id, made);
  await vi.waitUntil(() => listStatuses().join() === 'completed,completed' && !studio.workflows.hasActiveWork());
  // The answer comes late and refers to a state that is gone. It may add just what is lacking, so
  // both rows end at 8 + 16 = 24 points and no picture is paid for twice.
  await canvas.runs.confirmWorkflowRun();
  await vi.waitUntil(() => !studio.workflows.hasActiveWork());
  expect(await studio.readCharge()).toBe(3 * price);
});

test('photos that come in quick succession are asked about one after the other, without one that was stopped', async () => {
  draw([makeNode('scene', 'imageToImage', shot)], [makeEdge('queue.image > scene.sourceImage')]);
  await addPhotos('teal');
  await leaveRunning();
  // Typing in the card keeps the gray photo from being ordered, which gives time to cancel it. It
  // stays in the queue as canceled.
  canvas.saving.noteTyping('scene', true);
  await addPhotos('gray');
  await canvas.runs.cancelRunnerQueueItem(canvas.store.get().queueItems[1]!);
  canvas.saving.noteTyping('scene', false);
  addCard();
  const files = await Promise.all(['gray', 'red', 'gold'].map(drawPhoto));
  const drops = [files.slice(0, 2), files.slice(2)].map((paths) => canvas.runs.dropQueueNodeImages('queue', paths));
  // The two drops are not awaited, since each ends only with its own question. Gray is dropped
  // again along with red but was stopped by the user, so both questions name one photo through two
  // cards, 16 points, and the total is 8 + 32 = 40.
  for (const _ of drops) {
    await canvas.store.until(({ runConfirmation }) => runConfirmation !== null);
    expect(canvas.store.get().runConfirmation).toMatchObject({ estimatedTotalPoints: 2 * price });
    await canvas.runs.confirmWorkflowRun();
  }
  await vi.waitUntil(() => listStatuses().toSorted().join() === 'canceled,completed,completed,completed');
  expect(await studio.readCharge()).toBe(5 * price);
});

test('whoever confirms a higher price behind one queue has agreed to none behind another', async () => {
  drawTwoQueues();
  await addPhotos('teal');
  await leaveRunning();
  standIn.control.switch({ prices: 1.5 });
  // The new price has to reach the props first; only then can the canvas notice that it exceeds
  // what was agreed to.
  await canvas.store.get().props.onRefreshStatus();
  await addPhotos('red');
  expect(isAsked()).toBe(true);
  await canvas.runs.confirmWorkflowRun();
  // The same price was just confirmed for red, but behind the other queue. Consent is kept for
  // each card, so gold asks again, while navy goes through the card of red and asks nothing.
  await canvas.runs.dropQueueNodeImages('others', [await drawPhoto('gold')]);
  expect(isAsked()).toBe(true);
  await canvas.runs.confirmWorkflowRun();
  await addPhotos('navy');
  expect(isAsked()).toBe(false);
});

test.each(['here', 'on another computer'])(
  'a retry of what was begun %s agrees only to what it makes',
  async (place) => {
    const edges = [makeEdge('queue.image > scene.sourceImage'), makeEdge('scene.image > page.sourceImage')];
    draw([makeNode('scene', 'imageToImage', shot), makeNode('page', 'imageToImage', shot)], edges);
    await addPhotos('teal');
    // "scene" is made for 8 points and "page" behind it fails. In the second case the agreed
    // points are wiped, which is how a product looks that was started on another computer.
    for (const next of [{}, { make: 0, status: 'failed' as const }]) standIn.control.job({ next });
    await leaveRunning();
    if (place !== 'here') studio.database.writeAgreedPoints([canvas.store.get().queueItems[0]!.id], undefined);
    standIn.control.switch({ prices: 1.5 });
    await canvas.store.get().props.onRefreshStatus();
    await canvas.runs.retryRunnerQueueItem(canvas.store.get().queueItems[0]!);
    // Only "page" is missing, at the new price of 12, which brings the charge to 8 + 12 = 20. The
    // consent covers that card alone: a new photo passes both and asks for 2 × 12 = 24.
    expect(canvas.store.get().runConfirmation).toMatchObject({ estimatedTotalPoints: 1.5 * price });
    await canvas.runs.confirmWorkflowRun();
    await vi.waitUntil(() => listStatuses().join() === 'completed');
    expect(await studio.readCharge()).toBe(2.5 * price);
    await addPhotos('red');
    expect(canvas.store.get().runConfirmation).toMatchObject({ estimatedTotalPoints: 3 * price });
  },
);

test('products that lacked credits together go on with what was agreed to for each', async () => {
  draw([makeNode('scene', 'imageToImage', shot)], [makeEdge('queue.image > scene.sourceImage')]);
  await addPhotos('teal');
  await leaveRunning();
  // Red lacks credits under the consent for one card; gold comes after the second card was added
  // and is agreed to for both. The two are blocked together, each with a consent of its own.
  standIn.control.credits({ user: studio.userId, permanent: 0 });
  await addPhotos('red');
  await vi.waitUntil(() => findBlocked() && !studio.workflows.hasActiveWork());
  addCard();
  await addPhotos('gold');
  await canvas.runs.confirmWorkflowRun();
  await vi.waitUntil(() => listStatuses().join() === 'completed,blocked,blocked' && !studio.workflows.hasActiveWork());
  standIn.control.credits({ user: studio.userId, permanent: 9 * price });
  // One retry sets both going. Red is made by the first card and gold by two, so with teal there
  // are 1 + 1 + 2 = 4 pictures; making red by the new card too would go beyond what was confirmed
  // for it.
  await canvas.runs.retryRunnerQueueItem(findBlocked()!);
  await vi.waitUntil(() => listStatuses().every((status) => status === 'completed'));
  expect(await studio.readCharge()).toBe(4 * price);
});

test('a photo that is undone or deleted while the workflow runs is not made', async () => {
  draw([makeNode('scene', 'imageToImage', shot)], [makeEdge('queue.image > scene.sourceImage')]);
  await addPhotos('teal');
  await leaveRunning();
  for (const [color, takeAway] of [
    ['red', canvas.editing.undoCanvasChange],
    ['gold', () => canvas.stage.deleteCanvasNodes(['queue'])],
  ] as const) {
    // The job is held so that the photo is certain to be in the making when it disappears. The
    // first round takes it away by undo, the second by deleting the whole queue, in which the
    // finished teal photo does not count as stopped.
    standIn.control.job({ next: { hold: true } });
    await addPhotos(color);
    await vi.waitUntil(() => studio.database.listPendingImageJobs(studio.userId)[0]?.remoteJobId);
    takeAway();
    await vi.waitUntil(() => readMessage() === '已停止生成移除的 1 张图片。');
    // Letting the job go before the backend knows of the cancellation would finish the picture and
    // charge for it. After both rounds just the 8 points for teal are left.
    await vi.waitUntil(() => !studio.images.hasActiveWork()); // the backend has heard of it
    standIn.control.release();
  }
  await vi.waitUntil(() => !listStatuses().includes('running'));
  expect(await studio.readCharge()).toBe(price);
});

test('of many photos that are deleted together while the workflow runs, none is taken up in between', async () => {
  draw([makeNode('scene', 'imageToImage', shot)], [makeEdge('queue.image > scene.sourceImage')]);
  await addPhotos(...'red blue gold teal pink lime navy gray plum peru aqua coral'.split(' '));
  // Four jobs are held, as many as are under way at a time. Had the deletion gone photo by photo,
  // each freed place would be given to the next one, whose job is not held and would be made and
  // charged at once.
  for (let ordered = 0; ordered < 4; ordered += 1) standIn.control.job({ next: { hold: true } });
  await canvas.runs.runOrStopWorkflow();
  await canvas.runs.confirmWorkflowRun();
  const listOrders = () => studio.database.listPendingImageJobs(studio.userId).filter((job) => job.remoteJobId);
  await vi.waitUntil(() => listOrders().length === 4);
  canvas.stage.deleteCanvasNodes(['queue']);
  await vi.waitUntil(() => !studio.workflows.hasActiveWork());
  expect(await studio.readCharge()).toBe(0);
});

test('a photo that is taken out of its queue while it is made leaves the board', async () => {
  draw([makeNode('scene', 'imageToImage', shot)], [makeEdge('queue.image > scene.sourceImage')]);
  await addPhotos('teal', 'red');
  for (const next of [{ hold: true }, { hold: true }]) standIn.control.job({ next });
  await canvas.runs.runOrStopWorkflow();
  await canvas.runs.confirmWorkflowRun();
  const isOrdered = (): boolean => studio.database.listPendingImageJobs(studio.userId).every((job) => job.remoteJobId);
  // The test for every job is also true of an empty list, so the number of jobs is checked along
  // with it. Both orders are with the cloud when the photo is taken out.
  await vi.waitUntil(() => studio.database.listPendingImageJobs(studio.userId).length === 2 && isOrdered());
  const [teal] = findNode('queue').queueImagePaths!;
  await canvas.runs.removeQueueNodeImage('queue', teal!);
  // The item leaves the list at once, before the backend has ended its work. After the release
  // only red is finished, and the stored queue holds one item too.
  expect(listStatuses()).toEqual(['running']);
  standIn.control.release();
  await vi.waitUntil(() => !studio.workflows.hasActiveWork());
  expect(studio.database.listCanvasQueue(studio.userId, canvas.store.get().project.id)).toHaveLength(1);
  expect(await studio.readCharge()).toBe(price);
});

test('a photo that is taken out while it is made and brought back by undo is made after all', async () => {
  draw([makeNode('scene', 'imageToImage', shot)], [makeEdge('queue.image > scene.sourceImage')]);
  await addPhotos('teal', 'red');
  for (const next of [{ hold: true }, { hold: true }]) standIn.control.job({ next });
  await canvas.runs.runOrStopWorkflow();
  await canvas.runs.confirmWorkflowRun();
  const isOrdered = (): boolean => studio.database.listPendingImageJobs(studio.userId).every((job) => job.remoteJobId);
  await vi.waitUntil(() => studio.database.listPendingImageJobs(studio.userId).length === 2 && isOrdered());
  await canvas.runs.removeQueueNodeImage('queue', findNode('queue').queueImagePaths![0]!);
  // Undo follows without waiting for the cancellation, so the two can cross in the backend. The
  // photo must end up as made, and once only: both together cost 16 points.
  canvas.editing.undoCanvasChange();
  standIn.control.release();
  await vi.waitUntil(() => listStatuses().join() === 'completed,completed');
  expect(await studio.readCharge()).toBe(2 * price);

  // A finished one comes back with what it has, and costs nothing more.
  const [done] = canvas.store.get().queueItems;
  await canvas.runs.removeRunnerQueueItem(done!);
  expect(listStatuses()).toEqual(['completed']);
  canvas.editing.undoCanvasChange();
  await vi.waitUntil(() => listStatuses().join() === 'completed,completed');
  // The finished item returns under its old id and with its old run, so its pictures are found
  // again. Redo and undo go through the same once more, and the charge stays at 16.
  expect(canvas.store.get().queueItems[0]).toMatchObject({ id: done!.id, activeRunId: done!.activeRunId });
  canvas.editing.redoCanvasChange();
  await vi.waitUntil(() => listStatuses().length === 1);
  canvas.editing.undoCanvasChange();
  await vi.waitUntil(() => listStatuses().length === 2);
  await vi.waitUntil(() => !studio.workflows.hasActiveWork());
  expect(await studio.readCharge()).toBe(2 * price);
});

test('a photo that undo brings back is not made at a price that has risen meanwhile', async () => {
  draw([makeNode('scene', 'imageToImage', shot)], [makeEdge('queue.image > scene.sourceImage')]);
  await addPhotos('teal');
  standIn.control.job({ next: { hold: true } });
  await canvas.runs.runOrStopWorkflow();
  await canvas.runs.confirmWorkflowRun();
  await vi.waitUntil(() => studio.database.listPendingImageJobs(studio.userId)[0]?.remoteJobId);
  await canvas.runs.removeQueueNodeImage('queue', findNode('queue').queueImagePaths![0]!);
  // The photo was agreed to at 8 points and is taken out before its job ends. When it comes back
  // the picture costs 12, so it is blocked instead of being ordered under the old consent, and
  // nothing is charged.
  standIn.control.switch({ prices: 1.5 });
  await canvas.store.get().props.onRefreshStatus();
  canvas.editing.undoCanvasChange();
  await vi.waitUntil(() => listStatuses().join() === 'blocked');
  expect(await studio.readCharge()).toBe(0);
});

test('an import that is undone and done again while the workflow runs is made as a whole', async () => {
  draw([makeNode('scene', 'imageToImage', shot)], [makeEdge('queue.image > scene.sourceImage')]);
  await addPhotos('teal');
  await leaveRunning();
  const colors = ['red', 'gold', 'navy', 'pink', 'gray', 'lime'];
  // Six jobs are prepared to be held although four run at a time. The other two are left for the
  // orders after the redo, so that these don't finish before all seven products are listed again.
  for (const _ of colors) standIn.control.job({ next: { hold: true } });
  await addPhotos(...colors);
  await vi.waitUntil(() => listStatuses().filter((status) => status === 'running').length === 4);
  canvas.editing.undoCanvasChange();
  await vi.waitUntil(() => readMessage() === '已停止生成移除的 6 张图片。');
  canvas.editing.redoCanvasChange();
  await vi.waitUntil(() => listStatuses().length === 7);
  standIn.control.release();
  await vi.waitUntil(() => listStatuses().every((status) => status === 'completed'));
  // All six come back and are made once each. With teal that is 7 × 8 = 56 points; the four
  // interrupted orders are not charged.
  expect(await studio.readCharge()).toBe(7 * price);
});

test('an import that a run has left out is made when it comes back', async () => {
  draw([makeNode('scene', 'imageToImage', shot)], [makeEdge('queue.image > scene.sourceImage')]);
  await addPhotos('teal');
  await addPhotos('red');
  // The red photo is undone before the workflow starts, so the run knows nothing of it. Redo
  // brings it in as if it were newly added, and the waiting workflow makes it without a further
  // click.
  canvas.editing.undoCanvasChange();
  await leaveRunning();
  expect(listStatuses()).toEqual(['completed']);
  canvas.editing.redoCanvasChange();
  await vi.waitUntil(() => listStatuses().join() === 'completed,completed');
  expect(await studio.readCharge()).toBe(2 * price);
});

test('a removed result of a product comes back with undo, and takes nothing else along', async () => {
  // Tests run in Node, where there is no window; the results are shown through a file URL that
  // this global supplies. It is taken away again at the end, so that other tests don't find it.
  vi.stubGlobal('window', { lensmora: { toFileUrl: (path: string) => path } });
  onTestFinished(() => void vi.unstubAllGlobals());
  const nodes = [makeNode('first', 'imageToImage', shot), makeNode('second', 'imageToImage', shot)];
  draw(nodes, [makeEdge('queue.image > first.sourceImage'), makeEdge('first.image > second.sourceImage')]);
  await addPhotos('teal');
  await runWorkflow();
  await vi.waitUntil(() => findNode('second').outputStep);
  const made = findNode('first').resultPath;
  // With its only result removed, the first card passes nothing on, and the second counts as
  // stale. Undo gives back the same picture and clears the mark; the queue still has its photo, so
  // the import before it was not undone as well.
  await canvas.nodes.dismissCandidateOutput('first', 0);
  expect(findNode('first').candidateSet.candidates).toEqual([]);
  expect(findNode('second').stale).toBe(true);
  canvas.editing.undoCanvasChange();
  await vi.waitUntil(() => findNode('first').candidateSet.candidates.length === 1);
  expect(findNode('first').resultPath).toBe(made);
  expect(findNode('second').stale).toBe(false);
  expect(findNode('queue').queueImagePaths).toHaveLength(1);
  canvas.editing.redoCanvasChange();
  await vi.waitUntil(() => findNode('first').candidateSet.candidates.length === 0);
});

test('what another computer chooses of finished results, or makes anew, is shown', async () => {
  // An event target serves as the window, so that the announcement of received works can reach the
  // canvas. The follower is told to stop when the test ends.
  vi.stubGlobal('window', new EventTarget());
  onTestFinished(() => void vi.unstubAllGlobals());
  onTestFinished(followReceivedProjects(canvas));
  draw([makeNode('first', 'imageToImage', shot)], [makeEdge('queue.image > first.sourceImage')]);
  await addPhotos('teal');
  await runWorkflow();
  await vi.waitUntil(() => findNode('first').outputStep);
  const step = listSteps().find(({ nodeId }) => nodeId === 'first')!;
  const updatedAt = new Date().toISOString();
  // Written to the database directly, as a sync would do it, with the result dismissed and a fresh
  // time of change. The canvas learns of it through the announcement and not by reading on its
  // own.
  await studio.database.upsertCanvasRunStep({ ...step, dismissedOutputIndices: [0], updatedAt });
  announceReceivedWorks([canvas.store.get().project.id]);
  await expect.poll(() => findNode('first').candidateSet.candidates).toEqual([]);

  const [item] = canvas.store.get().queueItems;
  const [run] = canvas.store.get().runs;
  // A second run of the same product, with a step that carries another picture. The new ids and
  // the new key keep it from overwriting the first, and it becomes the valid one when the queue
  // item is pointed to it.
  await studio.database.upsertCanvasWorkflowRun({ ...run!, id: 'elsewhere' });
  const names = { id: 'new', runId: 'elsewhere', idempotencyKey: 'elsewhere' };
  await studio.database.upsertCanvasRunStep({ ...step, ...names, outputPaths: ['/new.png'] });
  await studio.database.upsertCanvasQueueItem({ ...item!, activeRunId: 'elsewhere' });
  announceReceivedWorks([canvas.store.get().project.id]);
  await expect.poll(() => findNode('first').resultPath).toBe('/new.png');
});

test('a dropped file that can’t be read is named', async () => {
  draw([], []);
  const files = ['good.png', 'bad.png'].map((name) => join(studio.folder, name));
  await sharp({ create: { width: 80, height: 80, channels: 3, background: 'teal' } }).toFile(files[0]!);
  // Has the ending of a picture but holds plain text, so it fails when it is read and not by its
  // name. The good file beside it must still be added, and the message speaks of both.
  await writeFile(files[1]!, 'no picture');
  await canvas.runs.dropQueueNodeImages('queue', files);
  expect(readMessage()).toMatch(/加入 1 张图片.*无法读取、未加入：bad\.png。/);
});

test('undoing an import keeps what was edited while it was under way', async () => {
  draw([makeNode('scene', 'imageToImage', shot)], []);
  const stop = canvas.store.watch(
    ({ statusMessage }) => [statusMessage],
    () => {
      if (!readMessage().startsWith('正在加入')) return;
      // Ends the watch before the edit is made, so the change can't call this function again. The
      // edit falls right into the import, which is recognised by its message.
      stop();
      canvas.editing.patchCanvasNode('scene', { prompt: '阳光' });
    },
  );
  await addPhotos('teal');
  expect(findNode('queue').queueImagePaths).toHaveLength(1);
  // The import began before the edit and ended after it. Undo must take back the photo alone;
  // restoring the project as it was when the import started would lose the new words.
  canvas.editing.undoCanvasChange();
  expect(findNode('queue').queueImagePaths).toBeUndefined();
  expect(findNode('scene').prompt).toBe('阳光');
});

test('what was undone leaves the queue, and a queue from before its nodes held images is taken over', async () => {
  draw([], []);
  await addPhotos('teal');
  canvas.editing.undoCanvasChange();
  await vi.waitUntil(() => listStatuses().length === 0);
  canvas.editing.redoCanvasChange();
  await vi.waitUntil(() => listStatuses().length === 1);
  // Puts an empty queue node in place of the one with the photo, which resembles a project whose
  // nodes did not hold images yet. When it is opened again, the stored queue still has the item,
  // and the node takes the image over.
  draw([], []);
  const stored = await canvas.saving.saveInfiniteCanvas();
  canvas.close();
  canvas = await openCanvas(studio);
  await canvas.projects.openInfiniteCanvasProject(stored!.id);
  await vi.waitUntil(() => canvas.store.get().queueItems.length === 1);
  expect(findNode('queue').queueImagePaths).toHaveLength(1);
});

test('an image that is unticked sits out, and one that has been run keeps its results', async () => {
  draw([makeNode('scene', 'imageToImage', shot)], [makeEdge('queue.image > scene.sourceImage')]);
  await addPhotos('teal', 'red');
  const [teal, red] = findNode('queue').queueImagePaths!;
  // An unticked photo that was not run yet leaves the list of products altogether. After the run
  // it is different: teal is unticked too, but stays in the list as completed and keeps its
  // results.
  await canvas.runs.toggleQueueNodeImage('queue', red!);
  expect(listStatuses()).toEqual(['pending']);
  await canvas.runs.runOrStopWorkflow();
  await canvas.runs.confirmWorkflowRun();
  await vi.waitUntil(() => listStatuses().join() === 'completed');
  await canvas.runs.runOrStopWorkflow();

  await canvas.runs.toggleQueueNodeImage('queue', teal!);
  await canvas.runs.toggleQueueNodeImage('queue', red!);
  expect(listStatuses()).toEqual(['completed', 'pending']);
  await canvas.runs.runOrStopWorkflow();
  // Teal is unticked and red ticked, so the question names red alone. Two single runs make one
  // picture each, 16 points together.
  expect(canvas.store.get().runConfirmation!.images).toMatchObject([{ path: red, name: 'red.png' }]);
  await canvas.runs.confirmWorkflowRun();
  await vi.waitUntil(() => listStatuses().join() === 'completed,completed');
  await vi.waitUntil(
    () => readMessage() === '本次图片已全部处理，可在“生产看板”和“个人中心”查看。工作流正在等待新图片。',
  );
  expect(await studio.readCharge()).toBe(2 * price);

  await canvas.runs.runOrStopWorkflow();
  await canvas.runs.toggleQueueNodeImage('queue', red!);
  await canvas.runs.runOrStopWorkflow();
  expect(readMessage()).toBe('请先在图片队列节点中勾选至少一张图片。');
});

test('a workflow that has run out of credits names what waits, and says nothing better before it is over', async () => {
  draw([makeNode('scene', 'imageToImage', shot)], [makeEdge('queue.image > scene.sourceImage')]);
  await addPhotos('teal', 'red', 'gold');
  standIn.control.credits({ user: studio.userId, permanent: price });
  const messages: string[] = [];
  canvas.store.watch(
    ({ statusMessageSerial }) => [statusMessageSerial],
    () => void messages.push(readMessage()),
  );
  await canvas.runs.runOrStopWorkflow();
  await canvas.runs.confirmWorkflowRun();
  await vi.waitUntil(() => listStatuses().toSorted().join() === 'blocked,completed,pending');
  // One photo is paid for, one is blocked and one was not begun. The last message names both that
  // wait; which they are depends on the order of work, so the pattern leaves the names open. No
  // word of going on may have been said in between.
  expect(messages.at(-1)).toMatch(/^工作流已停下：.*余额不足.*等待处理：\w+\.png、\w+\.png。$/);
  expect(messages).not.toContain('工作流已继续运行。');
  // Selecting the blocked product makes the card show why it stands still, although no job of it
  // has failed.
  canvas.store.set({ selectedQueueItemId: findBlocked()!.id });
  expect(findNode('scene')).toMatchObject({ status: 'failed', error: expect.stringContaining('余额不足') });

  // Takes the waiting photo out and brings it back, and then adds another. Neither sets the
  // stopped workflow going, nor may a message claim that something was started.
  await canvas.runs.removeRunnerQueueItem(canvas.store.get().queueItems.find(({ status }) => status === 'pending')!);
  canvas.editing.undoCanvasChange();
  await vi.waitUntil(() => listStatuses().length === 3 && !studio.workflows.hasActiveWork());
  await addPhotos('navy');
  expect(messages.join()).not.toMatch('已开始生成');
  await canvas.runs.removeRunnerQueueItem(canvas.store.get().queueItems.at(-1)!);

  // Cutting the length empties the very array that the watch writes to. Without credits the retry
  // is answered by the same stop; with enough for three pictures it finishes all, and no message
  // about stopping appears on the way.
  messages.length = 0;
  await canvas.runs.retryRunnerQueueItem(findBlocked()!);
  await vi.waitUntil(() => messages.length > 0 && !studio.workflows.hasActiveWork());
  expect(messages[0]).toMatch('工作流已停下');

  messages.length = 0;
  standIn.control.credits({ user: studio.userId, permanent: 3 * price });
  await canvas.runs.retryRunnerQueueItem(findBlocked()!);
  await vi.waitUntil(() => listStatuses().every((status) => status === 'completed'));
  await vi.waitUntil(() => messages.at(-1)?.startsWith('本次图片已全部处理'));
  expect(messages.join()).not.toMatch('停下');
});

/** Credits run out after the first of the products; then there are plenty. */
const runOutAndRecharge = (...colors: string[]): Promise<void> => runOutAfter(1, ...colors);

async function runOutAfter(count: number, ...colors: string[]): Promise<void> {
  draw([makeNode('scene', 'imageToImage', shot)], [makeEdge('queue.image > scene.sourceImage')]);
  await addPhotos(...colors);
  // The credits cover exactly as many pictures as asked for, so the next product is blocked and
  // the rest waits. Then they are filled up, which sets nothing going by itself: what follows in a
  // test is caused by its own actions. A finished product is shown at the end, so the card looks
  // done and not failed.
  standIn.control.credits({ user: studio.userId, permanent: count * price });
  await canvas.runs.runOrStopWorkflow();
  await canvas.runs.confirmWorkflowRun();
  await vi.waitUntil(() => findBlocked() && !studio.workflows.hasActiveWork());
  standIn.control.credits({ user: studio.userId, permanent: 99 * price });
  canvas.store.set(showProduct(canvas.store.get().queueItems.find(({ status }) => status === 'completed')!.id));
  await vi.waitUntil(() => findNode('scene').status === 'done');
}

test('what a workflow still owes after it has stopped is made by no card as well, and says how it goes on', async () => {
  await runOutAndRecharge('teal', 'red', 'gold');
  const ways = /“生产看板”中重试.*“停止全部运行”/;
  expect(readMessage()).toMatch(ways);
  canvas.store.set({ selectedNodeId: 'scene' });
  const { runCanvasNode, runReachableNodes, runChangedNodes } = canvas.runs;
  // All three ways to run cards are refused while products are owed, since making these twice
  // would be paid twice. The message is emptied before each, to be sure that it is written anew
  // and not left from the one before.
  for (const run of [() => runCanvasNode('scene'), () => runReachableNodes('from'), runChangedNodes]) {
    canvas.showCanvasMessage('');
    await run();
    expect(readMessage()).toMatch(ways);
  }
  await addPhotos('navy');
  // The retry of one product takes the others along, also navy, which was added after the stop.
  // Four photos cost 32 points.
  await canvas.runs.retryRunnerQueueItem(findBlocked()!);
  await vi.waitUntil(() => listStatuses().every((status) => status === 'completed'));
  expect(await studio.readCharge()).toBe(4 * price);
});

test.each(['has made', 'is making'])('a retry asks before it makes what a card %s by itself', async (moment) => {
  await runOutAndRecharge('teal', 'red');
  await canvas.runs.runOrStopWorkflow();
  // In one case the card has finished, in the other its job is held during the retry. The blocked
  // photo would be paid for a second time in both, so the retry asks, for 8 points.
  if (moment === 'is making') standIn.control.job({ next: { hold: true } });
  const run = canvas.runs.runCanvasNode('scene');
  if (moment === 'has made') await run;
  await canvas.runs.retryRunnerQueueItem(findBlocked()!);
  expect(canvas.store.get().runConfirmation).toMatchObject({ estimatedTotalPoints: price, isRetry: true });
  standIn.control.release();
  await run;
  // One picture comes from the workflow and two from the card, 3 × 8. The question is left open,
  // so the retry adds nothing.
  expect(await studio.readCharge()).toBe(3 * price);
});

test('whoever is asked about a stopped product reads the price of all that wait for it, too', async () => {
  draw([makeNode('scene', 'imageToImage', shot)], [makeEdge('queue.image > scene.sourceImage')]);
  await addPhotos('teal');
  await leaveRunning();
  standIn.control.job({ next: { hold: true } });
  // The card is under way by itself, which is why the retry asks at all. Its order went out before
  // the credits were set to zero.
  const run = canvas.runs.runCanvasNode('scene');
  await vi.waitUntil(() => studio.database.listPendingImageJobs(studio.userId)[0]?.remoteJobId);
  standIn.control.credits({ user: studio.userId, permanent: 0 });
  await addPhotos('red', 'gold', 'navy');
  await vi.waitUntil(() => findBlocked() && !studio.workflows.hasActiveWork());
  await canvas.runs.retryRunnerQueueItem(findBlocked()!);
  // One photo is blocked and two wait behind it; confirming sets all three going, so the question
  // has to name 24 points and not 8. In the end 1 picture of the run, 1 of the card and these 3
  // are paid for.
  expect(canvas.store.get().runConfirmation).toMatchObject({ estimatedTotalPoints: 3 * price });
  standIn.control.credits({ user: studio.userId, permanent: 9 * price });
  await canvas.runs.confirmWorkflowRun();
  await vi.waitUntil(() => listStatuses().every((status) => status === 'completed'));
  standIn.control.release();
  await run;
  expect(await studio.readCharge()).toBe(5 * price);
});

test('a retry leaves out what has stopped and was unticked since, and goes on with those that wait for it', async () => {
  await runOutAndRecharge('teal', 'red', 'gold', 'navy', 'pink', 'gray');
  const { id, sourcePath } = findBlocked()!;
  const toggle = (): Promise<void> => canvas.runs.toggleQueueNodeImage('queue', sourcePath);
  // Off, on and off again. Ticking a stopped photo may not start it by the way, although the
  // credits would suffice now, so the charge is still that of the first picture.
  await toggle();
  await toggle();
  await toggle();
  expect(await studio.readCharge()).toBe(price);
  await canvas.runs.retryRunnerQueueItem(findBlocked()!);
  await vi.waitUntil(() => listStatuses().filter((status) => status === 'completed').length === 5);
  // The photo that was unticked last ends as canceled, while the four others that were owed are
  // made. With the first one that gives 5 × 8 = 40 points.
  expect(canvas.store.get().queueItems.find((item) => item.id === id)?.status).toBe('canceled');
  expect(await studio.readCharge()).toBe(5 * price);
});

test.each(['completed', 'blocked'])(
  'a card is free again once all that has stopped is unticked, and costs what it names, while the %s product is shown',
  async (shown) => {
    await runOutAfter(2, 'teal', 'red', 'gold');
    canvas.store.set(showProduct(canvas.store.get().queueItems.find(({ status }) => status === shown)!.id));
    // Two photos are made and the third, now unticked, was the only one owed. Nothing stands in
    // the way of the card any more, and it names two photos for 16 points, no matter whether a
    // finished product or the stopped one is in view.
    await canvas.runs.toggleQueueNodeImage('queue', findBlocked()!.sourcePath);
    canvas.store.set({ selectedNodeId: 'scene' });
    expect(estimateRangePoints(canvas.store.get(), 'from')).toBe(2 * price);
    expect(deriveNodeOrders(canvas.store.get()).get('scene')).toMatchObject({ requestCount: 2, points: 2 * price });
    await canvas.runs.runCanvasNode('scene');
    expect(await studio.readCharge()).toBe(4 * price);
  },
);

test('a retry keeps the places of products whose card is missing, until another one has followed', async () => {
  drawTwoQueues();
  await addPhotos('teal');
  await canvas.runs.dropQueueNodeImages('others', await Promise.all(['red', 'gold', 'navy', 'pink'].map(drawPhoto)));
  standIn.control.credits({ user: studio.userId, permanent: 0 });
  await canvas.runs.runOrStopWorkflow();
  await canvas.runs.confirmWorkflowRun();
  await vi.waitUntil(() => findBlocked() && !studio.workflows.hasActiveWork());
  standIn.control.credits({ user: studio.userId, permanent: 9 * price });
  // Four of the five photos lose their only card after the stop. The retry goes on with teal and
  // says how many have nothing to make them; the held job keeps the run from ending before that
  // message is read.
  canvas.stage.deleteCanvasNodes(['b']);
  standIn.control.job({ next: { hold: true } });
  await canvas.runs.retryRunnerQueueItem(findBlocked()!);
  expect(readMessage()).toMatch('4 张图片缺少生成节点');
  standIn.control.release();
  await vi.waitUntil(() => listStatuses().join() === 'completed,canceled,canceled,canceled,canceled');
  // A card with another id takes the place of the deleted one. The canceled photos have kept their
  // places in the list, so the second one can be retried and asks for its 8 points.
  addNode(makeNode('c', 'imageToImage', shot), makeEdge('others.image > c.sourceImage'));
  await canvas.runs.retryRunnerQueueItem(canvas.store.get().queueItems[1]!);
  expect(canvas.store.get().runConfirmation).toMatchObject({ estimatedTotalPoints: price });
  await canvas.runs.confirmWorkflowRun();
  await vi.waitUntil(() => listStatuses()[1] === 'completed');
  expect(await studio.readCharge()).toBe(2 * price);
});

test('a retry asks before it makes anew what waiting products have, and changes nothing when it is declined', async () => {
  draw(
    [makeNode('first', 'imageToImage', shot), makeNode('second', 'imageToImage', shot)],
    [makeEdge('queue.image > first.sourceImage'), makeEdge('first.image > second.sourceImage')],
  );
  await addPhotos('teal', 'red', 'gold');
  standIn.control.credits({ user: studio.userId, permanent: 2 * price });
  await canvas.runs.runOrStopWorkflow();
  await canvas.runs.confirmWorkflowRun();
  await vi.waitUntil(() => findBlocked() && !studio.workflows.hasActiveWork());
  canvas.editing.patchCanvasNode('first', { prompt: '雪地' });
  standIn.control.credits({ user: studio.userId, permanent: 9 * price });
  await canvas.runs.retryRunnerQueueItem(findBlocked()!);
  // The credits were enough for two pictures. The new words in front make these useless, so all
  // three photos need both cards again, 6 × 8 = 48, which is more than what was missing.
  expect(canvas.store.get().runConfirmation).toMatchObject({ estimatedTotalPoints: 6 * price, isRetry: true });
  canvas.runs.cancelWorkflowRun();

  await canvas.runs.toggleQueueNodeImage('queue', findBlocked()!.sourcePath);
  await canvas.runs.retryRunnerQueueItem(findBlocked()!);
  // With the blocked photo unticked, two photos through two cards are left, 32 points.
  expect(canvas.store.get().runConfirmation).toMatchObject({ estimatedTotalPoints: 4 * price });
  canvas.runs.cancelWorkflowRun();
  // Declining must leave no trace in the backend. Resuming the user's work, as at the start of the
  // app, finds nothing that it would be allowed to order.
  await studio.workflows.resumeForUser(studio.userId);
  expect(studio.workflows.hasActiveWork()).toBe(false);

  await canvas.runs.retryRunnerQueueItem(findBlocked()!);
  await canvas.runs.confirmWorkflowRun();
  await vi.waitUntil(() => listStatuses().toSorted().join() === 'canceled,completed,completed');
  expect(await studio.readCharge()).toBe(6 * price);
});

test('what has stopped and was taken back is neither owed nor made', async () => {
  draw([makeNode('scene', 'imageToImage', shot)], [makeEdge('queue.image > scene.sourceImage')]);
  await addPhotos('teal');
  await leaveRunning();
  standIn.control.credits({ user: studio.userId, permanent: 0 });
  await addPhotos('red');
  await vi.waitUntil(() => findBlocked() && !studio.workflows.hasActiveWork());
  standIn.control.credits({ user: studio.userId, permanent: 9 * price });
  canvas.editing.undoCanvasChange();
  // Right after the undo the item can still be found as blocked, and a retry is asked of it. It is
  // no longer wanted, so nothing is ordered; the card is free as well and makes one picture for
  // teal.
  await canvas.runs.retryRunnerQueueItem(findBlocked()!);
  expect(await studio.readCharge()).toBe(price);
  canvas.store.set(showProduct(canvas.store.get().queueItems[0]!.id));
  await canvas.runs.runCanvasNode('scene');
  expect(await studio.readCharge()).toBe(2 * price);
  canvas.editing.redoCanvasChange();
  // Redo brings the photo back as something owed, and now the same retry makes it: 8 for the run,
  // 8 for the card and 8 for this one.
  await canvas.runs.retryRunnerQueueItem(findBlocked()!);
  await vi.waitUntil(() => listStatuses().join() === 'completed,completed');
  expect(await studio.readCharge()).toBe(3 * price);
});

test('a retry of a stopped product that lacks nothing any more goes on with those that wait for it', async () => {
  drawTwoQueues();
  await addPhotos('teal');
  await canvas.runs.dropQueueNodeImages('others', [await drawPhoto('red')]);
  standIn.control.credits({ user: studio.userId, permanent: 0 });
  await canvas.runs.runOrStopWorkflow();
  await canvas.runs.confirmWorkflowRun();
  await vi.waitUntil(() => findBlocked() && !studio.workflows.hasActiveWork());
  standIn.control.credits({ user: studio.userId, permanent: 2 * price });
  // Which of the two photos is stopped first is not fixed, so the card behind it is found through
  // the name of the file.
  const [own, other] = findBlocked()!.displayName === 'teal.png' ? ['a', 'b'] : ['b', 'a'];
  // Two deletions are two steps. The undo further down takes back the later one alone, so the
  // waiting photo has its card again while the stopped one still lacks nothing to be made.
  canvas.stage.deleteCanvasNodes([own]);
  canvas.stage.deleteCanvasNodes([other]);
  await canvas.runs.retryRunnerQueueItem(findBlocked()!);
  expect(readMessage()).toBe('没有需要重新生成的内容。');
  canvas.editing.undoCanvasChange();
  // The retry is asked of the product without a card, yet it must wake the other that waits behind
  // it. One picture is made.
  await canvas.runs.retryRunnerQueueItem(findBlocked()!);
  await vi.waitUntil(() => findNode(other).status === 'done');
  expect(await studio.readCharge()).toBe(price);
});

test('products that lacked credits or a line are made as the workflow says when they are ordered', async () => {
  draw([makeNode('scene', 'imageToImage', shot)], [makeEdge('queue.image > scene.sourceImage')]);
  await addPhotos('teal', 'red', 'gold', 'navy');
  standIn.control.credits({ user: studio.userId, permanent: price });
  await canvas.runs.runOrStopWorkflow();
  await canvas.runs.confirmWorkflowRun();
  await vi.waitUntil(() => findBlocked() && !studio.workflows.hasActiveWork());
  canvas.editing.patchCanvasNode('scene', { prompt: '阳光' });
  await canvas.saving.saveInfiniteCanvas({ silent: true });
  standIn.control.credits({ user: studio.userId, permanent: 4 * price });
  // The upload fails from here on, so the retried products are taken up but can't be ordered. The
  // blockedReason shows that the runner has met the broken line.
  studio.meddle((path, send) =>
    path.startsWith('/api/generation/input-assets') ? Promise.reject(new TypeError('fetch failed')) : send(),
  );
  await canvas.runs.retryRunnerQueueItem(findBlocked()!);
  await canvas.store.until(({ runnerState }) => Boolean(runnerState?.blockedReason));
  // The words change a second time while the products wait for the line. All three are made from
  // this last wording, as saved when they were ordered, and not from the one that held at the
  // retry.
  canvas.editing.patchCanvasNode('scene', { prompt: '雪地' });
  await canvas.saving.saveInfiniteCanvas({ silent: true });
  studio.meddle((_path, send) => send());
  await vi.waitUntil(() => listStatuses().every((status) => status === 'completed'));
  const prompts = studio.database
    .listJobs(studio.userId)
    .map(({ request }) => 'productBrief' in request && request.productBrief);
  expect(prompts).toEqual(['雪地', '雪地', '雪地', shot.prompt]);
});

test('products that wait keep the price that was confirmed, and are not ordered at a higher one', async () => {
  const film = { providerId: 'aliyun', modelId: 'happyhorse-1.1-i2v', resolution: '720p', durationSeconds: 5 };
  const lite = { providerId: 'volcano', modelId: 'doubao-seedream-5-lite', prompt: '阳光' };
  draw(
    [makeNode('scene', 'imageToImage', shot), makeNode('light', 'imageToImage', lite), makeNode('film', 'video', film)],
    ['scene', 'light', 'film'].map((id) => makeEdge(`queue.image > ${id}.sourceImage`)),
  );
  // One product costs 8 for the picture, 4 for the light one and 40 for the film, 52 points in
  // all.
  const points = price + 4 + 40;
  await addPhotos('teal', 'red', 'gold', 'navy', 'pink', 'gray');
  for (let count = 0; count < 12; count += 1) standIn.control.job({ next: { hold: true } });
  await canvas.runs.runOrStopWorkflow();
  await canvas.runs.confirmWorkflowRun();
  // Twelve orders are four products through three cards. The other two of the six photos have not
  // begun, and the test is about their price.
  await vi.waitUntil(() => studio.database.listJobs(studio.userId).filter((job) => job.remoteJobId).length === 12);

  canvas.editing.patchCanvasNode('scene', { outputCount: 4 });
  const { stepsByRunId, queueItems, project } = canvas.store.get();
  const facts = { queueItems, stepsByRunId, nodes: project.workflowNodes, selectedRunIdByQueueItemId: {} };
  // Asking for four pictures would cost 32 on the card now. The last row belongs to a waiting
  // product, whose cell must go on naming the 8 points that were confirmed for it.
  const waiting = buildProductionBoardRows({ ...facts, estimatedPointsByNodeId: { scene: 4 * price } }).at(-1)!;
  expect(waiting.cells.find(({ nodeId }) => nodeId === 'scene')).toMatchObject({ estimatedPoints: price });
  canvas.editing.undoCanvasChange();

  standIn.control.switch({ prices: 1.5 });
  standIn.control.release();
  // The four products under way are finished for 4 × 52 = 208 points. The two that begin after the
  // rise would cost 78 each and are blocked with both prices named.
  await vi.waitUntil(() => listStatuses().filter((status) => status === 'blocked').length === 2);
  expect(findBlocked()!.error).toMatch(/^价格已从 \d+积分涨到 \d+积分/);
  expect(await studio.readCharge()).toBe(4 * points);

  // The question is worked out from the prices in the props, so the retry waits until these have
  // been renewed. It then names 2 × 78 = 156 points.
  await vi.waitUntil(() => canvas.store.get().props.managedImageModels[0]!.pointsByQuality.standard !== price);
  await canvas.runs.retryRunnerQueueItem(findBlocked()!);
  expect(canvas.store.get().runConfirmation).toMatchObject({ estimatedTotalPoints: 2 * 1.5 * points });
  await canvas.runs.confirmWorkflowRun();
  await vi.waitUntil(() => listStatuses().every((status) => status === 'completed'));
  expect(await studio.readCharge()).toBe(4 * points + 2 * 1.5 * points);
});

test('the board says of what the cloud refuses for now that it waits', async () => {
  draw([makeNode('scene', 'imageToImage', shot)], [makeEdge('queue.image > scene.sourceImage')]);
  await addPhotos('teal');
  standIn.control.rule({ match: { path: '/api/generation/image-jobs' }, times: 1000, action: { status: 503 } });
  await canvas.runs.runOrStopWorkflow();
  await canvas.runs.confirmWorkflowRun();
  const listShown = (): string[] =>
    Object.values(deriveShownRuns(canvas.store.get()).stepsByRunId).flatMap((steps) =>
      steps.map((step) => step.status),
    );
  const isHeldUp = (): boolean => {
    const { runnerState, stepsByRunId } = canvas.store.get();
    const [step] = Object.values(stepsByRunId).flat();
    // The step itself is stored as running, because the runner keeps trying. The board must say
    // pending instead, since the cloud has not accepted anything yet.
    return runnerState?.blockedReason !== undefined && step?.status === 'running';
  };
  await vi.waitUntil(isHeldUp);
  expect(listShown()).toEqual(['pending']);
  expect(canvas.store.get().runnerState?.status).toBe('running');
  // The refusals end, and the product goes through without a retry by the user.
  standIn.control.reset();
  await vi.waitUntil(() => listShown().join() === 'completed');
});

test('a workflow is told to be stopped when it stops, not whenever it is opened', async () => {
  draw([makeNode('scene', 'imageToImage', shot)], [makeEdge('queue.image > scene.sourceImage')]);
  await addPhotos('teal');
  standIn.control.credits({ user: studio.userId, permanent: 0 });
  await canvas.runs.runOrStopWorkflow();
  await canvas.runs.confirmWorkflowRun();
  await vi.waitUntil(() => readMessage().startsWith('工作流已停下'));
  await canvas.runs.runOrStopWorkflow();
  const { id } = canvas.store.get().project;
  canvas.close();

  canvas = await openCanvas(studio);
  // The messages are collected before the project is opened, and judged only after queue and
  // runner state have arrived. The product is still blocked, but stopping happened in the former
  // session and is no news now.
  const messages: string[] = [];
  canvas.store.watch(
    ({ statusMessageSerial }) => [statusMessageSerial],
    () => void messages.push(readMessage()),
  );
  await canvas.projects.openInfiniteCanvasProject(id);
  await vi.waitUntil(() => listStatuses().length === 1 && canvas.store.get().runnerState);
  expect(messages.join()).not.toMatch('工作流已停下');
});

/** What each picture was made from, as the works know it. */
const listBriefs = (): string[] =>
  studio.database
    .listAllStoredJobs(studio.userId)
    .map(({ request }) => String('productBrief' in request && request.productBrief))
    .toSorted();

test('a correction counts for all that has not begun, and a deleted card is made no more', async () => {
  // Starts the saving by itself, which runs until the test ends. The runner works from the stored
  // project, so the test waits until nothing is unsaved before the held jobs go on.
  onTestFinished(canvas.saving.start());
  draw(
    [makeNode('first', 'imageToImage', shot), makeNode('second', 'imageToImage', { ...shot, prompt: '阳光' })],
    [makeEdge('queue.image > first.sourceImage'), makeEdge('first.image > second.sourceImage')],
  );
  await addPhotos('teal', 'red', 'gold', 'navy', 'pink', 'gray');
  for (let count = 0; count < 4; count += 1) standIn.control.job({ next: { hold: true } });
  await canvas.runs.runOrStopWorkflow();
  await canvas.runs.confirmWorkflowRun();
  await vi.waitUntil(() => studio.database.listJobs(studio.userId).filter((job) => job.remoteJobId).length === 4);
  canvas.editing.patchCanvasNode('first', { prompt: '雪地' });
  canvas.stage.deleteCanvasNodes(['second']);
  await vi.waitUntil(() => !canvas.store.get().dirty);
  standIn.control.release();
  await vi.waitUntil(() => listStatuses().every((status) => status === 'completed'));
  // Four products had begun and keep what they were started with, both the old words and the
  // deleted second card. The two others get the corrected words and only the first card: 4 + 4 + 2
  // pictures.
  expect(listBriefs()).toEqual([...Array(4).fill('木桌上'), ...Array(4).fill('阳光'), '雪地', '雪地']);
});

test('products whose card has got a text before it meanwhile wait until its price is confirmed', async () => {
  onTestFinished(canvas.saving.start());
  draw(
    [makeNode('scene', 'imageToImage', shot), makeNode('page', 'detailPage')],
    [makeEdge('queue.image > scene.sourceImage')],
  );
  await addPhotos('teal', 'red', 'gold', 'navy', 'pink', 'gray');
  for (let count = 0; count < 4; count += 1) standIn.control.job({ next: { hold: true } });
  await canvas.runs.runOrStopWorkflow();
  await canvas.runs.confirmWorkflowRun();
  await vi.waitUntil(() => studio.database.listJobs(studio.userId).filter((job) => job.remoteJobId).length === 4);
  // The text card is hung between the queue and the card, so products that begin later would have
  // to pay for it as well. The detail page is connected to nothing and plays no part in the price.
  const edges = [makeEdge('queue.image > text.sourceImage'), makeEdge('text.prompt > scene.prompt')];
  addNode(makeNode('text', 'promptExtract', { prompt: '写一句' }), ...edges);
  await vi.waitUntil(() => !canvas.store.get().dirty);
  standIn.control.release();
  await vi.waitUntil(() => listStatuses().filter((status) => status === 'blocked').length === 2);
  expect(findBlocked()!.error).toContain('“text”的价格还没有确认');
  await vi.waitUntil(() => !studio.workflows.hasActiveWork());
  // The four that had begun are finished for 32 points without the text. The two others are
  // blocked until the price with the text was confirmed, and exactly this price is then added.
  expect(await studio.readCharge()).toBe(4 * price);
  await canvas.runs.retryRunnerQueueItem(findBlocked()!);
  const { estimatedTotalPoints } = canvas.store.get().runConfirmation!;
  await canvas.runs.confirmWorkflowRun();
  await vi.waitUntil(() => listStatuses().every((status) => status === 'completed'));
  expect(await studio.readCharge()).toBe(4 * price + estimatedTotalPoints);
});

test('products whose only card is deleted before they begin are not finished', async () => {
  onTestFinished(canvas.saving.start());
  draw([makeNode('scene', 'imageToImage', shot)], [makeEdge('queue.image > scene.sourceImage')]);
  await addPhotos('teal', 'red', 'gold', 'navy', 'pink');
  for (let count = 0; count < 4; count += 1) standIn.control.job({ next: { hold: true } });
  await canvas.runs.runOrStopWorkflow();
  await canvas.runs.confirmWorkflowRun();
  await vi.waitUntil(() => studio.database.listJobs(studio.userId).filter((job) => job.remoteJobId).length === 4);
  canvas.stage.deleteCanvasNodes(['scene']);
  await vi.waitUntil(() => !canvas.store.get().dirty);
  standIn.control.release();
  // The fifth photo had not begun and now has no card at all. With nothing to do it could pass for
  // completed, but it has no picture, so it is blocked and says that no node is left for it.
  await expect.poll(() => listStatuses().toSorted()).toEqual(['blocked', ...Array<string>(4).fill('completed')]);
  expect(findBlocked()?.error).toMatch('已没有要为它生成的节点');
  // The new card gives it something to be made by; after the retry and its confirmation five
  // pictures are paid for.
  addCard();
  await canvas.runs.retryRunnerQueueItem(findBlocked()!);
  await canvas.runs.confirmWorkflowRun();
  await vi.waitUntil(() => listStatuses().every((status) => status === 'completed'));
  expect(await studio.readCharge()).toBe(5 * price);
});

test('products that waited for credits are not finished while their only card is replaced', async () => {
  draw([makeNode('scene', 'imageToImage', shot)], [makeEdge('queue.image > scene.sourceImage')]);
  await addPhotos('teal', 'red', 'gold');
  standIn.control.credits({ user: studio.userId, permanent: 0 });
  await canvas.runs.runOrStopWorkflow();
  await canvas.runs.confirmWorkflowRun();
  await vi.waitUntil(() => findBlocked() && !studio.workflows.hasActiveWork());
  standIn.control.credits({ user: studio.userId, permanent: 9 * price });
  // Removes the stopped photo itself, so that two waiting ones remain, and then the only card.
  // Resuming must turn these two into blocked ones and not tick them off as finished.
  await canvas.runs.removeQueueNodeImage('queue', findBlocked()!.sourcePath);
  canvas.stage.deleteCanvasNodes(['scene']);
  await canvas.saving.saveInfiniteCanvas({ silent: true });
  await studio.workflows.resumeForUser(studio.userId);
  await expect.poll(listStatuses).toEqual(['blocked', 'blocked']);
  addCard();
  await canvas.runs.retryRunnerQueueItem(findBlocked()!);
  await canvas.runs.confirmWorkflowRun();
  await vi.waitUntil(() => listStatuses().join() === 'completed,completed');
  expect(await studio.readCharge()).toBe(2 * price);
});

test('what was ordered before a text came comes after the death of the app', async () => {
  draw([makeNode('scene', 'imageToImage', shot)], [makeEdge('queue.image > scene.sourceImage')]);
  await addPhotos('teal');
  standIn.control.job({ next: { hold: true } });
  await canvas.runs.runOrStopWorkflow();
  await canvas.runs.confirmWorkflowRun();
  await vi.waitUntil(() => studio.database.listJobs(studio.userId)[0]?.remoteJobId);
  // The text is put in front while the picture is already ordered, and the change is stored. Then
  // the app dies with the order still open.
  addNode(makeNode('text', 'promptExtract', { prompt: '写一句' }), makeEdge('text.prompt > scene.prompt'));
  await canvas.saving.saveInfiniteCanvas({ silent: true });
  studio.die();
  standIn.control.release();
  await restart();
  await studio.workflows.resumeForUser(studio.userId);
  await vi.waitUntil(() => listStatuses().join() === 'completed');
  // The resumed run recognises the order from before the change and takes its picture. Starting
  // over with the text would cost more than these 8 points.
  expect(await studio.readCharge()).toBe(price);
});

test('half a sentence is never ordered, not even after the death of the app', async () => {
  const card = (prompt: string) => ({ ...shot, prompt });
  draw(
    [makeNode('scene', 'imageToImage', card('木桌上')), makeNode('other', 'imageToImage', card('阳光'))],
    [makeEdge('queue.image > scene.sourceImage'), makeEdge('others.image > other.sourceImage')],
  );
  const { workflowNodes } = canvas.store.get().project;
  // The second queue is added after the edge that names it, because draw only makes the first one.
  canvas.editing.changeProject({ workflowNodes: [...workflowNodes, makeNode('others', 'imageQueue')] });
  await addPhotos('teal');
  await leaveRunning();
  // From here the words of "scene" count as unfinished. Red has to wait for them and stays
  // pending, while gold goes through the other card undisturbed. Once the typing ends, the full
  // wording is used, and the half one appears in no job.
  canvas.saving.noteTyping('scene', true);
  canvas.editing.patchCanvasNode('scene', { prompt: '雪' });
  await addPhotos('red');
  await canvas.runs.dropQueueNodeImages('others', [await drawPhoto('gold')]);
  await vi.waitUntil(() => listStatuses().join() === 'completed,pending,completed');
  canvas.editing.patchCanvasNode('scene', { prompt: '雪地' });
  canvas.saving.noteTyping('scene', false);
  await vi.waitUntil(() => listStatuses().every((status) => status === 'completed'));
  expect(listBriefs()).toEqual(['木桌上', '阳光', '雪地'].toSorted());

  canvas.saving.noteTyping('scene', true);
  canvas.editing.patchCanvasNode('scene', { prompt: '海' });
  await addPhotos('navy');
  // The app dies in the middle of a word, and that is what was stored. After the restart nobody is
  // typing any more, yet navy must not be ordered with it; it stays pending, and the message says
  // that it was not started on this machine.
  studio.die();
  await restart();
  await studio.workflows.resumeForUser(studio.userId);
  await vi.waitUntil(() => !studio.workflows.hasActiveWork());
  await vi.waitUntil(() => listStatuses().at(-1) === 'pending');
  expect(readMessage()).toContain('另有 1 张图片尚未在本机启动');
  const { id } = canvas.store.get().project;
  canvas.close();
  canvas = await openCanvas(studio);
  const messages: string[] = [];
  canvas.store.watch(
    ({ statusMessage }) => [statusMessage],
    () => void messages.push(readMessage()),
  );
  await canvas.projects.openInfiniteCanvasProject(id);
  await vi.waitUntil(() => messages.some((text) => /仍在等待新图片.*另有 1 张/.test(text)));
  // Teal, red and gold are paid for and navy is not, also after the project was opened once more.
  expect(await studio.readCharge()).toBe(3 * price);
});

test('however many runs have followed, a product keeps the newer picture that its card has made', async () => {
  draw([makeNode('scene', 'imageToImage', shot)], [makeEdge('queue.image > scene.sourceImage')]);
  await addPhotos('teal');
  await runWorkflow();
  canvas.editing.patchCanvasNode('scene', { prompt: '雪地' });
  await canvas.runs.runCanvasNode('scene');
  const { resultPath } = findNode('scene');
  const { id: projectId, workflowNodes: nodes, workflowEdges: edges } = canvas.store.get().project;
  const [run] = canvas.store.get().runs;
  // Fifty runs of another product, dated 2027 to 2076, push the real one far down any list that is
  // sorted by time. They carry the present cards, so they look like later runs of the same
  // workflow.
  for (let day = 10; day < 60; day += 1) {
    const createdAt = `20${day + 17}-01-01T00:00:00.000Z`;
    const workflowSnapshot = { ...run!.workflowSnapshot, nodes, edges };
    await studio.database.upsertCanvasWorkflowRun({
      ...run!,
      id: `run-${day}`,
      queueItemId: 'gone',
      workflowSnapshot,
      createdAt,
    });
  }
  canvas.close();
  canvas = await openCanvas(studio);
  await canvas.projects.openInfiniteCanvasProject(projectId);
  for (const canvasViewMode of ['workflow', 'production'] as const) {
    canvas.store.set({ canvasViewMode });
    // With the real one there are 51 runs. In both views the card must still show its own newer
    // picture and not count as stale.
    await vi.waitUntil(() => canvas.store.get().runs.length === 51);
    expect(findNode('scene')).toMatchObject({ resultPath, status: 'done', stale: false });
  }
});

test('products that their card has made anew are not ordered again beside new ones', async () => {
  draw([makeNode('scene', 'imageToImage', shot)], [makeEdge('queue.image > scene.sourceImage')]);
  await addPhotos('teal', 'red');
  await runWorkflow();
  canvas.editing.patchCanvasNode('scene', { prompt: '雪地' });
  await canvas.runs.runCanvasNode('scene');
  await addPhotos('gold', 'navy');
  await canvas.runs.runOrStopWorkflow();
  // Teal and red have a picture for the present words, made by the card and not by the run. They
  // count as finished, and only the two new photos are to be paid for.
  expect(canvas.store.get().runConfirmation).toMatchObject({ estimatedTotalPoints: 2 * price, finishedCount: 2 });
});

test('a confirmation counts the photos that are still on their way', async () => {
  draw([makeNode('scene', 'imageToImage', shot)], [makeEdge('queue.image > scene.sourceImage')]);
  await addPhotos('teal');
  canvas.picked.splice(0, Infinity, await drawPhoto('red'), await drawPhoto('gold'));
  // The import is started and not awaited, so the question is asked while two photos are still
  // being read. It must wait for them: three photos make 24 points, not 8.
  const arrival = canvas.runs.importQueueNodeImages('queue');
  await canvas.runs.runOrStopWorkflow();
  expect(canvas.store.get().runConfirmation).toMatchObject({ estimatedTotalPoints: 3 * price });
  await arrival;
});

test('a card behind a text works on the products that the text is about, alone as in a run of all', async () => {
  const text = makeNode('text', 'promptExtract', { prompt: '写一句文案' });
  draw(
    [text, makeNode('scene', 'imageToImage', shot)],
    [makeEdge('queue.image > text.image'), makeEdge('text.prompt > scene.prompt', 'prompt')],
  );
  await addPhotos('teal', 'red');
  expect(deriveNodeOrders(canvas.store.get()).get('scene')).toMatchObject({ requestCount: 2, points: 2 * price });
  await canvas.runs.runCanvasNode('scene');
  expect(findNode('scene')).toMatchObject({ status: 'done' });
  expect(await studio.readCharge()).toBe(2 * price);
});

test('mending a card leaves cards alone that have nothing to do with it', async () => {
  draw([makeNode('scene', 'imageToImage', shot)], [makeEdge('queue.image > scene.sourceImage')]);
  await addPhotos('teal');
  standIn.control.job({ next: { make: 0, status: 'failed' } });
  await canvas.runs.runOrStopWorkflow();
  await canvas.runs.confirmWorkflowRun();
  await vi.waitUntil(() => listStatuses().join() === 'failed');
  await canvas.runs.runOrStopWorkflow();
  const { workflowNodes } = canvas.store.get().project;
  // The new card has no edge and so belongs to no product. The price of mending stays at one
  // picture, and the product is completed without it.
  canvas.editing.changeProject({ workflowNodes: [...workflowNodes, makeNode('loose', 'imageToImage', shot)] });
  await vi.waitUntil(() => findNode('scene').status === 'failed');
  expect(deriveNodeOrders(canvas.store.get()).get('scene')).toMatchObject({ mendingPoints: price });
  await canvas.runs.runCanvasNode('scene');
  expect(listStatuses()).toEqual(['completed']);
  expect(await studio.readCharge()).toBe(price);
});

/** The card "failing" fails for one of the products, which is shown then. */
async function runWorkflowWithFailure(): Promise<void> {
  const { workflowSettings } = canvas.store.get().project;
  // With one card at a time, the jobs prepared by the caller meet the cards in a known order. The
  // caller has to draw a card with the id "failing" and let its job fail. The hurt product is then
  // shown, because ranges mend what is in view.
  canvas.editing.changeProject({ workflowSettings: { ...workflowSettings, maxParallelNodes: 1 } });
  await leaveRunning();
  canvas.store.set(showProduct(canvas.store.get().queueItems.find(({ status }) => status !== 'completed')!.id));
  await vi.waitUntil(() => findNode('failing').status === 'failed');
}

/** Confirms what it asks on the way. */
async function runRange(range: RunRange): Promise<{ named: number | null; charged: number }> {
  const [named, charge] = [estimateRangePoints(canvas.store.get(), range), await studio.readCharge()];
  const run = range === 'changed' ? canvas.runs.runChangedNodes() : canvas.runs.runReachableNodes(range);
  // The range may ask first or go straight ahead, so the race ends with whichever comes first.
  // Afterwards both the price named before and the points really charged are returned, for a
  // caller to compare.
  await Promise.race([run, canvas.store.until(isAsked)]);
  await canvas.runs.confirmWorkflowRun();
  await run;
  return { named, charged: (await studio.readCharge()) - charge };
}

test.each<[range: RunRange, source: string]>([
  ['changed', 'finished'],
  ['to', 'failing'],
])(
  'the range "%s" with a failed card makes the film behind a %s one, once and for its price',
  async (range, source) => {
    const cards = ['finished', 'failing'].map((id) => makeNode(id, 'imageToImage', shot));
    const [{ providerId, modelId }] = canvas.store.get().props.managedVideoModels as [ManagedVideoModel];
    const edges = [...cards.map(({ id }) => `queue.image > ${id}.sourceImage`), `${source}.image > film.sourceImage`];
    draw(
      [...cards, makeNode('film', 'video', { providerId, modelId })],
      edges.map((ends) => makeEdge(ends)),
    );
    await addPhotos('teal');
    for (const next of [{}, { make: 0, status: 'failed' as const }]) standIn.control.job({ next });
    await runWorkflowWithFailure();
    canvas.store.set({ selectedNodeId: 'failing' });
    // The failed picture for 8 points and the film for 40 are made once, 48 in both cases. The
    // film was left out when the card failed, even where it hangs on the finished one, so mending
    // has to include it without ordering it a second time.
    expect(await runRange(range)).toEqual({ named: price + filmPrice, charged: price + filmPrice });
    expect(findNode('film').status).toBe('done');
  },
);

test('new words beside a failed card reach all photos, for the price that the range names', async () => {
  const cards = ['failing', 'other'].map((id) => makeNode(id, 'imageToImage', shot));
  draw(
    cards,
    cards.map(({ id }) => makeEdge(`queue.image > ${id}.sourceImage`)),
  );
  await addPhotos('teal', 'red', 'gold');
  standIn.control.job({ next: { make: 0, status: 'failed' } });
  await runWorkflowWithFailure();
  // The change concerns all three photos, the failure just one. Mending the shown product and
  // making the new words must cover all of them without overlap, so the charge has to equal the
  // named price.
  canvas.editing.patchCanvasNode('other', { prompt: '阳光' });
  const { named, charged } = await runRange('changed');
  expect(charged).toBe(named);
  const sunny = studio.database
    .listAllStoredJobs(studio.userId)
    .filter(({ request }) => 'productBrief' in request && request.productBrief === '阳光');
  // Comparing sets of source photos shows that no photo was left out, whichever product was in
  // view.
  expect(new Set(sunny.map(({ request }) => request.sourceImagePath))).toEqual(
    new Set(findNode('queue').queueImagePaths),
  );
});

test('a new text that several photos need makes the pictures of each once, also behind a failed card', async () => {
  const nodes = ['failing', 'other'].map((id) => makeNode(id, 'imageToImage', shot));
  const edges = [makeEdge('queue.image > failing.sourceImage'), makeEdge('failing.image > other.sourceImage')];
  draw([makeNode('text', 'promptExtract'), ...nodes], [...edges, makeEdge('text.prompt > other.prompt', 'prompt')]);
  await addPhotos('teal', 'red');
  standIn.control.job({ next: { make: 0, status: 'failed' } });
  await runWorkflowWithFailure();
  const { length: jobCount } = studio.database.listJobs(studio.userId);
  canvas.editing.patchCanvasNode('text', { prompt: '换一句' });
  const isHurt = ({ status }: CanvasQueueItem): boolean => status !== 'completed';
  // The hurt product comes first, so its mending is done before the rest. The list is gone through
  // twice, to show that a second visit orders nothing more.
  const products = canvas.store.get().queueItems.toSorted((a, b) => Number(isHurt(b)) - Number(isHurt(a)));
  for (const { id } of [...products, ...products]) {
    canvas.store.set(showProduct(id));
    await runRange('changed');
  }
  // One picture mends the failed card, and the new text makes one for each of the two photos:
  // three jobs after four ranges.
  expect(studio.database.listJobs(studio.userId)).toHaveLength(jobCount + 3);
});

test('a range mends a product once, however many of its cards have failed, and before new cards behind them', async () => {
  // Prepared in front of the failure that runWithFailure sets up itself, so now the first two
  // cards fail and only "c" succeeds.
  standIn.control.job({ next: { make: 0, status: 'failed' } });
  await runWithFailure();
  await vi.waitUntil(() => ['a', 'b'].every((id) => findNode(id).status === 'failed'));
  addNode(makeNode('new', 'imageToImage', shot), makeEdge('b.image > new.sourceImage'));
  // "a", "b" and the new card behind "b" make one picture each, 24 points. Mending once for each
  // failed card would order them twice, and the new card needs the picture of "b" first.
  expect(await runRange('changed')).toEqual({ named: 3 * price, charged: 3 * price });
});

test.each([
  ['another card', 'imageToImage', 'sourceImage'],
  ['a collection', 'collection', 'items'],
] as const)('a card that a second queue feeds through %s names all that it orders', async (_what, kind, port) => {
  draw(
    [makeNode('others', 'imageQueue'), makeNode('between', kind, shot), makeNode('card', 'imageToImage', shot)],
    [
      `queue.image > between.${port}`,
      'between.image > card.sourceImage',
      'queue.image > card.sourceImage',
      'others.image > card.sourceImage',
    ].map((ends) => makeEdge(ends)),
  );
  await addPhotos('teal', 'navy');
  await canvas.runs.dropQueueNodeImages('others', [await drawPhoto('red'), await drawPhoto('gold')]);
  await runWorkflow();
  await vi.waitUntil(() => findNode('card').status === 'done');
  // What matters is that the number is the same before and after: three requests are named, and
  // the click charges three pictures.
  expect(deriveNodeOrders(canvas.store.get()).get('card')).toMatchObject({ requestCount: 3, points: 3 * price });
  const charge = await studio.readCharge();
  await canvas.runs.runCanvasNode('card');
  expect(await studio.readCharge()).toBe(charge + 3 * price);
});

test('a card that has lost its own products works on no others unasked', async () => {
  drawTwoQueues();
  // Lime is dropped first and is the one product behind "b"; the five others go through "a". Six
  // photos with one card each cost 48 points.
  await canvas.runs.dropQueueNodeImages('others', [await drawPhoto('lime')]);
  await addPhotos('teal', 'red', 'gold', 'navy', 'pink');
  for (let count = 0; count < 4; count += 1) standIn.control.job({ next: { hold: true } });
  await canvas.runs.runOrStopWorkflow();
  expect(canvas.store.get().runConfirmation).toMatchObject({ estimatedTotalPoints: 6 * price });
  await canvas.runs.confirmWorkflowRun();
  await vi.waitUntil(() => studio.database.listJobs(studio.userId).filter((job) => job.remoteJobId).length === 4);
  // Cuts "b" off from its queue while orders are under way. Without a queue of its own it might be
  // taken for a card that serves all products; the total of 48 shows that it took none of the
  // photos of "a".
  canvas.editing.changeProject({ workflowEdges: [makeEdge('queue.image > a.sourceImage')] });
  await canvas.saving.saveInfiniteCanvas();
  standIn.control.release();
  await vi.waitUntil(() => listStatuses().every((status) => status === 'completed'));
  expect(await studio.readCharge()).toBe(6 * price);
});
