/*
 * Runs the backend client, the billing service and the embedded checkout against one local test
 * server, which can drop answers, shift its clock, end tokens and redirect. Each test signs up a
 * user of its own, so balances and order lists start from a known state. The tests follow a
 * payment from the order and its key, through the checkout address, to the credit in the wallet.
 */
import { randomUUID } from 'node:crypto';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { AlipayEmbeddedCheckoutController } from '../../../../main/billing/AlipayEmbeddedCheckoutController.ts';
import { requireEmbeddedAlipayCheckoutUrl } from '../../../../main/billing/alipayCheckoutUrl.ts';
import { BackendClient } from '../../../../main/cloud/BackendClient.ts';
import { BillingService } from '../../../../main/billing/BillingService.ts';
import type { ShellWindow, ViewPolicy } from '../../../../platform/index.ts';
import { type StandIn, startStandIn } from '../../../doubles/startStandIn.ts';

let server: StandIn;
let client: BackendClient;
beforeAll(async () => {
  server = await startStandIn();
});
afterAll(() => server.stop());
beforeEach(async () => {
  server.control.reset();
  client = new BackendClient(server.dataDir, server.url);
  await client.signUp({ username: randomUUID(), password: 'long enough' });
});

test('an order whose answer was lost is the same order at the next try, and is paid once', async () => {
  // One key for all the tries below: it is what lets the cloud recognize a repeated order.
  const key = randomUUID();
  const order = () => client.createPaymentOrder('wechat', 'points-30', key);
  // The order is carried out and only the answer gets lost, so the client can't tell whether it
  // exists.
  server.control.rule({ match: { path: '/api/payments/orders' }, action: { drop: 'after' } });
  await expect(order()).rejects.toThrow('无法连接云端账本服务，请检查网络连接后重试。');
  // Ending the access token makes the next try renew the session too, and it must still carry the
  // same key.
  server.control.token({ user: client.requireSession().userId, end: 'access' });
  const { order: first } = await order();
  expect((await order()).order.id).toBe(first.id);

  const billing = new BillingService(client);
  expect(await billing.refreshPaymentOrder(first.id)).toMatchObject({ id: first.id, status: 'paid' });
  expect(await client.listPaymentOrders()).toHaveLength(1);
  // A new account holds 2000, so one recharge of 300 gives 2300; a second credit would show as
  // 2600.
  expect(await client.getWallet()).toMatchObject({ availableCents: 2300, totalRechargedCents: 300 });
  const page = await client.listWalletTransactionPage({ type: 'recharge' });
  expect(page).toMatchObject({ total: 1, items: [{ type: 'recharge', amountCents: 300, balanceAfterCents: 2300 }] });
});

// The number is the cloud's offset from the local clock, hence the opposite sign: a local clock 15
// minutes fast sees a cloud at −15.
test.each([
  ['15 minutes fast', -15],
  ['right', 0],
  ['a day slow', 24 * 60],
])('by a clock that is %s, a payment code ends when the cloud means', async (_clock, minutesOfCloud) => {
  server.control.clock({ addMs: minutesOfCloud * 60_000 });
  await client.getWallet();
  const created = await client.createPaymentOrder('alipay', 'points-30', randomUUID());
  const { id } = created.order;
  const { order: refreshed } = await client.refreshPaymentOrder(id);
  const told = [created.checkout, created.order, refreshed, await client.getPaymentOrder(id)];
  // Measured on the local clock, since that is what the page is checked against. Rounding to
  // minutes absorbs the time the requests take.
  const minutesLeft = told.map((one) => Math.round((Date.parse(one?.expiresAt ?? '') - Date.now()) / 60_000));
  expect(minutesLeft).toEqual(told.map(() => 15));
  expect(requireEmbeddedAlipayCheckoutUrl(created, id)).toContain('https://');
  expect(() => requireEmbeddedAlipayCheckoutUrl(created, id, Date.now() + 16 * 60_000)).toThrow('当前不可用');
});

test('an answer without its orders is a failure, not an empty history', async () => {
  const strange = new BackendClient(server.dataDir, server.url, async () => Response.json({}));
  // With the session carried over, the rejection comes from the empty answer and not from a
  // missing sign-in.
  strange.currentSession = client.currentSession;
  await expect(strange.listPaymentOrders()).rejects.toThrow();
});

test('the page of a sandbox payment comes from the backend that sells through it', async () => {
  let policy: ViewPolicy | undefined;
  const view = { load: async () => undefined, setBounds: async () => undefined, close: async () => undefined };
  // Keeps the policy instead of opening a view, so the test can ask it for pages as the view
  // would. It is set only once mount has created the view.
  const createView = (_window: ShellWindow, viewPolicy: ViewPolicy) => {
    policy = viewPolicy;
    return view;
  };
  // oxlint-disable-next-line typescript/no-unsafe-class-instance-assignment -- a double
  const window = { destroyed: false, contentSize: { width: 1200, height: 800 } } as ShellWindow;
  const checkout = new AlipayEmbeddedCheckoutController(() => window, createView, server.url);

  const result = await client.createPaymentOrder('alipay', 'points-30', randomUUID());
  const orderId = result.order.id;
  const url = requireEmbeddedAlipayCheckoutUrl(result, orderId);
  const { userId } = client.requireSession();
  const bounds = { x: 0, y: 0, width: 284, height: 284 };
  await checkout.mount({ orderId, userId, bounds, resolveCheckoutUrl: async () => url });
  const page = await policy?.(url);
  expect(page).toBeInstanceOf(Response);
  expect(await (page as Response).text()).toContain('¥30.00');

  // Even a redirect within the same server is refused, so the page can't be swapped for another
  // address.
  server.control.rule({ action: { status: 302, headers: { location: `${server.url}/health` } } });
  await expect(policy?.(url)).rejects.toThrow();
});
