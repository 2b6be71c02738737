import type { GenerationJob } from '../../../shared/records/generation.ts';
import type { AppState } from '../../page/AppState.ts';
import type { PageCore } from '../../page/createPageCore.ts';
import { rememberUser } from '../../page/rememberUser.ts';
import type { ToastTone } from '../../ui/StatusToast.tsx';
import { combineStops } from '../../utils/combineStops.ts';
import { errorMessage } from '../../utils/errorMessage.ts';
import { type AnyQueueItem, findOrderedJob, queueOrderKey } from '../../works/generationQueue.ts';
import { isActiveJob } from '../../works/jobRecords.ts';
import { finishItem, type ItemOutcome } from './createQueueOperations.ts';
import type { QueueKind } from './queueKinds.ts';

interface FailureNotice {
  text: string;
  noticeId: string;
  title: string;
}

/** How one of the queues makes what its entries hold, and shows it. */
interface QueueWork<Item extends AnyQueueItem, Job extends GenerationJob> {
  isGenerating: (state: AppState) => boolean;
  /** The page's state while an order runs under a key, and without one. */
  describeRun: (key: string | null) => Partial<AppState>;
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

/** What a job that a run has brought back means for its entry. */
export function readJobOutcome(job: GenerationJob, failure: string): ItemOutcome {
  // Only a job that is being stopped comes back unfinished.
  const status = isActiveJob(job) ? 'canceled' : job.status;
  const reasons = job.errors.map(({ message }) => message).filter(Boolean);
  return {
    status,
    jobId: job.id,
    resultCount: job.results.length,
    errorMessage: status === 'failed' ? reasons.join('；') || failure : undefined,
  };
}

/** Runs the entries of a queue one by one: the end of each is the start of the next. */
export function createQueueRunner<Item extends AnyQueueItem, Job extends GenerationJob>(
  core: PageCore,
  kind: QueueKind<Item>,
  work: QueueWork<Item, Job>,
) {
  const { store, notices } = core;
  const { refreshStatus, refreshInBackground, loadHistory } = core.status;
  const { showToast, showTaskNotification, tickContinuousGenerationReminder } = notices;
  const { texts } = work;
  /** From the start of a run until its call returns, also when its entry has been cancelled meanwhile. */
  let order: { key: string; itemId?: string } | null = null;

  /** May start the next entry at once, which says so: what else is to be said comes before. */
  const changeQueue = (change: (items: Item[]) => Item[]): void =>
    store.set((state) => {
      const queue = kind.read(state);
      return kind.write({ ...queue, items: change(queue.items) });
    });

  /** An entry that was cancelled and ordered again meanwhile runs once more, unless its works came after all. */
  function finishRun(id: string, outcome: ItemOutcome): void {
    const isUnfulfilled = outcome.status === 'canceled' || outcome.status === 'failed';
    changeQueue((items) =>
      isUnfulfilled && items.some((item) => item.id === id && item.status === 'queued')
        ? items
        : kind.finishItem(items, id, outcome),
    );
  }

  /** Works that come after their run was cut off are shown like all others. Each change asks for the next. */
  function takeLateJob(): void {
    const { historyJobs } = store.get();
    for (const item of kind.read(store.get()).items) {
      const job = item.status === 'failed' ? findOrderedJob(historyJobs, queueOrderKey(item)) : undefined;
      const isKnown = job?.status === 'failed' && item.completedAt !== undefined;
      if (!job || isActiveJob(job) || isKnown) continue;
      work.showWorks(job as Job);
      return changeQueue((items) => finishItem(items, item.id, readJobOutcome(job, texts.failed)));
    }
  }

  /** Answers nothing when the page belongs to somebody else meanwhile. */
  async function placeOrder(request: Job['request'], isSameUser: () => boolean): Promise<Job | undefined> {
    tickContinuousGenerationReminder();
    await core.workspaceKeeper.saveNow(); // from here on the wish outlives the app
    if (!isSameUser()) return undefined; // nobody pays for what another user has ordered
    const job = (await work.generate(request)) as Job;
    if (!isSameUser()) return undefined;
    work.showAsLast(job);
    return job;
  }

  /** Answers whether the order has ended: a lost line ends only its run. */
  function tellFailure(key: string, message: string, { text, noticeId, title }: FailureNotice): boolean {
    const job = findOrderedJob(store.get().historyJobs, key);
    const hasEnded = !job || !isActiveJob(job);
    showToast(hasEnded ? text : '连接中断，云端仍在处理这一项，完成后会自动加入结果区。', 'warn');
    if (hasEnded) showTaskNotification('failureOrPartial', noticeId, title, message);
    refreshInBackground();
    return hasEnded;
  }

  async function runItem(item: Item, idempotencyKey: string): Promise<void> {
    const isSameUser = rememberUser(core);
    try {
      const request = { ...(await work.prepareRequest(item)), idempotencyKey } as Job['request'];
      const job = await placeOrder(request, isSameUser);
      if (!job) return;
      work.showWorks(job);
      await work.exportWorks(job);
      work.notifyOutcome(job);
      await refreshStatus().catch(() => undefined);
      const outcome = readJobOutcome(job, texts.failed);
      finishRun(item.id, outcome);
      showToast(...work.describeOutcome(outcome));
    } catch (error) {
      await loadHistory().catch(() => undefined);
      if (!isSameUser()) return;
      const message = errorMessage(error, texts.failed);
      finishRun(item.id, { status: 'failed', errorMessage: message });
      tellFailure(idempotencyKey, message, work.describeFailure(message, item.id));
    }
  }

  /** Nothing else of this kind runs meanwhile. */
  async function runAlone(next: NonNullable<typeof order>, generate: () => Promise<void>): Promise<void> {
    const isSameUser = rememberUser(core);
    order = next;
    store.set(work.describeRun(next.key));
    try {
      await generate();
    } finally {
      order = null;
      if (isSameUser()) store.set(work.describeRun(null));
      runQueue();
    }
  }

  function runQueue(): void {
    const state = store.get();
    const { items } = kind.read(state);
    const item = kind.findNextQueuedItem(items);
    if (!state.session || work.isGenerating(state) || order || !item) return;
    const problem = kind.validateItem(item);
    if (problem) {
      showToast(`${texts.refused}：${problem}`, 'warn');
      return changeQueue((queue) => kind.finishItem(queue, item.id, { status: 'failed', errorMessage: problem }));
    }
    const key = queueOrderKey(item);
    void runAlone({ key, itemId: item.id }, () => {
      changeQueue((queue) => kind.startItem(queue, item.id, key));
      showToast(`${texts.started}第 ${items.indexOf(item) + 1} 项…`);
      return runItem(item, key);
    });
  }

  function start(): () => void {
    return combineStops(
      store.watch((state) => [state.session?.userId, work.isGenerating(state), kind.read(state).items], runQueue),
      store.watch((state) => [kind.read(state).items, state.historyJobs], takeLateJob),
    );
  }

  return { start, runAlone, placeOrder, tellFailure, finishRun, changeQueue, getOrder: () => order };
}
