/*
 * Tests how the page keeps its session, wallet, models and history up to date when sources are
 * slow, fail or answer in the wrong order. The bridge double decides when and how a source
 * answers, and the store shows what the page has accepted. Two rules run through the tests: a
 * value that could not be read is unknown rather than zero or empty, and an answer that has been
 * overtaken must not replace newer state. Where retries or polling matter, fake timers stand in
 * for the waiting.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { formatBalance } from '../../../renderer/page/walletPoints.ts';
import { deriveImageWorkspace } from '../../../renderer/workspaces/deriveImageWorkspace.ts';
import type { ImageGenerationJob, ProductShotRequest } from '../../../shared/records/generation.ts';
import type { ManagedImageModel } from '../../../shared/records/models.ts';
import type { WalletSummary, WalletTransactionPage } from '../../../shared/records/wallet.ts';
import { anna, ben, cloudModel, createImage, createJob, openTestPage } from '../../doubles/openTestPage.ts';

afterEach(() => void vi.useRealTimers());

const request: ProductShotRequest = {
  providerId: 'tovira-cloud',
  modelId: 'gpt-image-2',
  sourceImagePath: '',
  presetIds: ['custom'],
  fidelity: 'strict',
  outputCount: 1,
  aspectRatio: '1:1',
  exportFormat: 'png',
};
const wallet = { availableCents: 500, balanceCents: 500, reservedCents: 0 } as unknown as WalletSummary;

test('a source that fails is named once, to whoever has asked, and holds up none of the others', async () => {
  const { page } = openTestPage({
    getSession: async () => null,
    getPromptServiceConfig: async () => {
      throw new Error('down');
    },
  });
  const { store, status } = page;
  const said: string[] = [];
  store.watch(
    ({ toast }) => [toast.key],
    () => said.push(store.get().toast.text),
  );
  const countNotices = (): number =>
    said.filter((text) => text === '暂未刷新提示词服务，其他可用内容会继续更新。').length;
  // The same source fails here too, but nobody asked for this refresh, so the user isn't told.
  await status.refreshQuietly();
  expect(countNotices()).toBe(0);
  await expect(status.refreshStatus()).resolves.toEqual({ stale: false, failedKeys: ['promptConfig'] });
  expect(countNotices()).toBe(1);
  // The other sources have been stored although one of them threw.
  expect(store.get()).toMatchObject({ areImageCataloguesLoaded: true, wallet: { availableCents: 1000 } });
});

test('models and their prices stay known when an answer lists none', async () => {
  // The first call pops the only list, and later calls get an empty one, which must not wipe the
  // known prices.
  const answers = [[{ modelId: 'gpt-image-2', pointsByQuality: { standard: 8 } } as unknown as ManagedImageModel]];
  const { page } = openTestPage({ listManagedImageModels: async () => answers.pop() ?? [] });
  await vi.waitUntil(() => page.store.get().managedImageModels.length > 0);
  await page.status.refreshStatus();
  expect(page.store.get().managedImageModels).toMatchObject([{ pointsByQuality: { standard: 8 } }]);
});

test('models that could not be read cost nobody 0 credits, and are asked for again', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval'] });
  let failures = 2;
  const { page } = openTestPage({
    listManagedImageModels: async () => {
      // Counts down from 2: the first two calls reach 1 and 0 and throw, the third reaches -1 and
      // answers.
      if ((failures -= 1) >= 0) throw new Error('busy');
      return [cloudModel];
    },
  });
  page.store.set({ imageModelId: cloudModel.modelId });
  await vi.advanceTimersByTimeAsync(100);
  // Without a model list the cost is marked as not priced, so it can't be shown as free.
  expect(deriveImageWorkspace(page.store.get()).isPriced).toBe(false);
  await vi.advanceTimersByTimeAsync(10_000);
  expect(deriveImageWorkspace(page.store.get())).toMatchObject({ isPriced: true, unitCost: 8, isConfigured: true });
});

test('the name that the user has taken elsewhere is shown', async () => {
  let username = anna.username;
  // The session is built anew on each call, so a later change of `username` reaches the page with
  // the next refresh.
  const { page } = openTestPage({ getSession: async () => ({ ...anna, username }) });
  await vi.waitUntil(() => page.store.get().session);
  username = '安娜家居';
  await page.status.refreshQuietly();
  await vi.waitFor(() => expect(page.store.get().session).toEqual({ ...anna, username }));
});

test('an empty history means nothing until it was read', async () => {
  const history = Promise.withResolvers<never[]>();
  const { page } = openTestPage({ listHistory: () => history.promise });
  await vi.waitUntil(() => page.store.get().session);
  // The session is there but the history is still pending. Until it arrives, an empty list must
  // not be taken for a user without jobs.
  expect(page.store.get().isHistoryRead).toBe(false);
  history.resolve([]);
  await vi.waitFor(() => expect(page.store.get().isHistoryRead).toBe(true));
});

test('following a running job does not throw away a slow refresh', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval'] });
  const histories = [createJob(request, { status: 'running', results: [] }), createJob(request)];
  const { page } = openTestPage({
    // The first read reports the job as running. The last entry is never shifted out, so later
    // reads keep reporting it as completed.
    listHistory: async () => [histories.length > 1 ? histories.shift()! : histories[0]!],
    getWallet: () => new Promise((resolve) => setTimeout(() => resolve(wallet), 5000)),
  });
  await vi.advanceTimersByTimeAsync(4000);
  // At 4 seconds polling has already seen the job finish, while the wallet, which needs 5, is
  // still on its way. Its answer must survive the history reads made in between.
  expect(page.store.get().historyJobs).toMatchObject([{ status: 'completed' }]);
  await vi.advanceTimersByTimeAsync(2000);
  expect(page.store.get().wallet).toMatchObject({ availableCents: 500 });
});

test('a balance that could not be read is not 0, refuses nothing, and is asked for again', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval'] });
  let failures = 2;
  const { page } = openTestPage({
    getWallet: async () => {
      if ((failures -= 1) >= 0) throw new Error('busy');
      return wallet;
    },
  });
  page.store.set({ importedImages: [createImage()] });
  await vi.advanceTimersByTimeAsync(100);
  expect(page.store.get().wallet).toBeNull();
  const { balance, blockReason } = deriveImageWorkspace(page.store.get());
  // An unknown balance must not block generation for lack of credits; the label says that it is
  // being read.
  expect(blockReason?.code).not.toBe('insufficient_balance');
  expect(formatBalance(balance)).toBe('读取中…');
  await vi.advanceTimersByTimeAsync(10_000);
  expect(deriveImageWorkspace(page.store.get()).balance).toBe(500);
});

test('what a job reserves is off the balance as soon as the cloud has taken the job', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval'] });
  const job = createJob(request, { status: 'running', results: [] });
  const history: ImageGenerationJob[] = [];
  let availableCents = 45;
  const { page, bridge } = openTestPage({
    // Hands out a copy, so the page doesn't share the array that the test changes below.
    listHistory: async () => [...history],
    getWallet: async () => ({ ...wallet, availableCents }),
  });
  await vi.advanceTimersByTimeAsync(100);
  history.push(job);
  const report = { jobId: job.id, presetId: 'custom', status: 'running', message: '云端生成中' } as const;
  bridge.emit('onGenerationProgress', report);
  await vi.advanceTimersByTimeAsync(100);
  availableCents = 5;
  // The remote id shows that the cloud has accepted the job. Until then the balance was still 45,
  // so the wallet has to be read again now to show the 5 that are left.
  history[0] = { ...job, remoteJobId: 'remote', updatedAt: new Date(1).toISOString() };
  await vi.advanceTimersByTimeAsync(4000);
  expect(page.store.get().wallet).toMatchObject({ availableCents: 5 });
});

test('answers that come after a change of the user change nothing', async () => {
  const answers: (() => void)[] = [];
  // Holds an answer back until the test calls its entry in `answers`, whichever request it belongs
  // to.
  const late = <Value>(value: Value): Promise<Value> => new Promise((resolve) => answers.push(() => resolve(value)));
  const { page } = openTestPage({
    listWalletTransactionPage: () => late({ items: [], page: 7 } as unknown as WalletTransactionPage),
    listGalleryItems: () => late([{ id: 'of-anna' }] as never),
  });
  const { store, status, session } = page;
  await vi.waitUntil(() => store.get().session);
  const refresh = status.refreshStatus();
  const ledger = status.loadTransactionPage();
  await session.logoutSession();
  store.set({ session: ben });
  // Both requests were made for the first user and are answered when the second is signed in. The
  // refresh reports itself as stale, and not as failed.
  for (const answer of answers) answer();
  await ledger;
  await expect(refresh).resolves.toEqual({ stale: true, failedKeys: [] });
  expect(store.get()).toMatchObject({ galleryItems: [], wallet: null, transactionPage: { value: null } });
});

test('the balance after a paid prompt stands when an earlier refresh answers late', async () => {
  const answers: ((points: number) => void)[] = [];
  const { page } = openTestPage({
    getWallet: () => new Promise((resolve) => answers.push((points) => resolve({ ...wallet, availableCents: points }))),
    generatePrompt: async () => ({ prompt: '柔光' }) as never,
  });
  const { store, status } = page;
  await vi.waitUntil(() => answers.length === 1);
  await status.generatePromptWithSettlement({} as never);
  // Entry 0 is the wallet request from start-up and entry 1 the one made after the paid prompt.
  // The newer is answered first, so the older 500 arrives late and must not replace 480.
  answers[1]!(480);
  await vi.waitUntil(() => store.get().wallet);
  answers[0]!(500);
  // One turn of the event loop lets the late answer be handled; checking straight away would pass
  // even if it were about to overwrite the balance.
  await new Promise((resolve) => setTimeout(resolve));
  expect(store.get().wallet).toMatchObject({ availableCents: 480 });
});
