import { assertAgreedPrice } from '../../../shared/assertAgreedPrice.ts';
import { isWaiting, judgeFailure } from '../../../shared/judgeFailure.ts';
import {
  isPassing,
  ObstacleError,
  type PassingObstacle,
  readObstacle,
  waitingTexts,
} from '../../../shared/obstacles.ts';
import type { GenerationJob } from '../../../shared/records/generation.ts';
import type { AppState } from '../../page/AppState.ts';
import type { PageCore } from '../../page/createPageCore.ts';
import type { ToastTone } from '../../ui/StatusToast.tsx';
import { combineStops } from '../../utils/combineStops.ts';
import { errorMessage } from '../../utils/errorMessage.ts';
import { askForPrice } from '../../works/askForPrice.ts';
import { findItemJob, orderKeyOf, readItemPrice } from '../../works/generationQueue.ts';
import { countMadeWorks, isActiveJob } from '../../works/jobRecords.ts';
import { judgeQueueItem } from '../../works/judgeQueueItem.ts';
import type { AnyQueueItem } from '../../works/queueRecords.ts';
import { changeItem, finishItem, hasStatus, type ItemOutcome, timestamp } from './createQueueOperations.ts';
import type { QueueKind } from './queueKinds.ts';

/** How one of the queues makes what its entries hold, and shows it. */
interface QueueWork<Item extends AnyQueueItem, Job extends GenerationJob> {
  /** The page's state while an entry runs, as soon as its job is known, and without one. */
  describeRun: (key: string | null, jobId: string | null) => Partial<AppState>;
  /** What the page still shows of the run before. */
  clearedProgress: Partial<AppState>;
  /** What it costs now, for all that the page can learn. */
  readPrice: (item: Item) => Promise<number | undefined>;
  prepareRequest: (item: Item) => Promise<Omit<Job['request'], 'idempotencyKey'>>;
  generate: (request: Job['request']) => Promise<GenerationJob>;
  /** Of the job, only those results are new. */
  showWorks: (job: Job, results: Job['results']) => void;
  /** Of the job that has just ended. */
  showAsLast: (job: Job) => void;
  exportWorks: (job: Job) => Promise<void>;
  notifyOutcome: (job: Job) => void;
  describeOutcome: (outcome: ItemOutcome) => [text: string, tone: ToastTone];
  describeFailure: (message: string, itemId: string) => { text: string; noticeId: string; title: string };
  texts: { failed: string; refused: string; started: string };
}

function hasAllWorks(job: GenerationJob): boolean {
  const { request }: Partial<GenerationJob> = job;
  const orderedCount = request && 'presetIds' in request ? request.presetIds.length * request.outputCount : 1;
  return countMadeWorks(job) >= orderedCount;
}

/** What the end of its job means for an entry. */
function readJobOutcome(job: GenerationJob, failure: string): ItemOutcome {
  // One that is being stopped counts as ended. One that was stopped too late has made everything, and cost it.
  const end = isActiveJob(job) ? 'canceled' : job.status;
  const status = end === 'canceled' && hasAllWorks(job) ? 'completed' : end;
  const reasons = job.errors.map(({ message }) => message).filter(Boolean);
  return {
    status,
    jobId: job.id,
    resultCount: countMadeWorks(job),
    errorMessage: status === 'failed' ? reasons.join('；') || failure : undefined,
  };
}

/** So often an entry is taken up again before the others go first. */
const patience = 3;

/** Makes what the entries of a queue have ordered, one by one, and gives each entry what its job has made. */
export function createQueueRunner<Item extends AnyQueueItem, Job extends GenerationJob>(
  core: PageCore,
  kind: QueueKind<Item>,
  work: QueueWork<Item, Job>,
) {
  const { store, bridge, epochs, notices, obstacleWatch, workspaceKeeper } = core;
  const { refreshInBackground, loadHistory } = core.status;
  const { showToast, showTaskNotification, tickContinuousGenerationReminder } = notices;
  const { texts } = work;
  /** How often each entry has been cut off. */
  const setbacks = new Map<string, number>();
  /** Drafts that were made before their price had arrived. */
  const pricedLater = new Set<string>();

  /** May start the next entry at once, which says so: what else is to be said comes before. */
  const changeQueue = (change: (items: Item[]) => Item[]): void =>
    store.set((state) => kind.write(change(kind.read(state))));

  const findJob = (item: Item): Job | undefined => findItemJob(store.get().historyJobs, item) as Job | undefined;

  /** Gives an entry what its job has made since. Answers whether there was anything. */
  function takeNews(item: Item, job: Job | undefined): boolean {
    const fate = judgeQueueItem(item, job);
    if (!job || (fate !== 'arrives' && fate !== 'ends')) return false;
    const newCount = countMadeWorks(job) - (item.resultCount ?? 0);
    const results = (newCount > 0 ? job.results.slice(-newCount) : []) as Job['results'];
    const outcome = readJobOutcome(job, texts.failed);
    work.showWorks(job, results);
    if (fate === 'ends') {
      work.showAsLast(job);
      // The report that it has stopped comes too late.
      if (item.status === 'running' && outcome.status === 'canceled') store.set(work.clearedProgress);
      work.notifyOutcome(job);
      showToast(...work.describeOutcome(outcome));
    }
    void work.exportWorks({ ...job, results });
    const { jobId, resultCount } = outcome;
    changeQueue((items) =>
      fate === 'ends'
        ? finishItem(items, item.id, outcome)
        : changeItem(items, item.id, timestamp(), () => true, { jobId, resultCount }),
    );
    refreshInBackground();
    return true;
  }

  /** Looks after all entries. Each change asks for the next look. */
  function attend(): void {
    const isChanged = kind.read(store.get()).some((item) => takeNews(item, findJob(item)));
    if (isChanged) return;
    for (const item of kind.read(store.get())) if (item.status === 'draft' && !readItemPrice(item)) findPrice(item);
    startNext();
  }

  function findPrice(item: Item): void {
    if (pricedLater.has(item.id)) return;
    pricedLater.add(item.id);
    renewPrice(item).catch(() => pricedLater.delete(item.id));
  }

  function startNext(): void {
    const state = store.get();
    const items = kind.read(state);
    if (!state.session || state.obstacle || items.some(hasStatus('running'))) return;
    const isWilling = ({ id }: Item): boolean => (setbacks.get(id) ?? 0) < patience;
    // What the cloud has taken comes also without a call.
    const isDue = (item: Item): boolean =>
      item.status === 'queued' && item.id !== state.typedItemId && (isWilling(item) || !findJob(item));
    const item = items.find((each) => isDue(each) && isWilling(each)) ?? items.find(isDue);
    if (!item?.order) return;
    const problem = kind.validateItem(item);
    if (problem) {
      showToast(`${texts.refused}：${problem}`, 'warn');
      return changeQueue((queue) => kind.finishItem(queue, item.id, { status: 'failed', errorMessage: problem }));
    }
    const { key } = item.order;
    store.set(work.clearedProgress);
    changeQueue((queue) => kind.startItem(queue, item.id, key));
    if (!setbacks.has(item.id)) showToast(`${texts.started}第 ${items.indexOf(item) + 1} 项…`);
    void run(item, key);
  }

  async function run(item: Item, key: string): Promise<void> {
    const { id } = item;
    const { session } = epochs;
    /** As it is now. None when it is gone, is ordered anew, or belongs to a user who has left. */
    const read = (): Item | undefined =>
      epochs.session === session
        ? kind.read(store.get()).find((entry) => entry.id === id && entry.order?.key === key)
        : undefined;
    const isRunning = (): boolean => read()?.status === 'running';
    try {
      const request = await prepareOrder(item, key);
      if (!setbacks.has(id)) tickContinuousGenerationReminder(); // the user has submitted it once
      const obstacle = await workspaceKeeper.saveNow(); // from here on the wish outlives the app
      if (!isRunning()) return; // nobody pays for what has been stopped, or what another user has ordered
      if (isPassing(obstacle)) throw new ObstacleError(obstacle, '工作区暂时无法保存，本次没有提交，请稍后重试。');
      const job = (await work.generate(request)) as Job;
      const entry = read();
      if (!entry) return;
      obstacleWatch.startAnew();
      if (!takeNews(entry, job)) refreshInBackground();
    } catch (error) {
      const jobs = await bridge.listHistory('without-prompts').catch(() => store.get().historyJobs);
      if (!isRunning()) return;
      const job = findItemJob(jobs, read()!);
      const fate = judgeFailure(readObstacle(error), job !== undefined && isActiveJob(job));
      if (isWaiting(fate)) waitFor(id, fate);
      else fail(id, error, fate === 'unpaid');
      refreshInBackground();
    }
  }

  /** What was under way before goes on as it was ordered, by whichever version. */
  async function prepareOrder(item: Item, idempotencyKey: string): Promise<Job['request']> {
    if (item.jobId) await loadHistory();
    const job = findJob(item);
    if (job) return { ...job.request, idempotencyKey: orderKeyOf(job) };
    const { price } = item.order!;
    if (price) assertAgreedPrice(price, await renewPrice(item)); // else nobody has named one, and it waits for none
    return { ...(await work.prepareRequest(item)), idempotencyKey } as Job['request'];
  }

  /** From here on the entry names what it costs now. */
  async function renewPrice(item: Item): Promise<number | undefined> {
    const price = await askForPrice(() => work.readPrice(item));
    if (price !== undefined) changeQueue((items) => kind.setItemPrice(items, item.id, price));
    return price;
  }

  /** Whatever passes ends no order. */
  function waitFor(id: string, obstacle: PassingObstacle): void {
    if (!setbacks.has(id)) showToast(waitingTexts[obstacle], 'warn');
    setbacks.set(id, (setbacks.get(id) ?? 0) + 1);
    obstacleWatch.waitFor(obstacle);
    changeQueue((items) => kind.requeueItem(items, id));
  }

  function fail(id: string, error: unknown, isUnpaid: boolean): void {
    const message = errorMessage(error, texts.failed);
    const { text, noticeId, title } = work.describeFailure(message, id);
    showToast(text, 'warn');
    showTaskNotification('failureOrPartial', noticeId, title, message);
    changeQueue((items) =>
      kind
        .finishItem(items, id, { status: 'failed', errorMessage: message })
        .map((item) => (item.id === id && isUnpaid ? { ...item, order: { ...item.order!, isUnpaid } } : item)),
    );
  }

  const readRun = (state: AppState): [key: string | null, jobId: string | null] => {
    const item = kind.read(state).find(hasStatus('running'));
    return item?.order
      ? [item.order.key, item.jobId ?? findItemJob(state.historyJobs, item)?.id ?? null]
      : [null, null];
  };

  function start(): () => void {
    return combineStops(
      store.watch(readRun, () => store.set(work.describeRun(...readRun(store.get())))),
      store.watch(
        (state) => [state.session?.userId, state.obstacle, state.typedItemId, state.historyJobs, kind.read(state)],
        attend,
      ),
    );
  }

  return { start, changeQueue };
}
