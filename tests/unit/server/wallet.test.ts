import { afterAll, beforeAll, expect, test } from 'vitest';
import { type StandIn, startStandIn } from '../../doubles/startStandIn.ts';

const day = 24 * 3_600_000;
let standIn: StandIn;
beforeAll(async () => {
  const started = Date.now();
  // Starts at 23:50 in Beijing, ten minutes before midnight, and runs on at normal speed.
  const clock = (): Date => new Date(Date.parse('2026-12-22T15:50:00.000Z') + Date.now() - started);
  standIn = await startStandIn({ clock });
});
afterAll(() => standIn.stop());

test('monthly credits go first and end with their month, unless they are held', async () => {
  // Signing in again later replaces send; the helpers below read the variable at each call and so
  // use the new session.
  let { send, id: user } = await standIn.signUp('seller');
  const readWallet = async () => (await send('GET', '/api/wallet')).body.wallet;
  const reserve = async (estimatedPoints: number) =>
    (await send('POST', '/api/usage/reserve', { estimatedPoints })).body.reservationId;
  const buyCard = async (key: string): Promise<void> => {
    const plan = { channel: 'wechat', planId: 'monthly-light' };
    const { order } = (await send('POST', '/api/payments/orders', plan, { 'idempotency-key': key })).body;
    standIn.control.order({ id: order.id, status: 'paid' });
  };
  standIn.control.credits({ user, permanent: 100 });
  await buyCard('one');
  const { monthlyExpiresAt } = await readWallet();
  await buyCard('two');
  const renewed = await readWallet();
  // 100 permanent credits and two cards of 360 make 820.
  expect(renewed).toMatchObject({ balancePoints: 820, monthlyPoints: 720, monthlyGrantedPoints: 720 });
  // A second card lengthens the month by 30 days instead of starting a new one.
  expect(Date.parse(renewed.monthlyExpiresAt) - Date.parse(monthlyExpiresAt)).toBe(30 * day);

  // The 700 come out of the 720 monthly credits, which leaves 20 of them and the 100 permanent
  // ones: 120 available.
  const reservationId = await reserve(700);
  expect(await readWallet()).toMatchObject({ availablePoints: 120, monthlyReservedPoints: 700 });
  // Two cards last 60 days, so both are over now.
  standIn.control.clock({ addMs: 61 * day });
  ({ send } = await standIn.signIn('seller'));
  // The 20 free monthly credits are gone, but the 700 held ones stay until the reservation is
  // settled.
  expect(await readWallet()).toMatchObject({ balancePoints: 800, availablePoints: 100, monthlyPoints: 700 });
  await send('POST', '/api/usage/commit', { reservationId, chargedPoints: 650 });
  // Of the 700, 650 are charged; the other 50 return after their month has ended and expire at
  // once.
  expect(await readWallet()).toMatchObject({ balancePoints: 100, monthlyPoints: 0, monthlyExpiresAt: null });

  const { items } = (await send('GET', '/api/wallet/transactions?limit=500')).body;
  // Newest first. From 820, the last three bookings take 20, 650 and 50, which leaves 100.
  expect(items.map((one: { type: string; amountPoints: number }) => [one.type, one.amountPoints])).toEqual([
    ['expiry', -50],
    ['usage', -650],
    ['expiry', -20],
    ['recharge', 360],
    ['recharge', 360],
    ['grant', 2000],
  ]);
});

test('usage is counted by days in Beijing', async () => {
  // Puts the clock back as well; the dates expected below depend on it.
  standIn.control.reset();
  const { send } = await standIn.signUp('analyst');
  const makePictures = async (key: string, outputCount: number): Promise<void> => {
    const form = new FormData();
    const size = { aspectRatio: '1:1', sizePresetId: '1k', outputFormat: 'jpeg', outputCount };
    const request = { modelId: 'doubao-seedream-4', capability: 'text_to_image_batch', prompt: '香水', ...size };
    form.set('request', JSON.stringify(request));
    await send('POST', '/api/generation/image-jobs', form, { 'idempotency-key': key });
  };
  await makePictures('before-midnight', 2);
  // One hour on, it is 00:50 in Beijing on the 23rd but still the 22nd in UTC, so counting by UTC
  // days would put both jobs on one day.
  standIn.control.clock({ addMs: day / 24 });
  await makePictures('after-midnight', 1);

  const { days, summary, range, mediaBreakdown, modelBreakdown } = (
    await send('GET', '/api/wallet/usage-analytics?days=7')
  ).body;
  // Midnight in Beijing is 16:00 UTC of the day before.
  expect(range).toMatchObject({ startDate: '2026-12-17', endDate: '2026-12-23', startAt: '2026-12-16T16:00:00.000Z' });
  // At 4 points a picture, two before midnight cost 8 and one after it costs 4.
  expect(days.map((one: { usedPoints: number }) => one.usedPoints)).toEqual([0, 0, 0, 0, 0, 8, 4]);
  // Three pictures from two jobs: usages and tasks count the jobs.
  const all = { usedPoints: 12, usageCount: 2, imageCount: 3, imageTaskCount: 2, taskCount: 2, videoCount: 0 };
  expect(summary).toMatchObject({ ...all, activeDays: 2 });
  expect(mediaBreakdown[0]).toMatchObject({ ...all, mediaType: 'image' });
  expect(modelBreakdown).toMatchObject([{ ...all, providerId: 'volcano', modelId: 'doubao-seedream-4' }]);

  const { items } = (await send('GET', '/api/wallet/usage-days/2026-12-22/transactions')).body;
  expect(items).toMatchObject([{ amountPoints: -8, note: '图片生成' }]);
  // With one entry a page and the newest first, page two holds the older usage.
  const page = await send('GET', '/api/wallet/transactions?page=2&pageSize=1&type=usage');
  expect(page.body).toMatchObject({ items: [{ amountPoints: -8 }], total: 2, totalPages: 2 });
});
