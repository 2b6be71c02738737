/*
 * Reads the account's data through the bridge and puts it into the store, on request, after
 * actions, when the user comes back, and by timers. As several readings of the same thing can be
 * under way, each takes a number from a shared counter and remembers the session epoch; an answer
 * is normally stored only if both still hold. History, wallet, transactions and catalogues store
 * their own answers, while a full refresh handles the rest and reports failures. What failed or is
 * still unknown is asked for again by a timer.
 */
import { mergeDomesticModelSpecs } from '../../shared/mergeDomesticModelSpecs.ts';
import { normalizeManagedImageModelForSoftware } from '../../shared/normalizeManagedImageModelForSoftware.ts';
import type { DomesticImageModelDefinition } from '../../shared/domesticImageModels.ts';
import type { GenerationJob } from '../../shared/records/generation.ts';
import type { ManagedImageModel, ManagedVideoModel } from '../../shared/records/models.ts';
import type { PromptGenerationRequest, PromptGenerationResult } from '../../shared/records/prompt.ts';
import type { UsageAnalytics, WalletTransaction, WalletTransactionQuery } from '../../shared/records/wallet.ts';
import type { AppState } from './AppState.ts';
import { buildFallbackUsageAnalytics } from './buildFallbackUsageAnalytics.ts';
import { pageTransactionsLocally } from './pageTransactionsLocally.ts';
import { takeCatalogue } from './takeCatalogue.ts';
import { withTodayUsage } from './withTodayUsage.ts';
import { hasActiveJob, isActiveJob } from '../works/jobRecords.ts';
import { combineStops } from '../utils/combineStops.ts';
import type { Notices } from './createNotices.ts';
import { keepReferences } from '../utils/keepReferences.ts';
import { errorMessage } from '../utils/errorMessage.ts';
import type { PageContext } from './PageContext.ts';
import { settleNamedLoads } from '../utils/settleNamedLoads.ts';

/**
 * The keys are the names of the loads in refreshStatus; one added there needs its label here.
 */
const sourceLabels = {
  history: '历史记录',
  trashedHistory: '回收站',
  gallery: '个人图库',
  wallet: '积分余额',
  transactions: '积分流水',
  managedImageModels: '云端图片模型',
  domesticImageModels: '国内图片模型',
  managedVideoModels: '视频模型',
  promptConfig: '提示词服务',
};
/**
 * Also bounds the statistics made without the server, which are reckoned from no more entries than
 * these.
 */
const recentTransactionCount = 500;
const historyPollPeriod = 3000;
/** Coming back to the window reports itself twice. */
const focusRefreshGap = 500;
/** Between two questions for what isn't known yet, in milliseconds. */
const questionPause = 4000;
/**
 * For loads that have stored their answer themselves by the time they succeed.
 */
const keptAlready = (): void => undefined;

/**
 * Serves as a key to watch: it changes when a job gets its remote id or stops being active. An
 * active job with 'r1', a finished one with 'r2' and an active one without an id give 'r1'.
 */
const listJobsInCloud = (jobs: readonly GenerationJob[]): string =>
  jobs.flatMap((job) => (isActiveJob(job) && job.remoteJobId) || []).join();

/** Keeps the page's picture of the account up to date: history, wallet, catalogues and statistics. */
export function createStatusRefresh({ store, bridge, epochs }: PageContext, { showToast }: Notices) {
  // One counter for each kind, so that asking for the wallet doesn't outdate a reading of the
  // history.
  const readings = { status: 0, historyJobs: 0, wallet: 0, transactions: 0, ledger: 0, day: 0, analytics: 0 };

  /** Answers whether what is read now is still wanted: nobody has asked anew since, and the user is the same. */
  function beginReading(kind: keyof typeof readings): () => boolean {
    // If a first reading gets 4 and a second gets 5, the first finds the counter at 5 when it ends
    // and is no longer wanted.
    const reading = (readings[kind] += 1);
    const sessionEpoch = epochs.session;
    return () => reading === readings[kind] && sessionEpoch === epochs.session;
  }

  /** For what is read on more occasions than a refresh: an answer never takes the place of a later one. */
  function createReader<Field extends 'historyJobs' | 'wallet' | 'transactions'>(
    field: Field,
    read: () => Promise<AppState[Field]>,
  ): () => Promise<void> {
    return async () => {
      const isLatest = beginReading(field);
      // Taken before the wait; afterwards it might already be the next user's.
      const sessionEpoch = epochs.session;
      const value = await read();
      // While nothing is known, even an overtaken answer is better than none, provided the user is
      // the same. This concerns the wallet, which begins as null; the two lists begin empty.
      const isFirst = store.get()[field] === null && sessionEpoch === epochs.session;
      if (isFirst || isLatest()) store.set({ [field]: value, ...(field === 'historyJobs' && { isHistoryRead: true }) });
    };
  }

  const loadHistory = createReader('historyJobs', () => bridge.listHistory('without-prompts'));
  const loadWallet = createReader('wallet', bridge.getWallet);
  // A failure may pass unnoticed, as the timer asks again for as long as there is no wallet.
  const loadWalletQuietly = (): void => void loadWallet().catch(() => undefined);
  const loadTransactions = createReader('transactions', () => bridge.listWalletTransactions(recentTransactionCount));

  const takeModels = {
    managedImageModels: takeCatalogue((models: ManagedImageModel[]) =>
      store.set({ managedImageModels: models.map(normalizeManagedImageModelForSoftware) }),
    ),
    domesticImageModels: takeCatalogue((models: DomesticImageModelDefinition[]) =>
      store.set({ domesticImageModels: mergeDomesticModelSpecs(models) }),
    ),
    managedVideoModels: takeCatalogue((managedVideoModels: ManagedVideoModel[]) => store.set({ managedVideoModels })),
  };
  const catalogues = {
    managedImageModels: () => bridge.listManagedImageModels().then(takeModels.managedImageModels),
    domesticImageModels: () => bridge.listDomesticImageModels().then(takeModels.domesticImageModels),
    managedVideoModels: () => bridge.listManagedVideoModels().then(takeModels.managedVideoModels),
  };
  // Those whose last load failed; the timer tries them again.
  const failedCatalogues = new Set<keyof typeof catalogues>();

  async function loadCatalogue(name: keyof typeof catalogues): Promise<void> {
    // Taken out before the attempt, so that the timer doesn't ask a second time while this one is
    // under way.
    failedCatalogues.delete(name);
    try {
      await catalogues[name]();
    } catch (error) {
      failedCatalogues.add(name);
      // Passed on so that a refresh can count the catalogue among its failures.
      throw error;
    }
  }

  /** Without a balance, models and their prices nothing can be ordered. */
  function askForMissing(): void {
    const { session, wallet } = store.get();
    if (!session) return;
    if (!wallet) loadWalletQuietly();
    // Each load takes its own name out of the set during this loop, which a Set allows.
    for (const name of failedCatalogues) loadCatalogue(name).catch(() => undefined);
  }

  // A refresh passes its own test as isCurrent; a screen that asks for a day by itself can leave
  // it out. The answer is returned even when a later reading keeps it out of the store.
  async function loadDailyUsageTransactions(date: string | undefined, isCurrent: () => boolean = () => true) {
    // Must come before the reading is counted, or an outdated refresh would outdate a newer
    // reading of the day.
    if (!isCurrent()) return undefined;
    const isLatest = beginReading('day');
    const keep = (value: WalletTransaction[], error = ''): void => {
      if (isCurrent() && isLatest()) store.set({ dailyUsage: { value, isLoading: false, error } });
    };
    // No date means no usage to show: the list is emptied without asking the cloud.
    if (!date) {
      keep([]);
      return undefined;
    }
    // The previous entries stay visible during the wait; only a failure empties them.
    store.set(({ dailyUsage }) => ({ dailyUsage: { ...dailyUsage, isLoading: true, error: '' } }));
    try {
      const usage = await bridge.listDailyUsageTransactions(date);
      keep(usage.items);
      return usage;
    } catch (error) {
      keep([], errorMessage(error, '无法加载该日积分流水。'));
      return undefined;
    }
  }

  /** The user may have taken another name on another computer. */
  async function refreshName(): Promise<void> {
    const known = await bridge.getSession();
    const { session } = store.get();
    // The user is compared as well, since another may have signed in during the wait.
    const isNews = known && known.userId === session?.userId && known.username !== session.username;
    if (isNews) store.set({ session: { ...session, username: known.username } });
  }

  /** Whoever has asked for it is told what could not be refreshed. */
  async function refreshStatus({ isAsked = true } = {}): Promise<{ failedKeys: string[]; stale: boolean }> {
    const isCurrent = beginReading('status');
    // A day's reading begun by an earlier refresh stops being current at this moment and can no
    // longer clear its own loading mark, so it is cleared here.
    store.set(({ dailyUsage }) => ({ dailyUsage: { ...dailyUsage, isLoading: false } }));
    const settledCatalogues = new Set<string>();
    refreshName().catch(() => undefined);

    // All these requests start at once, as the object is built.
    return settleNamedLoads(
      {
        history: loadHistory(),
        trashedHistory: bridge.listTrashedHistory(),
        gallery: bridge.listGalleryItems(),
        wallet: loadWallet(),
        transactions: loadTransactions(),
        managedImageModels: loadCatalogue('managedImageModels'),
        domesticImageModels: loadCatalogue('domesticImageModels'),
        managedVideoModels: loadCatalogue('managedVideoModels'),
        promptConfig: bridge.getPromptServiceConfig(),
      },
      {
        history: keptAlready,
        // loadWallet answers nothing and keeps the balance itself, so it is read from the store.
        // Without a wallet the date is empty, and the day's list is cleared.
        wallet: () => {
          const { wallet, transactions } = store.get();
          return loadDailyUsageTransactions(wallet ? withTodayUsage(wallet, transactions).usageDate : '', isCurrent);
        },
        transactions: keptAlready,
        // The same works as before are the same objects: nothing is compared or drawn anew.
        trashedHistory: (trashed) =>
          store.set(({ trashedJobs }) => ({ trashedJobs: keepReferences(trashedJobs, trashed) })),
        // Pictures that are gone must leave the selection too: with a and b selected and b
        // deleted, a remains.
        gallery: (items) => {
          const ids = new Set(items.map(({ id }) => id));
          store.set(({ galleryItems, selectedGalleryIds }) => ({
            galleryItems: keepReferences(galleryItems, items),
            selectedGalleryIds: selectedGalleryIds.filter((id) => ids.has(id)),
          }));
        },
        managedImageModels: keptAlready,
        domesticImageModels: keptAlready,
        managedVideoModels: keptAlready,
        promptConfig: (promptConfig) => store.set({ promptConfig }),
      },
      {
        isCurrent,
        onRejected: async (name) => {
          console.warn(`[status-refresh] 数据刷新失败：${name}`);
          // A load may have failed because the session ended. Null says there is none any more;
          // undefined says only that this question failed too, and must not pass for a sign-out.
          const known = await bridge.getSession().catch(() => undefined);
          // Asked again after the wait, as a newer refresh or another user may have come in
          // between.
          if (!isCurrent()) return;
          if (known === null && store.get().session) store.set({ isSessionOver: true });
          else if (isAsked) showToast(`暂未刷新${sourceLabels[name]}，其他可用内容会继续更新。`, 'warn');
        },
        onSettled: (name) => {
          if (name === 'managedImageModels' || name === 'domesticImageModels') settledCatalogues.add(name);
          // A set, so it takes both image catalogues to reach 2, not one of them twice.
          if (settledCatalogues.size === 2) store.set({ areImageCataloguesLoaded: true });
        },
      },
    );
  }

  /** Follows something else that was asked for. */
  async function refreshQuietly(): Promise<void> {
    await refreshStatus({ isAsked: false });
  }

  /** For moments when nobody waits: after an action, or when the window comes back. */
  function refreshInBackground(): void {
    if (store.get().session) void refreshQuietly();
  }

  async function loadTransactionPage({ page = 1, date, type = 'all' }: WalletTransactionQuery = {}): Promise<void> {
    // Counted before the session is looked at, so that a request still running can't fill the page
    // that is emptied below.
    const isLatest = beginReading('ledger');
    if (!store.get().session) {
      store.set({ transactionPage: { value: null, isLoading: false, error: '' } });
      return;
    }
    const query = { page, pageSize: 20, date, type };
    store.set(({ transactionPage }) => ({ transactionPage: { ...transactionPage, isLoading: true, error: '' } }));
    let value;
    let error = '';
    try {
      value = await bridge.listWalletTransactionPage(query);
    } catch (failure) {
      // The page is made up from the entries in the store instead, and is shown together with an
      // error that says so.
      value = pageTransactionsLocally(store.get().transactions, query);
      const message = errorMessage(failure, '');
      const notice = '当前服务端暂不支持完整流水筛选，已使用最近记录临时统计';
      error = message ? `${notice}：${message}` : `${notice}。`;
    }
    // One check covers both outcomes, so a late failure can't replace a newer page either.
    if (isLatest()) store.set({ transactionPage: { value, isLoading: false, error } });
  }

  async function loadUsageAnalytics(days = 30): Promise<UsageAnalytics | undefined> {
    const isLatest = beginReading('analytics');
    const keep = (value: UsageAnalytics | null, error = ''): void => {
      if (isLatest()) store.set({ usageAnalytics: { value, isLoading: false, error } });
    };
    store.set(({ usageAnalytics }) => ({ usageAnalytics: { ...usageAnalytics, isLoading: true, error: '' } }));
    try {
      // When the server gives no statistics they are built here. Each of the two sources falls
      // back on the store in turn, so even with all three requests failing there is a result.
      const analytics = await bridge.getUsageAnalytics(days).catch(async () => {
        const [transactions, jobs] = await Promise.all([
          bridge.listWalletTransactions(recentTransactionCount).catch(() => store.get().transactions),
          bridge.listHistory('without-prompts').catch(() => store.get().historyJobs),
        ]);
        return buildFallbackUsageAnalytics(transactions, jobs, days);
      });
      keep(analytics);
      return analytics;
    } catch (error) {
      keep(null, errorMessage(error, '无法加载消费分析，请稍后重试。'));
      return undefined;
    }
  }

  /** Answers as soon as the prompt is there; what it cost is looked up afterwards. */
  async function generatePromptWithSettlement(request: PromptGenerationRequest): Promise<PromptGenerationResult> {
    // If this fails, the error goes to the caller and nothing is read anew.
    const result = await bridge.generatePrompt(request);
    loadTransactions().catch(() => undefined);
    // Only the balance is worth a warning, as the user has just paid; the ledger fails in silence.
    loadWallet().catch(() => showToast('提示词已生成并完成结算，但余额和流水暂未刷新。', 'warn'));
    return result;
  }

  /** Follows running jobs, and refreshes whenever the user comes back. Answers the function that stops it. */
  function start(): () => void {
    let pollTimer: ReturnType<typeof setInterval> | undefined;
    let isPolling = false;
    const poll = async (): Promise<void> => {
      // On a slow connection an answer can take longer than the period; without this, requests
      // would pile up.
      if (isPolling) return;
      isPolling = true;
      // The failure has to be caught here, or isPolling would stay true and end the polling for
      // good.
      await loadHistory().catch(() => undefined);
      isPolling = false;
    };
    // Runs whether or not anyone is signed in; askForMissing does nothing without a session.
    const missingTimer = setInterval(askForMissing, questionPause);
    // Negative, so that the first return counts even right after the page has loaded, when the
    // clock is near 0.
    let lastReturn = -focusRefreshGap;
    const handleReturn = (): void => {
      const now = performance.now();
      // Visibility changes are also reported when the window is hidden, which is no return. Of two
      // reports at 10000 and 10020 ms the second is only 20 ms later and is passed over.
      if (document.visibilityState !== 'visible' || now - lastReturn < focusRefreshGap) return;
      lastReturn = now;
      refreshInBackground();
    };
    window.addEventListener('focus', handleReturn);
    document.addEventListener('visibilitychange', handleReturn);
    return combineStops(
      store.watch(
        ({ session, historyJobs }) => [session?.userId, hasActiveJob(historyJobs)],
        () => {
          // Cleared first, so that two intervals never run side by side. Once no job is active any
          // more, none is started again.
          clearInterval(pollTimer);
          const { session, historyJobs } = store.get();
          if (session && hasActiveJob(historyJobs)) pollTimer = setInterval(() => void poll(), historyPollPeriod);
        },
        true,
      ),
      // What the cloud has taken on is reserved, and can't be spent again.
      store.watch(({ historyJobs }) => [listJobsInCloud(historyJobs)], loadWalletQuietly),
      store.watch(
        ({ page }) => [page],
        () => {
          // Opening the personal page is a moment to refresh too; leaving it is not.
          if (store.get().page === 'personal') refreshInBackground();
        },
      ),
      () => clearInterval(pollTimer),
      () => clearInterval(missingTimer),
      () => window.removeEventListener('focus', handleReturn),
      () => document.removeEventListener('visibilitychange', handleReturn),
    );
  }

  return {
    refreshStatus,
    refreshQuietly,
    refreshInBackground,
    loadCatalogue,
    loadHistory,
    loadWallet,
    loadDailyUsageTransactions,
    loadTransactionPage,
    loadUsageAnalytics,
    generatePromptWithSettlement,
    start,
  };
}
