import { setTimeout as pause } from 'node:timers/promises';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import type { ImageQueueItem } from '../../../../renderer/works/queueRecords.ts';
import type { Meddler } from '../../../doubles/createLine.ts';
import { createBareWindow, openSellerPage } from '../../../doubles/openSellerPage.ts';
import { openStudio } from '../../../doubles/openStudio.ts';
import { type StandIn, startStandIn } from '../../../doubles/startStandIn.ts';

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

const price = 8;
/**
 * SELLER_DAYS=3-5 runs the seeds 3, 4 and 5. Each seed becomes a test of its own, so a failing day
 * can be run alone as 4-4.
 */
const [first = 1, last = 6] = (process.env['SELLER_DAYS'] ?? '1-6').split('-').map(Number);

/** The same numbers for the same seed. */
function createDice(seed: number): (sides: number) => number {
  // Each roll moves the state on, so one more or one fewer roll changes every later choice of that
  // day. Seed 1 starts at 7919, the first roll makes it 382258049, and with six sides that gives
  // 5. The products stay far below 2^53, so the arithmetic is exact. A seed only repeats the
  // rolls: pauses and requests still run in real time.
  let state = seed * 7919;
  return (sides) => {
    state = (state * 48271) % 2147483647;
    return state % sides;
  };
}

/** What the seller has wished: of each product at least and at most so many pictures. */
function createWishes() {
  const counts = new Map<string, [least: number, most: number]>();
  const read = (name: string): [number, number] => counts.get(name) ?? [0, 0];
  // Both bounds move together for an order, but a stop lowers only the least. Ordered, stopped and
  // ordered again, a product goes from [1, 1] to [0, 1] to [1, 2], because the first picture may
  // have been made before the stop. The floor of 0 keeps a stop of something never ordered, such
  // as a draft, from cancelling a later order.
  const add = (name: string, least: number, most: number): void => {
    const [knownLeast, knownMost] = read(name);
    counts.set(name, [Math.max(0, knownLeast + least), knownMost + most]);
  };
  return {
    read,
    order: (name: string) => add(name, 1, 1),
    /** A failure has left the wish as it was. */
    repeat: (name: string) => read(name)[0] === 0 && add(name, 1, 1),
    /** It may have been made already. */
    stop: (name: string) => add(name, -1, 0),
  };
}

/**
 * The product's number is the first word of every prompt and survives each edit, so pictures made
 * from old and new wordings count for the same product.
 */
const readName = (prompt = ''): string => prompt.split(' ')[0]!;
const nameOf = ({ snapshot }: ImageQueueItem): string => readName(snapshot.request.productBrief);

test.for(Array.from({ length: last - first + 1 }, (_, index) => first + index))(
  'on day %i of a seller all that was wished is made, and nothing else is paid',
  async (seed) => {
    const roll = createDice(seed);
    const log: string[] = [];
    let studio = await openStudio(standIn, { retryWindowMs: 0, requestTimeoutMs: 500 });
    let { page, whenSaved, close } = await openSellerPage(studio);
    const wishes = createWishes();
    let productCount = 0;
    const queue = (): ImageQueueItem[] => page.store.get().imageQueue;
    /** By the key of the order, in credits. */
    const agreedPrices = new Map<string, number>();
    // Runs after each act, because an order appears in the queue only for a while and its price
    // has to be known when the day is settled. A later price under the same key replaces the
    // earlier one.
    const noteOrders = (): void => queue().forEach(({ order }) => order && agreedPrices.set(order.key, order.price));
    const findRunning = (): ImageQueueItem | undefined => queue().find(({ status }) => status === 'running');
    /** Orders that have gone out, and those that may have when a price changed: they go on whatever they cost. */
    const sent = new Set<string | undefined>();
    // The orders in this set have no price limit at the end. It is a snapshot taken at the latest
    // price change, while the set above keeps growing.
    let sentBefore = new Set<string | undefined>();
    // Each way of meddling goes through this wrapper, so an image order is noted as sent even when
    // the answer function then drops it. The key is read before the answer, while the item is
    // still the running one.
    const meddle = (answer: Meddler): void =>
      studio.meddle((path, send) => {
        if (path === '/api/generation/image-jobs') sent.add(findRunning()?.order?.key);
        return answer(path, send);
      });
    meddle((_path, send) => send());
    const pick = (...statuses: string[]): ImageQueueItem | undefined => {
      // Copies that are open for editing are left out, since they belong to the adjust act. With
      // no match the dice get one side instead of none: a remainder by 0 would be NaN, while index
      // 0 of an empty list gives undefined, which the callers check.
      const items = queue().filter(({ status, editedFrom }) => statuses.includes(status) && !editedFrom);
      return items[roll(items.length || 1)];
    };
    /** Without credits the page takes no order. */
    const describe = (status: 'draft' | 'queued'): void => {
      // The number is used up even if the page refuses the order. Such a product keeps the bounds
      // [0, 0], so a single picture of it fails the day.
      const name = `${(productCount += 1)}`;
      page.imageInputs.setImagePrompt(`${name} 放在木桌上。`);
      const isTaken = page.imageGeneration.enqueueImageConfiguration(status);
      if (isTaken && status === 'queued') wishes.order(name);
    };
    // The full stop marks a finished sentence. The check at the end of the day relies on it to
    // find pictures made from half a prompt.
    const finishSentence = (item: ImageQueueItem): void => {
      page.imageGeneration.changeQueueItemPrompt(item.id, `${nameOf(item)} 把杯子放在窗边。`);
      page.imageGeneration.setTypedItem(null);
    };
    const isOpen = ({ status }: ImageQueueItem): boolean => ['queued', 'running'].includes(status);

    // The dice choose by position in this object, so adding, removing or moving an act gives every
    // seed another day.
    const acts: Record<string, () => unknown> = {
      order: () => describe('queued'),
      draft: () => describe('draft'),
      start: () => {
        for (const item of queue()) {
          if (item.status !== 'draft' || item.editedFrom) continue;
          // A sentence that a kill has cut off is finished first.
          if (!item.snapshot.request.productBrief!.endsWith('。')) finishSentence(item);
          // A draft counts as wished only from here on; writing it down books nothing.
          wishes.order(nameOf(item));
        }
        page.imageGeneration.startImageDrafts();
      },
      type: async () => {
        const item = pick('queued', 'draft');
        if (!item) return;
        // The item is marked as being typed before its half sentence goes in, and the mark stays
        // during the pause. An order sent in that time would show up at the end as a prompt
        // without its full stop.
        page.imageGeneration.setTypedItem(item.id);
        page.imageGeneration.changeQueueItemPrompt(item.id, `${nameOf(item)} 把杯子放在`);
        await pause(roll(60));
        if (roll(4) === 0) {
          if (item.status === 'queued') wishes.stop(nameOf(item)); // nobody knows how the sentence was to end
          return acts['kill']!();
        }
        finishSentence(item);
      },
      adjust: async () => {
        const item = pick('queued', 'draft', 'failed', 'canceled', 'completed');
        if (!item) return;
        page.imageGeneration.editImageQueueItem(item.id);
        // Editing may not open at once. Without this check the new prompt below would be saved as
        // a separate draft rather than as the edit.
        if (!queue().some(({ editedFrom }) => editedFrom)) return; // its stop isn't confirmed yet
        await pause(roll(30));
        if (roll(2)) return page.imageGeneration.cancelImageQueueEdit();
        page.imageInputs.setImagePrompt(`${nameOf(item)} 换成蓝色。`);
        const isSaved = page.imageGeneration.enqueueImageConfiguration('draft');
        if (!isSaved) return page.imageGeneration.cancelImageQueueEdit(); // it lacks credits
        // A queued item gets a stop and a new order, [1, 1] to [1, 2], as the old wording may
        // already have been made. A failed one only loses its wish, because its replacement waits
        // as a draft until the start act. Drafts, canceled and completed items change nothing
        // here.
        if (['queued', 'failed'].includes(item.status)) wishes.stop(nameOf(item));
        if (item.status === 'queued') wishes.order(nameOf(item));
      },
      cancel: async () => {
        const item = pick('running');
        // Without a current job id there is nothing to cancel yet, so the wish must stay as it is.
        if (!item || !page.store.get().currentImageJobId) return;
        wishes.stop(nameOf(item));
        await page.imageGeneration.cancelImageGeneration();
      },
      remove: () => {
        const item = pick('queued', 'draft', 'failed');
        if (!item) return;
        wishes.stop(nameOf(item));
        page.imageGeneration.removeImageQueueItem(item.id);
      },
      retry: () => {
        const item = pick('failed', 'canceled');
        if (!item) return;
        page.imageGeneration.retryQueueItem(item.id);
        // The page may decline the retry, so the wish is renewed only if the item is really queued
        // or running afterwards.
        if (isOpen(queue().find(({ id }) => id === item.id)!)) wishes.repeat(nameOf(item));
      },
      'retry card': () => {
        const [failure] = page.store.get().imageFailures;
        if (!failure) return;
        wishes.repeat(readName(failure.job.request.productBrief));
        page.imageGeneration.retryFailedTemplates(failure.job);
      },
      'run dry': async () => {
        const wallet = await studio.client.getWallet().catch(() => undefined);
        // The balance is replaced only while nothing is reserved, and a failed wallet request
        // skips the act. The dice leave 0, 8 or 16 credits, enough for at most two pictures at the
        // basic price.
        if (wallet?.reservedCents === 0) standIn.control.credits({ user: studio.userId, permanent: roll(3) * price });
      },
      'top up': () => {
        standIn.control.credits({ user: studio.userId, permanent: 5000 });
        // The wishes are booked before the retry, because the retry changes the status by which
        // these items are found.
        for (const item of queue()) if (item.order?.isUnpaid && item.status === 'failed') wishes.repeat(nameOf(item));
        page.imageGeneration.retryUnpaidItems();
      },
      'change prices': () => {
        // The running order is added because it may go out at the old price while the switch takes
        // place.
        sentBefore = new Set([...sent, findRunning()?.order?.key]);
        standIn.control.switch({ prices: 1 + roll(3) });
      },
      flicker: () => {
        // Between one and four requests fail, then the rest pass. One roll decides for the whole
        // spell whether the cloud receives them and only the answer is lost, or whether they never
        // leave. To the app both look the same, but in the first case the work may have been done
        // and charged.
        let left = 1 + roll(4);
        const isAnswerLost = roll(2) === 0;
        meddle(async (_path, send) => {
          if ((left -= 1) < 0) return send();
          if (isAnswerLost) await send();
          throw new TypeError('fetch failed');
        });
      },
      busy: () => standIn.control.job({ next: { hold: true } }),
      spoil: () => standIn.control.job({ next: { make: 0 } }),
      release: () => standIn.control.release(),
      wait: () => pause(roll(150)),
      kill: async () => {
        // The order matters. The page's state is saved first, so the restart finds the queue as
        // the seller left it. Pending jobs are then noted as sent, because the next start may take
        // them up again whatever they cost. Only after that does the studio die and the old page
        // close.
        await whenSaved();
        const open = studio.database.listPendingImageJobs(studio.userId);
        for (const { request } of open) sent.add(request.idempotencyKey);
        studio.die();
        studio.fillDisk(true); // nothing that was under way may write into the next start
        close();
        studio = await studio.restart();
        ({ page, whenSaved, close } = await openSellerPage(studio));
        // The meddler belonged to the studio that died. Without a new one, orders after the
        // restart would not be noted as sent, and a flicker act would be the first to record them
        // again.
        meddle((_path, send) => send());
      },
    };

    for (let count = 0; count < 40; count += 1) {
      const name = Object.keys(acts)[roll(Object.keys(acts).length)]!;
      log.push(name);
      await acts[name]!();
      noteOrders();
      await pause(roll(20));
    }

    // In the evening everything is well again, and what has failed is ordered once more.
    meddle((_path, send) => send());
    page.imageGeneration.cancelImageQueueEdit();
    // Each round repeats the whole recovery, since a hold, a spoiled job or an empty wallet left
    // over from the day may strike only now. The retry below books no new wish: its item still has
    // a least above 0, so a second picture would break the upper bound.
    await vi.waitUntil(
      async () => {
        acts['release']!();
        acts['top up']!();
        noteOrders();
        window.dispatchEvent(new Event('online'));
        await page.status.loadHistory();
        for (const item of queue()) {
          if (item.status === 'failed' && wishes.read(nameOf(item))[0] > 0)
            page.imageGeneration.retryQueueItem(item.id);
        }
        noteOrders();
        return (
          studio.database.listPendingImageJobs(studio.userId).length === 0 &&
          !queue().some(isOpen) &&
          !queue().some((item) => item.status === 'failed' && wishes.read(nameOf(item))[0] > 0)
        );
      },
      { timeout: 30_000, interval: 50 },
    );
    const jobs = studio.database.listJobs(studio.userId);
    // One entry for each finished picture, not for each job, so a job without results adds nothing
    // to the count.
    const made = jobs.flatMap((job) =>
      job.mediaType === 'image' ? job.results.map(() => job.request.productBrief!) : [],
    );
    const story = log.join(', ');
    for (let index = 1; index <= productCount; index += 1) {
      const count = made.filter((prompt) => readName(prompt) === `${index}`).length;
      const [least, most] = wishes.read(`${index}`);
      expect(count, `product ${index} after ${story}`).toBeGreaterThanOrEqual(least);
      expect(count, `product ${index} after ${story}`).toBeLessThanOrEqual(most);
    }
    expect(made.filter((prompt) => !prompt.endsWith('。'))).toEqual([]);
    let charge = 0;
    for (const { request, results, chargedPoints = 0 } of jobs) {
      charge += chargedPoints;
      // Paid and made must go together: a job without pictures costs nothing, and one with
      // pictures costs something.
      expect(chargedPoints > 0, `paid for pictures after ${story}`).toBe(results.length > 0);
      const key = request.idempotencyKey!;
      // An order may cost less than agreed but not more, unless it had possibly gone out before
      // the latest price change.
      const most = sentBefore.has(key) ? Infinity : agreedPrices.get(key)!;
      expect(chargedPoints, `a price after ${story}`).toBeLessThanOrEqual(most);
    }
    // The sum of the local jobs must equal what the cloud has taken, which also reveals a charge
    // that no local job knows of.
    expect(await studio.readCharge()).toBe(charge);
    close();
    await studio.close();
  },
);

test.for([409, 404])('a stop that the cloud answers with %i holds nobody up', async (status) => {
  const studio = await openStudio(standIn);
  const { page, close } = await openSellerPage(studio);
  const { imageGeneration, store } = page;
  const statuses = (): string =>
    store
      .get()
      .imageQueue.map((item) => item.status)
      .join();
  // The rule outlasts every repeated attempt, so no cancel request succeeds in this test.
  standIn.control.rule({ match: { path: '/api/generation/image-jobs/*/cancel' }, times: 1000, action: { status } });
  standIn.control.job({ next: { hold: true } });
  for (const prompt of ['木桌上', '窗边']) {
    page.imageInputs.setImagePrompt(prompt);
    imageGeneration.requestImageGeneration();
  }
  // The stop has to meet a job that the cloud already knows, so this waits until the first job has
  // its remote id. Its hold applies to that job alone.
  await vi.waitUntil(async () => {
    await page.status.loadHistory();
    return store.get().currentImageJobId && studio.database.listJobs(studio.userId)[0]?.remoteJobId;
  });
  await imageGeneration.cancelImageGeneration();
  // The second order finishes while the first is still held by the cloud and merely shown as
  // canceled.
  await vi.waitUntil(() => statuses() === 'canceled,completed');

  standIn.control.release();
  await vi.waitUntil(async () => {
    await page.status.loadHistory();
    return statuses() === 'completed,completed'; // it was made, and is paid
  });
  // Both pictures are charged, 2 × 8 = 16, because the refused stop did not prevent the first.
  expect(await studio.readCharge()).toBe(2 * price);
  close();
  await studio.close();
});
