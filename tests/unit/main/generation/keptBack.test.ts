import { setTimeout as pause } from 'node:timers/promises';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { openStudio, type Studio } from '../../../doubles/openStudio.ts';
import { type PaidWish, paidWishes } from '../../../doubles/paidWishes.ts';
import { type StandIn, startStandIn } from '../../../doubles/startStandIn.ts';

let standIn: StandIn;
let studio: Studio;
beforeAll(async () => void (standIn = await startStandIn()));
afterAll(() => standIn.stop());
beforeEach(async () => void (studio = await openStudio(standIn)));
afterEach(async () => {
  standIn.control.release();
  standIn.control.reset();
  await studio.close();
});

const ignore = (): void => {};
/**
 * The pattern is anchored at both ends, so reads, cancels and downloads of a job do not count as
 * orders.
 */
const isOrder = ({ method, path }: { method: string; path: string }): boolean =>
  method === 'POST' && /^\/api\/generation\/(image|video)-jobs$/.test(path);

const stoppable = Object.entries<PaidWish>(paidWishes).filter(([, { stop }]) => stop);

test.for(stoppable)('%s: a stop while the photo is on its way orders nothing', async ([, wish]) => {
  const place = await wish.prepare(studio);
  const letPhotoArrive = studio.hold('/api/storage/status');
  const placed = place().catch(ignore);
  await vi.waitUntil(() => standIn.control.log().some(({ path }) => path === '/api/storage/status'));
  await wish.stop!(studio);
  letPhotoArrive();
  await placed;
  await vi.waitUntil(async () => (await wish.read(studio)).status === 'stopped');
  // The log is read only when the work has come to rest, because an order sent a moment later
  // would otherwise go unseen.
  await vi.waitUntil(() => !studio.images.hasActiveWork() && !studio.outpaints.hasActiveWork());
  expect(standIn.control.log().filter(isOrder)).toEqual([]);
});

test.for(Object.entries<PaidWish>(paidWishes))(
  '%s: a line that breaks while the photo is on its way orders nothing dearer later',
  async ([, wish]) => {
    const place = await wish.prepare(studio);
    let isCut = false;
    studio.meddle((path, send) => {
      if (!path.startsWith('/api/generation/input-assets')) return send();
      isCut = true;
      return Promise.reject(new TypeError('fetch failed'));
    });
    const placed = place().catch(ignore);
    await vi.waitUntil(() => isCut);
    // The price rises after the wish was placed at the old one. Resuming by itself must not order
    // at the new price, which the user has not seen.
    standIn.control.switch({ prices: 3 });
    await pause(300); // until whoever has read the old price has met the broken line
    studio.meddle((_path, send) => send());
    studio.pass(61_000);
    await Promise.all([
      studio.images.resumePendingJobs(studio.userId, ignore),
      studio.videos.resumePendingJobs(studio.userId, ignore),
      studio.canvasEdits.resumeForUser(studio.userId),
    ]);
    await placed;
    await vi.waitUntil(() => !studio.canvasEdits.hasActiveWork() && !studio.outpaints.hasActiveWork());
    expect(standIn.control.log().filter(isOrder)).toEqual([]);
    // Kinds of wishes differ in how they end here: some give up, others stay open for the user to
    // place again.
    expect(['failed', 'open']).toContain((await wish.read(studio)).status);
  },
);
