/*
 * Follows a payment order after its checkout was left, with time moved by hand. Each test starts
 * from leaveOrder, which opens a page, waits for its wallet and hands it a pending order; the test
 * then changes what the mocked refresh answers and advances the clock by polls or minutes. The
 * outcome is read from the toast, the wallet and the number of further refreshes.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { LensmoraApi } from '../../../bridge/createLensmoraApi.ts';
import { createCheckout, paymentOrderPollIntervalMs } from '../../../renderer/account/recharge/createCheckout.ts';
import type { PaymentOrder, WalletSummary } from '../../../shared/records/wallet.ts';
import { openTestPage } from '../../doubles/openTestPage.ts';

// Date is faked along with the timers, so the expiry of an order and the polls move on together.
beforeEach(
  () => void vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval', 'Date'] }),
);
afterEach(() => void vi.useRealTimers());

const received = '充值成功，积分已到账。';
const minute = 60_000;

async function leaveOrder() {
  const expiresAt = new Date(Date.now() + 15 * minute).toISOString();
  const order = { id: 'order-1', channel: 'wechat', status: 'pending', expiresAt } as PaymentOrder;
  const refreshPaymentOrder = vi.fn<LensmoraApi['refreshPaymentOrder']>(async () => order);
  const wallet = { availableCents: 0 } as WalletSummary;
  // Each read returns a fresh copy, so a test can change the amount in `wallet` and the page sees
  // it only when it reads again.
  const { page, bridge } = openTestPage({ refreshPaymentOrder, getWallet: async () => ({ ...wallet }) });
  await vi.waitFor(() => expect(page.store.get().wallet).not.toBeNull());
  page.payments.takeOrder(order);
  return { page, bridge, order, wallet, refreshPaymentOrder };
}

test('credits that are paid for after the checkout was left arrive, and are told once', async () => {
  const { page, order, wallet, refreshPaymentOrder } = await leaveOrder();
  // Still inside the 15 minutes of the order, so it must be followed up to here without a word of
  // payment.
  await vi.advanceTimersByTimeAsync(14 * minute);
  expect(page.store.get().toast.text).not.toBe(received);

  // The three polls that follow get an error, then an order without a status, then the paid one.
  // Neither of the first two may end the watch.
  refreshPaymentOrder.mockRejectedValueOnce(new Error('网络中断'));
  refreshPaymentOrder.mockResolvedValueOnce({ id: order.id } as PaymentOrder);
  refreshPaymentOrder.mockResolvedValue({ ...order, status: 'paid' });
  wallet.availableCents = 300;
  await vi.advanceTimersByTimeAsync(3 * paymentOrderPollIntervalMs);
  expect(page.store.get()).toMatchObject({ toast: { text: received }, wallet: { availableCents: 300 } });
  refreshPaymentOrder.mockClear();
  await vi.advanceTimersByTimeAsync(minute);
  expect(refreshPaymentOrder).not.toHaveBeenCalled();
});

test('a payment is told once when its order has been taken up again', async () => {
  const { page, bridge, order, refreshPaymentOrder } = await leaveOrder();
  const toasts: string[] = [];
  // Each toast is collected as it comes, since the store holds just the latest and a repeated one
  // would go unseen.
  page.store.watch(
    ({ toast }) => [toast],
    () => void toasts.push(page.store.get().toast.text),
  );
  const checkout = createCheckout(bridge.api);
  // The checkout announces payments through the page, so the count below covers both of them
  // following the same order.
  const stop = checkout.start(page.payments.announcePayment, page.payments);
  checkout.store.set({ order });
  refreshPaymentOrder.mockResolvedValue({ ...order, status: 'paid' });
  await vi.advanceTimersByTimeAsync(2 * paymentOrderPollIntervalMs);
  expect(toasts.filter((text) => text === received)).toHaveLength(1);
  expect(checkout.store.get().plan).toBeNull();
  stop();
});

// Each case is a name and the step that ends the watch. The first goes two minutes past the expiry
// at 15 minutes.
test.each<[string, (setting: Awaited<ReturnType<typeof leaveOrder>>) => Promise<unknown>]>([
  ['has expired', () => vi.advanceTimersByTimeAsync(17 * minute)],
  ['belongs to another user', async ({ page }) => page.session.resetUserState()],
  [
    'was left by a sign-out',
    async ({ page, order }) => {
      // The order is handed over after the reset, so forgetting the watched order at the reset
      // isn't enough: one that comes later must be refused too.
      page.session.resetUserState();
      page.payments.takeOrder(order);
    },
  ],
  ['was paid in the checkout', async ({ page, order }) => page.payments.takeOrder({ ...order, status: 'paid' })],
])('an order is not followed any more once it %s', async (_name, end) => {
  const setting = await leaveOrder();
  await end(setting);
  // Refreshes from before the end are legitimate, so they are dropped and only those of the next
  // minute count.
  setting.refreshPaymentOrder.mockClear();
  await vi.advanceTimersByTimeAsync(minute);
  expect(setting.refreshPaymentOrder).not.toHaveBeenCalled();
  expect(setting.page.store.get().toast.text).not.toBe(received);
});
