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
  await vi.waitUntil(() => !studio.images.hasActiveWork() && !studio.outpaints.hasActiveWork());
  expect(standIn.control.log().filter(isOrder)).toEqual([]);
});
