/*
 * Renders the embedded Alipay view inside a real dialog and checks the rectangle it reports
 * through the bridge. The bridge is a stub on the global object, so no payment page opens and only
 * the resize calls are watched.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { render } from 'vitest-browser-react';
import type { LensmoraApi } from '../../../bridge/createLensmoraApi.ts';
import { AlipayEmbeddedCheckoutView } from '../../../renderer/account/recharge/AlipayEmbeddedCheckoutView.tsx';
import { Dialog } from '../../../renderer/ui/Dialog.tsx';

afterEach(() => vi.unstubAllGlobals());

/**
 * The message sits in the same dialog as the payment view; with white space preserved, each line
 * break in it adds height.
 */
const CheckoutDialog = ({ message }: { message: string }) => (
  <Dialog width="confirmation" title="套餐" onClose={() => undefined}>
    <AlipayEmbeddedCheckoutView orderId="order-1" active expired={false} secondsRemaining={60} />
    <p style={{ whiteSpace: 'pre' }}>{message}</p>
  </Dialog>
);

test('the payment page stays over its place when the dialog around it grows', async () => {
  const resize = vi.fn<LensmoraApi['resizeAlipayEmbeddedCheckout']>(async () => undefined);
  vi.stubGlobal('lensmora', {
    showAlipayEmbeddedCheckout: async () => undefined,
    resizeAlipayEmbeddedCheckout: resize,
    closeAlipayEmbeddedCheckout: async () => undefined,
  });
  const screen = await render(<CheckoutDialog message="" />);
  // The first report shows that the view has measured itself, so later calls can be told from the
  // opening.
  await vi.waitUntil(() => resize.mock.calls.length > 0);
  for (let frame = 0; frame < 3; frame += 1) await new Promise(requestAnimationFrame); // the opening's own measurements
  await screen.rerender(<CheckoutDialog message={'订单\n'.repeat(5)} />);
  const place = screen.getByRole('group', { name: '支付宝扫码付款二维码' }).element();
  // The place is measured anew at every try, and only the last call counts, since earlier ones may
  // carry an outdated position.
  await vi.waitUntil(() => resize.mock.lastCall?.[1].y === Math.round(place.getBoundingClientRect().top));
  expect(resize.mock.lastCall).toMatchObject(['order-1', { width: 284, height: 284 }]);
});
