import { join } from 'node:path';
import sharp from 'sharp';
import { vi } from 'vitest';
import { deriveDisplayedNodes } from '../../../../renderer/infinite-canvas/runs/displayedNodes.ts';
import { deriveNodeCosts, deriveNodeOrders } from '../../../../renderer/infinite-canvas/runs/nodeCosts.ts';
import { nameFile } from '../../../../renderer/infinite-canvas/runs/productResults.ts';
import { showProduct } from '../../../../renderer/infinite-canvas/runs/runSelection.ts';
import { errorMessage } from '../../../../renderer/utils/errorMessage.ts';
import { getInfiniteCanvasNodeSelectedPaths } from '../../../../shared/infiniteCanvas/canvasOutputs.ts';
import { findProductWorkflow } from '../../../../shared/infiniteCanvas/findProductWorkflow.ts';
import type { GenerationJob } from '../../../../shared/records/generation.ts';
import type { CanvasQueueItem } from '../../../../shared/records/workflow.ts';
import { type OpenCanvas, openCanvas } from '../../../doubles/openCanvas.ts';
import { openStudio, type Studio } from '../../../doubles/openStudio.ts';
import type { StandIn } from '../../../doubles/startStandIn.ts';
import { createRandom } from '../personal-canvas/createPicture.ts';
import { makeEdge, makeNode } from './graph.ts';
import { watchTexts } from './watchTexts.ts';

const mostPhotos = 6;
/**
 * Counts cards only, not the queue node: from five cards on, copying does nothing.
 */
const mostNodes = 5;
const plenty = 100_000;
const shot = { providerId: 'tovira-cloud', modelId: 'gpt-image-2', quality: 'standard' };

interface Play {
  seed: number;
  days: number;
  log: boolean;
}

/** Days of somebody who clicks on a canvas while it works. Answers what no user would accept. */
export async function playCanvas(standIn: StandIn, { seed, days, log }: Play): Promise<string[]> {
  // All choices draw from this one sequence, so one draw more or less anywhere changes everything
  // that a seed does afterwards.
  const random = createRandom(seed * 7919);
  // An empty list gives undefined, which callers have to expect.
  const pick = <Value>(values: readonly Value[]): Value | undefined => values[Math.floor(random() * values.length)];
  const complaints: string[] = [];
  const diary: string[] = [];
  let studio: Studio = await openStudio(standIn);
  let canvas: OpenCanvas = await openCanvas(studio);
  const { userId } = studio;
  let photoCount = 0;
  // True from a restart until its pending work has been taken up again. Meanwhile nothing counts
  // as resting.
  let isResuming = false;
  let startCount = 0;
  /** By product: the most that it may have cost by now, as the user was told. */
  const announced = new Map<string, number>();
  /** The same for runs of single cards. */
  const announcedRuns = new Map<string, number>();
  // Names stay here after an item has left the queue, so that what it has cost is still put down
  // to its product.
  const productOfItem = new Map<string, string>();
  const texts = watchTexts();
  /** Until the user runs something again, nothing is made after it. */
  let stoppedAt = Infinity;

  let stopSaving = (): void => undefined;
  function follow(): void {
    texts.follow(canvas, studio);
    stopSaving = canvas.saving.start();
  }
  follow();

  const getState = () => canvas.store.get();
  const nameProduct = ({ sourcePath }: CanvasQueueItem): string => nameFile(sourcePath);
  // Reads the stored queue rather than the one on screen, and notes the product of each item on
  // the way. Some callers want only this side effect.
  const listItems = (): CanvasQueueItem[] => {
    const items = studio.database.listCanvasQueue(userId, getState().project.id);
    for (const item of items) productOfItem.set(item.id, nameProduct(item));
    return items;
  };
  const listCards = () =>
    getState().project.workflowNodes.filter(({ kind }) => kind === 'imageToImage' || kind === 'productShot');
  // The run's id is what stands before the first colon of the key: 'r1:first:0' would give 'r1',
  // and a job without a key gives an empty id.
  const runOfJob = ({ request }: GenerationJob): string => request.idempotencyKey?.split(':')[0] ?? '';

  // Sums up the points of all stored jobs. A job goes to its product if its run belongs to a known
  // queue item, otherwise to its run. Since the names come from `productOfItem`, `listItems` has
  // to have seen an item before its charges are sorted rightly.
  function listCharges(): { products: Map<string, number>; runs: Map<string, number>; total: number } {
    const [products, runs] = [new Map<string, number>(), new Map<string, number>()];
    let total = 0;
    for (const job of studio.database.listAllStoredJobs(userId)) {
      const { chargedPoints = 0 } = job;
      const runId = runOfJob(job);
      const product = productOfItem.get(studio.database.getCanvasWorkflowRun(userId, runId)?.queueItemId ?? '');
      const [charges, name] = product ? [products, product] : [runs, runId];
      charges.set(name, (charges.get(name) ?? 0) + chargedPoints);
      total += chargedPoints;
    }
    return { products, runs, total };
  }

  // The limit is what the product has cost so far plus what is announced now: with 8 points
  // charged and 16 announced it becomes 24. It replaces the former limit instead of adding to it.
  const announce = (product: string, points: number): void =>
    void announced.set(product, (listCharges().products.get(product) ?? 0) + points);

  /** What is taken up without a question while the workflow runs. */
  function announceArrivals(before: readonly CanvasQueueItem[]): void {
    const { workflowNodes: nodes, workflowEdges: edges } = getState().project;
    const costs = deriveNodeCosts(getState());
    const known = new Map(before.map((item) => [item.id, item]));
    for (const item of listItems()) {
      const earlier = known.get(item.id);
      // An item from before counts as an arrival only if it was canceled and has got a new
      // attempt. Items that weren't there before always count.
      if (earlier && (earlier.attempt === item.attempt || earlier.status !== 'canceled')) continue;
      // Only the nodes that this product goes through are added up, and a node without an estimate
      // counts as 0.
      const part = findProductWorkflow({ nodes, edges }, item).nodes;
      announce(
        nameProduct(item),
        part.reduce((sum, { id }) => sum + (costs.get(id)?.estimatedPoints ?? 0), 0),
      );
    }
  }

  // Answers an open question, with yes in about four of five cases. The default draws a random
  // number even if no question is open; passing a value draws none.
  async function confirm(isSure = random() < 0.8): Promise<void> {
    const { runConfirmation } = getState();
    if (!runConfirmation) return;
    if (!isSure) return canvas.runs.cancelWorkflowRun();
    // Lifted before the run is confirmed, because jobs may be ordered while that is still awaited.
    stoppedAt = Infinity;
    listItems();
    // Taken before the run begins. Charges of the new run would otherwise be in the base as well
    // as in the estimate, and the limit would be too high.
    const { products } = listCharges();
    for (const { queueItemId, estimatedPoints = 0 } of runConfirmation.images) {
      const product = productOfItem.get(queueItemId)!;
      announced.set(product, (products.get(product) ?? 0) + estimatedPoints);
    }
    await canvas.runs.confirmWorkflowRun();
    canvas.runs.cancelWorkflowRun(); // it stays open where nothing could begin
  }

  // Waits until nothing is resumed, run or shown as running. If that takes longer than `waitUntil`
  // allows, it throws: during a day this becomes a message on the canvas, at the end it fails the
  // whole play.
  const rest = (): Promise<unknown> =>
    vi.waitUntil(() => {
      standIn.control.release(); // also what has only now been ordered
      return !isResuming && !studio.workflows.hasActiveWork() && getState().localRunningNodeIds.length === 0;
    });

  /** What is at work in the cloud goes on there. */
  async function restart(): Promise<void> {
    startCount += 1;
    const start = startCount;
    // The project is saved before anything is closed, since the new canvas opens it from the
    // library. The old studio's workflows have to be idle before the next studio starts.
    await canvas.saving.saveInfiniteCanvas({ silent: true });
    const { id } = getState().project;
    stopSaving();
    canvas.close();
    const { cloudWork, workflows: former } = studio;
    await cloudWork.suspendUserCloudWork(userId);
    await vi.waitUntil(() => !former.hasActiveWork());
    studio = await studio.restart();
    canvas = await openCanvas(studio);
    follow();
    await canvas.projects.openInfiniteCanvasProject(id);
    const { images, workflows } = studio;
    isResuming = true;
    // What a job waits for holds up no click, and an app that has ended begins nothing.
    const resume = async (): Promise<void> => {
      await images.resumePendingJobs(userId, () => undefined);
      // Another restart came while the jobs were awaited. `isResuming` belongs to that one now and
      // must stay true until it is done.
      if (start !== startCount) return;
      await workflows.resumeForUser(userId);
      isResuming = false;
    };
    void resume();
  }

  async function addPhotos(): Promise<void> {
    if (getState().queueItems.length >= mostPhotos) return;
    photoCount += 1;
    const path = join(studio.folder, `product-${photoCount}.png`);
    // The blue value counts up with the photos, so the first 255 all differ in colour: the first
    // is 40, 200, 1 and the seventh 24, 200, 7.
    const background = { r: (40 * photoCount) % 256, g: 200, b: photoCount % 256 };
    await sharp({ create: { width: 80, height: 60, channels: 3, background } })
      .png()
      .toFile(path);
    // The array is refilled in place, so that whoever holds it finds just the new path.
    canvas.picked.splice(0, Infinity, path);
    const before = listItems();
    await canvas.runs.importQueueNodeImages('queue');
    announceArrivals(before);
    await confirm();
  }

  async function runCard(): Promise<void> {
    const card = pick(listCards());
    if (!card || canvas.runs.findRunControl(card.id) !== 'run') return;
    // Price and charges are read before the click, as the run changes both.
    const { points = 0, mendingPoints } = deriveNodeOrders(getState()).get(card.id) ?? {};
    const { runs } = listCharges();
    // With mending points the card continues something that was announced before: the stop is
    // lifted, but no new limit is set for the run.
    if (mendingPoints !== undefined) stoppedAt = Infinity;
    const releasing = setInterval(() => standIn.control.release(), 100); // it is waited for
    const isAsked = canvas.store.until(({ runConfirmation }) => runConfirmation !== null);
    // Either a question comes up or the run ends without one. Waiting for the run alone would
    // leave a question unanswered, and the timer has to end in both cases.
    await Promise.race([isAsked, canvas.runs.runCanvasNode(card.id)]).finally(() => clearInterval(releasing));
    // Looked up only after the click, since the card may have got a new run by it. For a new run
    // the limit is just the price; one that has cost 8 already and is told 8 more may reach 16.
    const { runId = '' } = getState().project.workflowNodes.find(({ id }) => id === card.id) ?? {};
    if (mendingPoints === undefined) announcedRuns.set(runId, (runs.get(runId) ?? 0) + points);
    await confirm();
  }

  const stepBack = async (step: () => void): Promise<void> => {
    // Listed ahead of the step, so that products which an undo or redo brings back are noticed as
    // arrivals.
    const before = listItems();
    step();
    await canvas.saving.saveInfiniteCanvas({ silent: true });
    // The queue follows after a save of its own, one change after the other: this one comes last.
    await canvas.saving.saveInfiniteCanvas({ silent: true });
    await canvas.runs.withdrawPhotos([]);
    announceArrivals(before);
  };

  const pickPhoto = (): string | undefined =>
    pick(getState().project.workflowNodes.find(({ id }) => id === 'queue')?.queueImagePaths ?? []);

  // The keys are also the names that clicks are picked from. A new action or another order of them
  // changes what each seed plays.
  const actions: Record<string, () => unknown> = {
    addPhotos,
    runCard,
    // There are only four texts, '0' to '3', so a card often returns to one that it had before.
    edit: () => {
      const card = pick(listCards());
      if (card) canvas.editing.patchCanvasNode(card.id, { prompt: `${Math.floor(random() * 4)}` });
    },
    makeDearer: () => {
      const card = pick(listCards());
      if (card) canvas.editing.patchCanvasNode(card.id, { quality: pick(['standard', 'high'])! });
    },
    copy: () => {
      // At the limit this is false, without a pick; both false and undefined end the click.
      const card = listCards().length < mostNodes && pick(listCards());
      if (!card) return;
      canvas.store.set({ selectedNodeId: card.id, selectedNodeIds: [card.id] });
      canvas.stage.duplicateCanvasNodes([card.id]);
    },
    delete: () => {
      // The last card is never deleted, so there is always something to run.
      const card = listCards().length > 1 && pick(listCards());
      if (card) canvas.stage.deleteCanvasNodes([card.id]);
    },
    undo: () => stepBack(canvas.editing.undoCanvasChange),
    redo: () => stepBack(canvas.editing.redoCanvasChange),
    run: async () => {
      // Read before the click, which turns the intent around.
      const isStop = getState().runnerState?.intent === 'running';
      await canvas.runs.runOrStopWorkflow();
      // The time is taken after the stop has been awaited, so what was ordered while it took
      // effect isn't late. A start leaves the time alone; only a confirmed question lifts it.
      stoppedAt = isStop ? Date.now() : stoppedAt;
      await confirm();
    },
    cancel: async () => {
      const item = pick(getState().queueItems);
      if (item) await canvas.runs.cancelRunnerQueueItem(item);
    },
    retry: async () => {
      // Products that wait or run are left out; whatever else has come to an end or to a halt may
      // be retried.
      const item = pick(getState().queueItems.filter(({ status }) => !['pending', 'running'].includes(status)));
      stoppedAt = Infinity;
      if (item) await canvas.runs.retryRunnerQueueItem(item);
      await confirm();
    },
    fail: () => standIn.control.job({ next: { make: 0, status: 'failed' } }),
    hold: () => standIn.control.job({ next: { hold: true } }),
    toggle: async () => {
      const path = pickPhoto();
      const before = listItems();
      if (path) await canvas.runs.toggleQueueNodeImage('queue', path);
      announceArrivals(before);
      await confirm();
    },
    remove: async () => {
      const path = random() < 0.5 ? pickPhoto() : undefined;
      if (path) await canvas.runs.removeQueueNodeImage('queue', path);
    },
    runOut: async () => {
      await rest(); // what is on its way has its credits already
      // Sets the credits to 0, 8, 16 or 24, but in three of ten clicks only. The rest before it
      // happens each time.
      if (random() < 0.3) standIn.control.credits({ user: userId, permanent: 8 * Math.floor(random() * 4) });
    },
    reprice: async () => {
      await rest(); // an order that is on its way can't be held back
      standIn.control.switch({ prices: pick([1, 1.5, 2]) });
    },
    topUp: () => standIn.control.credits({ user: userId, permanent: plenty }),
    rest,
    restart,
    look: () => {
      const item = pick(getState().queueItems);
      if (item) canvas.store.set(showProduct(item.id));
    },
  };

  const often = ['run', 'run', 'run', 'run', 'retry', 'retry', 'rest', 'rest', 'addPhotos', 'topUp'];
  // Every action is in here once and the frequent ones again: of 31 entries 5 are 'run', while
  // 'restart' is there once.
  const habits = [...Object.keys(actions), ...often];

  /** The photo that a picture was made from, over all pictures between. */
  function traceProduct(path: string, jobs: readonly GenerationJob[]): string {
    // Goes back from a picture to the job that made it and on to that job's source. If second.png
    // was made from first.png and that from product-2.png, the answer is the name of
    // product-2.png. A path that no job made, or that is its own source, ends the search.
    const job = jobs.find(
      ({ mediaType, results }) =>
        mediaType === 'image' && results.some((result) => 'imagePath' in result && result.imagePath === path),
    );
    const source = job?.request.sourceImagePath;
    return source && source !== path ? traceProduct(source, jobs) : nameFile(path);
  }

  async function check(day: number): Promise<void> {
    const complain = (text: string): void => void complaints.push(`day ${day}: ${text}`);
    // Brings the names up to date before the charges are sorted by them.
    listItems();
    const { products, runs } = listCharges();
    for (const [product, points] of products) {
      // What was never announced may cost nothing.
      const told = announced.get(product) ?? 0;
      if (points > told) complain(`${product} has cost ${points} instead of ${told}`);
    }
    for (const [runId, points] of runs) {
      const told = announcedRuns.get(runId) ?? 0;
      if (points > told) complain(`a card's run has cost ${points} instead of ${told}`);
    }
    // Sums and waiting products are judged only when nothing moves, as they may rightly differ for
    // a moment while work goes on.
    const isResting = !isResuming && !studio.workflows.hasActiveWork() && !studio.images.hasActiveWork();
    if (isResting) {
      const [{ total }, charge] = [listCharges(), await studio.readCharge()];
      if (total !== charge) complain(`${charge} was charged, ${total} is known`);
      const items = listItems();
      const isOn = studio.database.getCanvasProject(userId, getState().project.id)?.workflowSettings.runnerIntent;
      const forgotten = items.filter(({ status }) => status === 'running' || status === 'pending');
      // Products may wait if the workflow isn't meant to run, or if a blocked one shows the user
      // why it has halted.
      const isTold = isOn !== 'running' || items.some(({ status }) => status === 'blocked');
      if (!isTold && forgotten.length > 0) complain(`${forgotten.length} products wait for nothing`);
    }
    const jobs = studio.database.listAllStoredJobs(userId);
    for (const job of jobs) {
      if (!texts.isFromItsTime(job)) complain(`${job.request.idempotencyKey} was made from a text that was gone`);
      const isOfWorkflow = studio.database.getCanvasWorkflowRun(userId, runOfJob(job)) !== null;
      // While nothing is stopped the time is Infinity, and no job is later than that. Runs of
      // single cards have no stored workflow run and may be ordered after a stop.
      const isLate = Date.parse(job.createdAt) > stoppedAt;
      if (isOfWorkflow && isLate) complain(`${job.request.idempotencyKey} was ordered after a stop`);
    }
    for (const item of getState().queueItems) {
      // Selects one product after the other as a user would, and leaves the last one selected for
      // the next day.
      canvas.store.set(showProduct(item.id));
      for (const node of deriveDisplayedNodes(getState())) {
        // Nodes that currently show something other than this product prove nothing about it.
        if (node.kind === 'imageQueue' || node.product !== nameProduct(item)) continue;
        const strange = getInfiniteCanvasNodeSelectedPaths(node).find(
          (path) => path && traceProduct(path, jobs) !== nameProduct(item),
        );
        if (strange) complain(`${item.displayName} shows the picture of ${traceProduct(strange, jobs)}`);
      }
    }
  }

  // Play begins with a queue that feeds two cards in a row, so the second card builds on pictures
  // of the first.
  canvas.editing.changeProject({
    workflowNodes: [
      makeNode('queue', 'imageQueue'),
      makeNode('first', 'imageToImage', { ...shot, prompt: '木桌上' }),
      makeNode('second', 'imageToImage', { ...shot, prompt: '阳光' }),
    ],
    workflowEdges: [makeEdge('queue.image > first.sourceImage'), makeEdge('first.image > second.sourceImage')],
  });
  standIn.control.credits({ user: userId, permanent: plenty });
  await addPhotos();
  await addPhotos();
  try {
    // The first day with a complaint is the last one, which keeps the diary close to the cause.
    for (let day = 1; day <= days && complaints.length === 0; day += 1) {
      for (let clicks = 1 + Math.floor(random() * 6); clicks > 0; clicks -= 1) {
        const name = pick(habits)!;
        // Noted before the click, so the diary shows what the click found. It also catches the
        // names of items that the click may remove.
        const statuses = listItems().map(({ status }) => status);
        diary.push([day, name, ...statuses, getState().statusMessage.slice(0, 40)].join(' '));
        // What fails is told, as everywhere on the canvas.
        const click = async (): Promise<unknown> => actions[name]!();
        await click().catch((error: unknown) => canvas.showCanvasMessage(errorMessage(error, 'failed')));
      }
      await check(day);
    }
    // In the end nothing is in the way any more, and the one that has stopped is clicked on.
    standIn.control.credits({ user: userId, permanent: plenty });
    await rest();
    const blocked = listItems().find(({ status }) => status === 'blocked');
    stoppedAt = Infinity;
    // One retry has to be enough to get the others going as well: the last check complains about
    // products that still wait while the workflow is on and none is blocked.
    if (blocked) await canvas.runs.retryRunnerQueueItem(blocked);
    await confirm(true);
    await rest();
    await check(days + 1);
  } finally {
    if (log) console.log(diary.join('\n'));
    standIn.control.release();
    standIn.control.reset();
    stopSaving();
    canvas.close();
    await studio.close();
  }
  return complaints;
}
