/*
 * Mounts payment pages through the real controller on a stage that records views instead of
 * showing them. A mount asks for the address, creates a view and loads the page; another order or
 * a close may come in between these steps. The tests hold back an address or a load with promises
 * of their own and look at what is left in `views`, where closed ones stay listed.
 */
import { expect, test } from 'vitest';
import { AlipayEmbeddedCheckoutController } from '../../../../main/billing/AlipayEmbeddedCheckoutController.ts';
import type { ShellWindow, ViewBounds, ViewPolicy } from '../../../../platform/index.ts';

const bounds = { x: 0, y: 0, width: 284, height: 284 };
const page = 'https://openapi.alipay.com/gateway';

/**
 * Passed where the address should not be asked for, or where asking has to fail.
 */
const failToResolve = (): Promise<string> => Promise.reject(new Error('the order is gone'));

/** Records what is on screen; `load` waits where a test says so. */
function createStage() {
  const views: { url?: string; x: number; isClosed: boolean; policy: ViewPolicy }[] = [];
  // Read at each load, so a test can change how the next page loads while an earlier one is still
  // pending.
  const state = { load: (): Promise<void> => Promise.resolve() };
  const createView = (_window: ShellWindow, policy: ViewPolicy) => {
    // `x` stands for the whole position; NaN shows that the view has not been placed yet.
    const view = { url: '', x: NaN, isClosed: false, policy };
    views.push(view);
    return {
      load: (url: string, { x }: ViewBounds) => {
        Object.assign(view, { url, x });
        return state.load();
      },
      setBounds: async ({ x }: ViewBounds) => void (view.x = x),
      close: async () => void (view.isClosed = true),
    };
  };
  // oxlint-disable-next-line typescript/no-unsafe-class-instance-assignment -- a double
  const window = { destroyed: false, contentSize: { width: 1200, height: 800 } } as ShellWindow;
  const controller = new AlipayEmbeddedCheckoutController(() => window, createView, 'http://127.0.0.1:1');
  const mount = (orderId: string, resolveCheckoutUrl = async () => page, x = 0) =>
    controller.mount({ orderId, userId: 'u1', bounds: { ...bounds, x }, resolveCheckoutUrl });
  return { controller, mount, state, views };
}

test('the same order only moves; another one replaces it', async () => {
  const { controller, mount, views } = createStage();
  await mount('o1');
  // Succeeds although the resolver would fail: the order is on screen already, so it just moves to
  // 40.
  await mount('o1', failToResolve, 40);
  // The order is right but the user is not, so `x` stays at 40 and does not become 60.
  await controller.resize('o1', 'u2', { ...bounds, x: 60 });
  expect(views).toMatchObject([{ url: page, x: 40, isClosed: false }]);
  expect([page, 'https://alipay-sandbox.localhost/'].map((url) => views[0]?.policy(url))).toEqual([true, false]);
  controller.close('o2');
  await mount('o2');
  expect(views).toMatchObject([{ isClosed: true }, { isClosed: false }]);
  // Without an order id whatever is on screen is closed.
  controller.close();
  expect(views[1]).toMatchObject({ isClosed: true });
});

test('a page that was overtaken while its address was asked for never shows', async () => {
  const { controller, mount, views } = createStage();
  let answer: ((url: string) => void) | undefined;
  const overtaken = mount('o1', () => new Promise((resolve) => (answer = resolve)));
  await mount('o2');
  // The address for o1 arrives when o2 has taken its place; the mount has to end quietly, without
  // a view.
  answer?.(page);
  await overtaken;
  const closed = mount('o3');
  // Comes while the mount of o3 is still on its way.
  controller.close('o3');
  await closed;
  // The one view is that of o2.
  expect(views).toHaveLength(1);
});

test('a page that fails to load is closed and told; one replaced meanwhile is not', async () => {
  const { mount, state, views } = createStage();
  let fail: ((error: Error) => void) | undefined;
  state.load = () => new Promise((_resolve, reject) => (fail = reject));
  const replaced = mount('o1');
  // The address is resolved asynchronously; wait until the first view exists, or it might pick up
  // the failing load set next.
  await expect.poll(() => views.length).toBe(1);
  state.load = () => Promise.reject(new Error('dead'));
  await expect(mount('o2')).rejects.toThrow('支付宝扫码付款页加载失败');
  // The first page fails after it was replaced, and its mount must still resolve, as closing it
  // may be what broke the load.
  fail?.(new Error('closed'));
  await replaced;
  expect(views).toMatchObject([{ isClosed: true }, { isClosed: true }]);
});

test('unfit requests are refused and leave nothing on screen', async () => {
  const { mount, views } = createStage();
  // An id of 161 characters is refused even with a working address.
  await expect(mount('x'.repeat(161))).rejects.toThrow('支付宝订单 ID 无效');
  await expect(mount('o1', failToResolve)).rejects.toThrow('无法读取支付宝扫码付款页');
  await expect(mount('o1', async () => 'https://example.com/')).rejects.toThrow('支付宝扫码付款地址无效或不受信任');
  // Not even a closed view is listed, so the refusals came before one was created.
  expect(views).toEqual([]);
});
