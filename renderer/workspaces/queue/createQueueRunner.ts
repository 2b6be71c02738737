import { isPassing, type Obstacle, ObstacleError, readObstacle } from '../../../shared/obstacles.ts';
import type { GenerationJob } from '../../../shared/records/generation.ts';
import type { AppState } from '../../page/AppState.ts';
import type { PageCore } from '../../page/createPageCore.ts';
import type { ToastTone } from '../../ui/StatusToast.tsx';
import { combineStops } from '../../utils/combineStops.ts';
import { errorMessage } from '../../utils/errorMessage.ts';
import {
  type AnyQueueItem,
  findItemJob,
  findOrderedJob,
  orderKeyOf,
  queueOrderKey,
} from '../../works/generationQueue.ts';
import { isActiveJob } from '../../works/jobRecords.ts';
import { finishItem, hasStatus, type ItemOutcome, renewOrder } from './createQueueOperations.ts';
import type { QueueKind } from './queueKinds.ts';

interface FailureNotice {
  text: string;
  noticeId: string;
  title: string;
}

/** How one of the queues makes what its entries hold, and shows it. */
interface QueueWork<Item extends AnyQueueItem, Job extends GenerationJob> {
  isGenerating: (state: AppState) => boolean;
  /** The page's state while an order runs under a key, and without one. One that is taken up again has a job already. */
  describeRun: (key: string | null, jobId?: string) => Partial<AppState>;
  prepareRequest: (item: Item) => Promise<Omit<Job['request'], 'idempotencyKey'>>;
  generate: (request: Job['request']) => Promise<GenerationJob>;
  showWorks: (job: Job) => void;
  /** Of the job that has just ended. */
  showAsLast: (job: Job) => void;
  exportWorks: (job: Job) => Promise<void>;
  notifyOutcome: (job: Job) => void;
  describeOutcome: (outcome: ItemOutcome) => [text: string, tone: ToastTone];
  describeFailure: (message: string, itemId: string) => FailureNotice;
  texts: { failed: string; refused: string; started: string };
}

function hasAllWorks({ request, results }: GenerationJob): boolean {
  const orderedCount = 'presetIds' in request ? request.presetIds.length * request.outputCount : 1;
  return results.length > 0 && results.length >= orderedCount;
}

/** What a job that a run has brought back means for its entry. */
export function readJobOutcome(job: GenerationJob, failure: string): ItemOutcome {
  // Only a job that is being stopped comes back unfinished. One that was stopped too late has made everything, and cost it.
  const end = isActiveJob(job) ? 'canceled' : job.status;
  const status = end === 'canceled' && hasAllWorks(job) ? 'completed' : end;
  const reasons = job.errors.map(({ message }) => message).filter(Boolean);
  return {
    status,
    jobId: job.id,
    resultCount: job.results.length,
    errorMessage: status === 'failed' ? reasons.join('；') || failure : undefined,
  };
}

/** So often an entry is taken up again before the others go first. */
const patience = 3;

/**
 * Runs the entries of a queue one by one: the end of each is the start of the next. An entry ends when its job has ended,
 * or when nothing could ever make it. Whatever else goes wrong is waited for, and the same order goes on.
 */
export function createQueueRunner<Item extends AnyQueueItem, Job extends GenerationJob>(
  core: PageCore,
  kind: QueueKind<Item>,
  work: QueueWork<Item, Job>,
) {
  const { store, notices, obstacleWatch } = core;
  const { refreshQuietly, refreshInBackground, loadHistory } = core.status;
  const { showToast, showTaskNotification, tickContinuousGenerationReminder } = notices;
  const { texts } = work;
  /**
   * From the start of a run until its call returns, also when its entry has been cancelled meanwhile. Whoever signs in
   * next, be it the same user, begins without it.
   */
  let order: { key: string; itemId?: string } | null = null;
  /** How often each entry has been cut off. */
  const setbacks = new Map<string, number>();

  /** May start the next entry at once, which says so: what else is to be said comes before. */
  const changeQueue = (change: (items: Item[]) => Item[]): void =>
    store.set((state) => {
      const queue = kind.read(state);
      return kind.write({ ...queue, items: change(queue.items) });
    });

  /**
   * An entry that was cancelled and ordered again meanwhile runs once more. When its works came after all, they have been
   * paid: then it is neither cancelled nor ordered again.
   */
  function finishRun(id: string, outcome: ItemOutcome): void {
    const isUnfulfilled = outcome.status === 'canceled' || outcome.status === 'failed';
    changeQueue((items) => {
      if (!isUnfulfilled) return finishItem(items, id, outcome);
      const isWishedAgain = items.some((item) => item.id === id && item.status === 'queued');
      return isWishedAgain ? items : kind.finishItem(items, id, outcome);
    });
  }

  /** A cancel may reach the cloud too late, or long after the run: what has been made by then was paid. */
  function isSettled({ status, completedAt, resultCount = 0 }: Item, job: GenerationJob | undefined): boolean {
    if (status === 'canceled') return !job || isActiveJob(job) || job.results.length <= resultCount;
    return status === 'failed' && completedAt !== undefined && (!job || job.status === 'failed');
  }

  /**
   * Looks after the entries whose run was cut off. One whose job has ended since has its works, which are treated like all
   * others; the rest goes on. Each change asks for the next.
   */
  function takeUpEntries(): void {
    const { historyJobs } = store.get();
    const isWaiting = hasStatus('queued', 'failed', 'canceled');
    for (const item of kind.read(store.get()).items.filter(isWaiting)) {
      const { id, status } = item;
      const job = findItemJob(historyJobs, item);
      if (id === order?.itemId || isSettled(item, job)) continue;
      if (job && !isActiveJob(job)) {
        work.showWorks(job as Job);
        void work.exportWorks(job as Job);
        return changeQueue((items) => finishItem(items, id, readJobOutcome(job, texts.failed)));
      }
      if (status === 'failed') return changeQueue((items) => kind.requeueItem(items, id));
    }
  }

  /** An order that was cut off goes on without a report: only the history knows what can be cancelled. */
  function showKnownJob(key: string): void {
    const job = findOrderedJob(store.get().historyJobs, key);
    if (job && isActiveJob(job)) store.set(work.describeRun(key, job.id));
  }

  /** Answers nothing when the page belongs to somebody else meanwhile. */
  async function placeOrder(request: Job['request'], isCurrent: () => boolean): Promise<Job | undefined> {
    if (!setbacks.has(order?.itemId ?? '')) tickContinuousGenerationReminder(); // the user has submitted it once
    const obstacle = await core.workspaceKeeper.saveNow(); // from here on the wish outlives the app
    if (!isCurrent()) return undefined; // nobody pays for what another user has ordered
    if (isPassing(obstacle)) throw new ObstacleError(obstacle, '工作区暂时无法保存，本次没有提交，请稍后重试。');
    showKnownJob(request.idempotencyKey!);
    const job = (await work.generate(request)) as Job;
    if (!isCurrent()) return undefined;
    work.showAsLast(job);
    return job;
  }

  function tellFailure(message: string, { text, noticeId, title }: FailureNotice): void {
    showToast(text, 'warn');
    showTaskNotification('failureOrPartial', noticeId, title, message);
    refreshInBackground();
  }

  /** What was under way before goes on as it was ordered, by whichever version. */
  async function prepareOrder(item: Item, idempotencyKey: string): Promise<Job['request']> {
    if (item.jobId) await loadHistory();
    const job = findItemJob(store.get().historyJobs, item) as Job | undefined;
    if (job) return { ...job.request, idempotencyKey: orderKeyOf(job) };
    return { ...(await work.prepareRequest(item)), idempotencyKey } as Job['request'];
  }

  async function runItem(item: Item, key: string, isCurrent: () => boolean): Promise<void> {
    try {
      const job = await placeOrder(await prepareOrder(item, key), isCurrent);
      if (!job) return;
      obstacleWatch.startAnew();
      work.showWorks(job);
      await work.exportWorks(job);
      work.notifyOutcome(job);
      await refreshQuietly();
      const outcome = readJobOutcome(job, texts.failed);
      finishRun(item.id, outcome);
      showToast(...work.describeOutcome(outcome));
    } catch (error) {
      await loadHistory().catch(() => undefined);
      if (!isCurrent()) return;
      const obstacle = findReasonToWait(item, error);
      if (obstacle) return interruptRun(item.id, key, obstacle);
      const message = errorMessage(error, texts.failed);
      finishRun(item.id, { status: 'failed', errorMessage: message });
      if (readObstacle(error) === 'credits') changeQueue((items) => returnUnpaidItem(items, item.id));
      tellFailure(message, work.describeFailure(message, item.id));
    }
  }

  /** Once credits have been bought, one click starts all that lacked them. What the user has cancelled stays so. */
  function returnUnpaidItem(items: Item[], id: string): Item[] {
    const hasFailed = items.some((item) => item.id === id && item.status === 'failed');
    return hasFailed ? renewOrder(kind.returnItemToDraft(items, id), id) : items;
  }

  /** An order that the cloud is working on has not ended, whatever its run has met. */
  function findReasonToWait(item: Item, error: unknown): Obstacle | undefined {
    const obstacle = readObstacle(error);
    if (isPassing(obstacle)) return obstacle;
    const job = findItemJob(store.get().historyJobs, item);
    return job && isActiveJob(job) ? 'cloud' : undefined;
  }

  function interruptRun(id: string, key: string, obstacle: Obstacle): void {
    setbacks.set(id, (setbacks.get(id) ?? 0) + 1);
    obstacleWatch.waitFor(obstacle);
    store.set(work.describeRun(key)); // as at its start: nothing has failed
    changeQueue((items) => kind.requeueItem(items, id));
    refreshInBackground();
  }

  /** Nothing else of this kind runs meanwhile. */
  async function runAlone(
    next: NonNullable<typeof order>,
    generate: (isCurrent: () => boolean) => Promise<void>,
  ): Promise<void> {
    const isCurrent = (): boolean => order === next;
    order = next;
    store.set(work.describeRun(next.key));
    try {
      await generate(isCurrent);
    } finally {
      if (isCurrent()) {
        order = null;
        store.set(work.describeRun(null));
        runQueue();
      }
    }
  }

  function runQueue(): void {
    const state = store.get();
    const { items } = kind.read(state);
    const ready = items.filter(({ id }) => id !== state.typedItemId);
    const isWilling = ({ id }: Item): boolean => (setbacks.get(id) ?? 0) < patience;
    const item = kind.findNextQueuedItem(ready.filter(isWilling)) ?? kind.findNextQueuedItem(ready);
    if (!state.session || state.obstacle || work.isGenerating(state) || order || !item) return;
    const problem = kind.validateItem(item);
    if (problem) {
      showToast(`${texts.refused}：${problem}`, 'warn');
      return changeQueue((queue) => kind.finishItem(queue, item.id, { status: 'failed', errorMessage: problem }));
    }
    const key = queueOrderKey(item);
    void runAlone({ key, itemId: item.id }, (isCurrent) => {
      changeQueue((queue) => kind.startItem(queue, item.id, key));
      showToast(`${texts.started}第 ${items.indexOf(item) + 1} 项…`);
      return runItem(item, key, isCurrent);
    });
  }

  function start(): () => void {
    return combineStops(
      store.watch(
        ({ session }) => [session?.userId],
        () => {
          order = null;
        },
      ),
      store.watch((state) => [kind.read(state).items, state.historyJobs], takeUpEntries), // they keep their turn
      store.watch(
        (state) => [
          state.session?.userId,
          state.obstacle,
          state.typedItemId,
          work.isGenerating(state),
          kind.read(state).items,
        ],
        runQueue,
      ),
    );
  }

  return { start, runAlone, placeOrder, tellFailure, finishRun, changeQueue, getOrder: () => order };
}
