/*
 * Runs the checkout logic without a page, against a bridge of mocks and a fake clock. Each test
 * opens a checkout with a plan already selected, changes what single bridge calls answer, and
 * reads the outcome from the store and the callbacks. Polling happens only when a test advances
 * the timers, which makes the order of competing answers predictable. The stop function ends each
 * checkout.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { LensmoraApi } from '../../../bridge/createLensmoraApi.ts';
import { createCheckout, paymentOrderPollIntervalMs } from '../../../renderer/account/recharge/createCheckout.ts';
import { getValidWechatCodeUrl } from '../../../renderer/account/recharge/checkoutState.ts';
import type { PaymentOrder, PaymentPlan, WalletSummary } from '../../../shared/records/wallet.ts';

// Must come before openCheckout, whose expiry time and polling both depend on the faked clock.
beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const plan: PaymentPlan = { id: 'p30', type: 'points', name: '300 积分', amountCents: 3000, points: 300 };
const methods = [
  { channel: 'alipay', enabled: true, mode: 'live' },
  { channel: 'wechat', enabled: true, mode: 'live' },
];
const wallet = { availableCents: 300 } as WalletSummary;

/**
 * By default every call succeeds: creating yields a pending WeChat order that expires in 15
 * minutes, refreshing leaves it pending, and no earlier orders are listed. Tests override single
 * answers after this returns, so start and selectPlan have already run with the defaults.
 */
function openCheckout() {
  const expiresAt = new Date(Date.now() + 900_000).toISOString();
  const order = { id: 'order-1', orderNo: 'TV1', channel: 'wechat', status: 'pending', expiresAt } as PaymentOrder;
  const code = { kind: 'wechat_native', codeUrl: 'weixin://wxpay/bizpayurl?pr=abc', expiresAt } as const;
  const bridge = {
    createPaymentOrder: vi.fn<LensmoraApi['createPaymentOrder']>(async () => ({ order, checkout: code })),
    getPaymentCheckout: vi.fn<LensmoraApi['getPaymentCheckout']>(async () => ({ order, checkout: code })),
    refreshPaymentOrder: vi.fn<LensmoraApi['refreshPaymentOrder']>(async () => order),
    getPaymentOrder: vi.fn<LensmoraApi['getPaymentOrder']>(async () => order),
    listPaymentOrders: vi.fn<LensmoraApi['listPaymentOrders']>(async () => []),
    getWallet: vi.fn<LensmoraApi['getWallet']>(async () => wallet),
    openAlipayCheckout: vi.fn<LensmoraApi['openAlipayCheckout']>(async () => undefined),
  };
  const onPaid = vi.fn<(paid: WalletSummary) => void>();
  const takeOrder = vi.fn<(order: PaymentOrder) => void>();
  const checkout = createCheckout(bridge);
  const stop = checkout.start(onPaid, { takeOrder, claimNews: () => true });
  checkout.selectPlan(plan, methods);
  return { checkout, bridge, order, onPaid, takeOrder, stop };
}

test('trying again orders the same thing once; another channel or a new start is another order', async () => {
  const { checkout, bridge, stop } = openCheckout();
  bridge.createPaymentOrder.mockRejectedValueOnce(new Error('网络中断'));
  await checkout.createRechargeOrder();
  expect(checkout.store.get()).toMatchObject({ order: null, isBusy: false, message: '网络中断' });
  await checkout.createRechargeOrder();
  // Selecting the plan again counts as a new start, even though the plan is the same.
  checkout.selectPlan(plan, methods);
  await checkout.createRechargeOrder();
  // The third argument is the key that marks repeated requests as one order. The calls are the
  // failed try, its retry and the order after the new start, so the first two keys must match and
  // the third must differ.
  const keys = bridge.createPaymentOrder.mock.calls.map(([, , key]) => key);
  expect(keys[1]).toBe(keys[0]);
  expect(keys[2]).not.toBe(keys[0]);
  stop();
});

test('a paid order is settled once and closes the dialog', async () => {
  const { checkout, bridge, order, onPaid, stop } = openCheckout();
  await checkout.createRechargeOrder();
  // An answer without a status must neither replace the pending order nor remove its code.
  bridge.refreshPaymentOrder.mockResolvedValueOnce({ id: order.id } as PaymentOrder); // says nothing
  await vi.advanceTimersByTimeAsync(paymentOrderPollIntervalMs);
  expect(checkout.store.get()).toMatchObject({ order: { status: 'pending' }, checkout: { kind: 'wechat_native' } });
  bridge.refreshPaymentOrder.mockResolvedValue({ ...order, status: 'paid' });
  // The refresh by hand and the timed poll overlap, and both can learn of the payment. Still,
  // onPaid may run only once.
  const byHand = checkout.refreshRechargeOrderStatus();
  await vi.advanceTimersByTimeAsync(paymentOrderPollIntervalMs);
  await byHand;
  expect(onPaid.mock.calls).toEqual([[wallet]]);
  // An empty plan is how the store shows that the dialog is closed.
  expect(checkout.store.get().plan).toBeNull();
  stop();
});

test('a wallet that cannot be read after the payment can be asked for again', async () => {
  const { checkout, bridge, order, onPaid, stop } = openCheckout();
  await checkout.createRechargeOrder();
  bridge.refreshPaymentOrder.mockResolvedValue({ ...order, status: 'paid' });
  // Only the first wallet read fails, so the retry below gets the wallet and can report the
  // payment.
  bridge.getWallet.mockRejectedValueOnce(new Error('网络中断'));
  await vi.advanceTimersByTimeAsync(paymentOrderPollIntervalMs);
  expect(checkout.store.get().message).toBe('支付已成功，但刷新积分失败：网络中断');
  checkout.retryWallet();
  // Advancing by zero lets pending promises settle without reaching the next poll.
  await vi.advanceTimersByTimeAsync(0);
  expect(onPaid).toHaveBeenCalledOnce();
  stop();
});

test('an order that was left open is paid, not ordered again; one that was paid meanwhile asks first', async () => {
  const { checkout, bridge, order, takeOrder, stop } = openCheckout();
  await checkout.createRechargeOrder();
  checkout.closeCheckout();
  // The plan id ties the listed order to the selected plan; the basic order has none.
  const left = { ...order, planId: plan.id };
  bridge.listPaymentOrders.mockResolvedValue([left]);
  checkout.selectPlan(plan, methods);
  await checkout.createRechargeOrder();
  expect(checkout.store.get().order?.id).toBe(order.id);
  // Still the single call from the first click: the second took up the listed order.
  expect(bridge.createPaymentOrder).toHaveBeenCalledOnce();
  checkout.closeCheckout();

  // Now the same order is listed as paid. The first click only shows the message, and the next one
  // really orders again.
  bridge.listPaymentOrders.mockResolvedValue([{ ...left, status: 'paid' }]);
  checkout.selectPlan(plan, methods);
  await checkout.createRechargeOrder();
  expect(checkout.store.get()).toMatchObject({ order: null, message: expect.stringContaining('已支付成功') });
  expect(bridge.createPaymentOrder).toHaveBeenCalledOnce();
  await checkout.createRechargeOrder();
  expect(bridge.createPaymentOrder).toHaveBeenCalledTimes(2);
  stop();
  // One entry for each of the four clicks: created, taken up again, found paid, and created anew.
  expect(takeOrder.mock.calls.map(([{ status }]) => status)).toEqual(['pending', 'pending', 'paid', 'pending']);
});

test('a plan that was paid twice on an earlier visit is no new payment, and is ordered at the second click', async () => {
  const { checkout, bridge, order, onPaid, stop } = openCheckout();
  const paid = { ...order, planId: plan.id, status: 'paid' };
  // Two paid orders for one plan must cost only one extra click, not one each.
  bridge.listPaymentOrders.mockResolvedValue([paid, { ...paid, id: 'order-2' }]);
  await checkout.createRechargeOrder();
  expect(checkout.store.get()).toMatchObject({ order: null, message: expect.stringContaining('已支付成功') });
  await checkout.createRechargeOrder();
  expect(bridge.createPaymentOrder).toHaveBeenCalledOnce();
  // Payments from an earlier visit must not be reported as if they had just happened.
  expect(onPaid).not.toHaveBeenCalled();
  stop();
});

test('an order open at another channel is mentioned before a second one is made, and ends it when it is paid', async () => {
  const { checkout, bridge, order, onPaid, stop } = openCheckout();
  // The listed order is a WeChat one, while the next line switches to Alipay. The first click
  // therefore warns without ordering, and the second goes ahead.
  bridge.listPaymentOrders.mockResolvedValue([{ ...order, planId: plan.id }]);
  checkout.selectChannel('alipay');
  await checkout.createRechargeOrder();
  expect(checkout.store.get().message).toContain('未完成的微信支付订单');
  expect(bridge.createPaymentOrder).not.toHaveBeenCalled();
  const second = { ...order, id: 'order-2', channel: 'alipay' };
  bridge.createPaymentOrder.mockResolvedValue({ order: second, checkout: null });
  await checkout.createRechargeOrder();
  expect(checkout.store.get().order).toBe(second);
  // The older order gets paid while the one on show stays pending. The poll must ask about both,
  // or the dialog would stay open after a payment.
  bridge.refreshPaymentOrder.mockImplementation(async (id) =>
    id === order.id ? { ...order, status: 'paid' } : second,
  );
  await vi.advanceTimersByTimeAsync(paymentOrderPollIntervalMs);
  expect(onPaid).toHaveBeenCalledOnce();
  expect(checkout.store.get().plan).toBeNull();
  stop();
});

test('a late answer does not bring the code of a paid order back', async () => {
  const { checkout, bridge, order, stop } = openCheckout();
  await checkout.createRechargeOrder();
  const late = Promise.withResolvers<PaymentOrder>();
  // The refresh by hand comes first and takes the hanging promise; the poll after it gets the paid
  // answer.
  bridge.refreshPaymentOrder.mockReturnValueOnce(late.promise).mockResolvedValue({ ...order, status: 'paid' });
  // With a readable wallet the payment would close the dialog, leaving no order to check at the
  // end.
  bridge.getWallet.mockRejectedValue(new Error('网络中断'));
  const byHand = checkout.refreshRechargeOrderStatus();
  await vi.advanceTimersByTimeAsync(paymentOrderPollIntervalMs);
  // The older request now answers with the outdated pending order, which must not overwrite the
  // paid one.
  late.resolve(order);
  await byHand;
  expect(checkout.store.get().order?.status).toBe('paid');
  stop();
});

test('an answer for a closed dialog changes nothing', async () => {
  const { checkout, bridge, order, stop } = openCheckout();
  // Held open so that the dialog can be closed while the order is still being created.
  const answer = Promise.withResolvers<never>();
  bridge.createPaymentOrder.mockReturnValueOnce(answer.promise);
  const creating = checkout.createRechargeOrder();
  checkout.closeCheckout();
  answer.resolve({ order, checkout: null } as never);
  await creating;
  expect(checkout.store.get()).toMatchObject({ plan: null, order: null, message: '' });
  stop();
});

// Spaces around the code are accepted; a missing pr value, a fragment or another scheme is
// refused. Only acceptance is checked, not the form in which the address comes back.
test.for([
  ['  weixin://wxpay/bizpayurl?pr=abc ', true],
  ['weixin://wxpay/bizpayurl?pr=', false],
  ['weixin://wxpay/bizpayurl?pr=abc#x', false],
  ['https://example.com/?pr=abc', false],
] as const)('the code of %s', ([codeUrl, isValid]) => {
  expect(getValidWechatCodeUrl({ kind: 'wechat_native', codeUrl, expiresAt: '' }) !== null).toBe(isValid);
});
