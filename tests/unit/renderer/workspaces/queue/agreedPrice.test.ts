import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import type { AppState } from '../../../../../renderer/page/AppState.ts';
import type { AnyQueueItem } from '../../../../../renderer/works/queueRecords.ts';
import { createBareWindow, openSellerPage, type SellerPage } from '../../../../doubles/openSellerPage.ts';
import { openStudio } from '../../../../doubles/openStudio.ts';
import { type StandIn, startStandIn } from '../../../../doubles/startStandIn.ts';

let standIn: StandIn;
beforeAll(async () => {
  for (const [name, value] of Object.entries(createBareWindow())) vi.stubGlobal(name, value);
  standIn = await startStandIn();
});
beforeEach(() => standIn.control.reset());
afterAll(async () => {
  await standIn.stop();
  vi.unstubAllGlobals();
});

/**
 * What the shared steps need to know of one kind of order: how to read its queue, place an order
 * and retry what was not paid, and what one order costs before prices rise.
 */
interface Wish {
  read: (state: AppState) => readonly AnyQueueItem[];
  order: (seller: SellerPage, prompt: string) => Promise<void>;
  retry: (seller: SellerPage) => void;
  price: number;
}

const pictures: Pick<Wish, 'read' | 'retry'> = {
  read: ({ imageQueue }) => imageQueue,
  retry: ({ page }) => page.imageGeneration.retryUnpaidItems(),
};

/**
 * With satisfies the keys stay known, so a later test can take one wish by its name.
 */
const wishes = {
  'a picture of the cloud': {
    ...pictures,
    price: 8,
    order: async ({ page }, prompt) => {
      page.imageInputs.setImagePrompt(prompt);
      page.imageGeneration.enqueueImageConfiguration('queued');
    },
  },
  'a picture of another provider': {
    ...pictures,
    price: 4,
    order: async ({ page }, prompt) => {
      page.store.set({ imageProviderId: 'volcano', imageModelId: 'doubao-seedream-5-lite', imagePrompt: prompt });
      // Without the quote the entry would have no agreed price to be held to.
      await page.store.until(({ domesticQuote }) => domesticQuote.value !== null);
      page.imageGeneration.enqueueImageConfiguration('queued');
    },
  },
  'a film': {
    read: ({ videoQueue }) => videoQueue,
    retry: ({ page }) => page.videoGeneration.retryUnpaidItems(),
    price: 40,
    order: async ({ page }, videoPrompt) => {
      page.store.set(({ importedImages }) => ({ firstFrames: importedImages, videoPrompt }));
      await page.store.until(({ videoQuote }) => videoQuote.value !== null);
      page.videoGeneration.enqueueVideoConfiguration('queued');
    },
  },
} satisfies Record<string, Wish>;

test.for(Object.entries<Wish>(wishes))('%s that waits is not ordered at a higher price', async ([, wish]) => {
  const studio = await openStudio(standIn);
  const seller = await openSellerPage(studio);
  const { store } = seller.page;
  // Compares the whole queue in its order, so an extra or missing entry keeps the wait going.
  const whenStatuses = (...statuses: string[]) =>
    store.until(
      (state) =>
        wish
          .read(state)
          .map(({ status }) => status)
          .join() === statuses.join(),
    );
  // The first job is held at the cloud, which keeps the two after it in the queue.
  standIn.control.job({ next: { hold: true } });
  for (const prompt of ['放在木桌上', '放在窗边', '放在石头上']) await wish.order(seller, prompt);
  await whenStatuses('running', 'queued', 'queued');
  // The first order must have reached the cloud before prices change, or it could be refused like
  // the others.
  await vi.waitUntil(() => studio.database.listJobs(studio.userId)[0]?.remoteJobId);

  standIn.control.switch({ prices: 1.5 });
  standIn.control.release();
  await whenStatuses('completed', 'failed', 'failed');
  expect(await studio.readCharge()).toBe(wish.price);
  expect(wish.read(store.get())[1]!.errorMessage).toContain(`${wish.price}积分涨到 ${1.5 * wish.price}积分`);

  wish.retry(seller);
  await whenStatuses('completed', 'completed', 'completed');
  // One order at the old price and two at 1.5 times that make 1 + 2 * 1.5 = 4 prices, which is 32
  // for the picture of the cloud.
  expect(await studio.readCharge()).toBe(4 * wish.price);
  seller.close();
  await studio.close();
});

const readStatuses = (wish: Wish, { page }: SellerPage): string =>
  wish
    .read(page.store.get())
    .map(({ status }) => status)
    .join();

test.for(Object.entries<Wish>(wishes))(
  '%s that was ordered without a line is not paid dearer after a restart',
  async ([, wish]) => {
    const studio = await openStudio(standIn);
    const seller = await openSellerPage(studio);
    const isOrdered = (): boolean => wish.read(seller.page.store.get()).length > 0;
    // Requests pass until the entry is in the queue, since a quote has to arrive first; from then
    // on nothing gets through.
    studio.meddle((_path, send) => (isOrdered() ? Promise.reject(new TypeError('fetch failed')) : send()));
    await wish.order(seller, '放在木桌上');
    await vi.waitUntil(() => seller.page.store.get().obstacle);
    // The entry must be saved before the page closes, as the page opened after the restart has to
    // find it again.
    await seller.whenSaved();
    seller.close();

    standIn.control.switch({ prices: 3 });
    const next = await studio.restart();
    const later = await openSellerPage(next);
    await vi.waitUntil(() => readStatuses(wish, later) === 'failed');
    expect(await next.readCharge()).toBe(0);
    wish.retry(later);
    await vi.waitUntil(() => readStatuses(wish, later) === 'completed');
    expect(await next.readCharge()).toBe(3 * wish.price);
    later.close();
    await next.close();
  },
);

test.for(Object.entries<Wish>(wishes))(
  '%s is not paid dearer when only its photo was on the way as the line broke',
  async ([, wish]) => {
    const studio = await openStudio(standIn);
    const seller = await openSellerPage(studio);
    const { store } = seller.page;
    studio.meddle((path, send) =>
      path.startsWith('/api/generation/input-assets') ? Promise.reject(new TypeError('fetch failed')) : send(),
    );
    await wish.order(seller, '放在木桌上');
    await vi.waitUntil(() => store.get().obstacle);
    // The price rises before the line is back, so the next attempt already meets the new one.
    standIn.control.switch({ prices: 3 });
    studio.meddle((_path, send) => send());
    await vi.waitUntil(() => readStatuses(wish, seller) === 'failed');
    expect(await studio.readCharge()).toBe(0);
    wish.retry(seller);
    await vi.waitUntil(() => readStatuses(wish, seller) === 'completed');
    expect(await studio.readCharge()).toBe(3 * wish.price);
    seller.close();
    await studio.close();
  },
);

test.for(Object.entries<Wish>(wishes))(
  '%s is not paid dearer when the user left while its photo was on the way',
  async ([, wish]) => {
    const studio = await openStudio(standIn);
    const seller = await openSellerPage(studio);
    const letPhotoArrive = studio.hold('/api/storage/status');
    await wish.order(seller, '放在木桌上');
    await vi.waitUntil(() => standIn.control.log().some(({ path }) => path === '/api/storage/status'));
    studio.meddle(() => Promise.reject(new TypeError('fetch failed'))); // the page, too, gets nothing done any more
    await Promise.all([studio.images.suspendUser(studio.userId), studio.videos.suspendUser(studio.userId)]);
    // The photo arrives after the suspension, and the work has to come to rest before the page is
    // saved and the studio restarted.
    letPhotoArrive();
    await vi.waitUntil(() => !studio.images.hasActiveWork() && !studio.videos.hasActiveWork());
    await seller.whenSaved();
    seller.close();

    standIn.control.switch({ prices: 3 });
    const next = await studio.restart();
    // Pending jobs are taken up before the page opens, so neither this step nor the page may pay
    // the new price.
    await Promise.all([
      next.images.resumePendingJobs(next.userId, () => {}),
      next.videos.resumePendingJobs(next.userId, () => {}),
    ]);
    const later = await openSellerPage(next);
    await vi.waitUntil(() => readStatuses(wish, later) === 'failed');
    expect(await next.readCharge()).toBe(0);
    later.close();
    await next.close();
  },
);

test('what a partly failed order still owes is not ordered at a higher price', async () => {
  const wish = wishes['a picture of the cloud'];
  const studio = await openStudio(standIn);
  const seller = await openSellerPage(studio);
  const { store, imageGeneration, status } = seller.page;
  store.set({ imageOutputCount: 3, imageCapability: 'image_to_image_batch' });
  standIn.control.job({ next: { make: 1 } });
  await wish.order(seller, '放在木桌上');
  await vi.waitUntil(() => readStatuses(wish, seller) === 'partial');
  standIn.control.switch({ prices: 3 });
  // The page now knows the new price itself, and still the retry is held to the old one.
  await status.loadCatalogue('managedImageModels');
  imageGeneration.retryFailedTemplates(store.get().activeImageJob);
  await vi.waitUntil(() => readStatuses(wish, seller) === 'partial,failed');
  // Two of three pictures are owed: 2 * 8 = 16 before and 2 * 24 = 48 now. The one that was made
  // stays paid with 8.
  expect(store.get().imageQueue[1]!.errorMessage).toContain('16积分涨到 48积分');
  expect(await studio.readCharge()).toBe(8);
  seller.close();
  await studio.close();
});

test.for([true, false])(
  'a draft that was made before its price had arrived starts, whether it came since: %s',
  async (comes) => {
    const studio = await openStudio(standIn);
    const seller = await openSellerPage(studio);
    const { store, imageGeneration } = seller.page;
    const path = '/api/generation/image-quotes';
    const letPriceThrough = studio.hold(path);
    store.set({ imageProviderId: 'volcano', imageModelId: 'doubao-seedream-5-lite', imagePrompt: '放在木桌上' });
    // Unlike the wish for this provider above, this does not wait for the quote, so the draft is
    // made without a price.
    imageGeneration.enqueueImageConfiguration('draft');
    if (comes) {
      letPriceThrough();
      await store.until(({ imageQueue }) => imageQueue[0]!.snapshot.estimatedCostCents === 4);
    }
    imageGeneration.startImageDrafts();
    await store.until(({ imageQueue }) => imageQueue[0]!.status === 'completed');
    expect(await studio.readCharge()).toBe(4);
    // If the price has not come, its request is still held here and has to go before the page
    // closes.
    letPriceThrough();
    seller.close();
    await studio.close();
  },
);
