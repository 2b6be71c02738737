/*
 * Checks which addresses may be shown as a payment page and where that page may lie in the window.
 * The address side goes from sorting a raw value into an environment, through holding a later
 * navigation to that environment, to taking the address out of a whole order result at a given
 * time. The bounds side turns a requested rectangle into whole pixels inside the content area, or
 * into null.
 */
import { expect, test } from 'vitest';
import {
  getAlipayCheckoutEnvironment,
  isAllowedAlipayCheckoutNavigation,
  requireEmbeddedAlipayCheckoutUrl,
} from '../../../../main/billing/alipayCheckoutUrl.ts';
import { normalizeAlipayEmbeddedCheckoutBounds } from '../../../../main/billing/normalizeAlipayEmbeddedCheckoutBounds.ts';
import type { PaymentOrderCheckoutResult } from '../../../../shared/records/wallet.ts';

// Null means refused. Host names are compared by whole labels, so openapi.alipay.com passes while
// notalipay.com fails, although both end in the same letters. Port 443 is the https default and
// counts as no port.
test.each([
  ['https://alipay.com/pay', 'production'],
  ['https://OpenAPI.Alipay.com:443/gateway?order=1', 'production'],
  ['https://openapi.alipay-sandbox.localhost/gateway', 'sandbox'],
  ['http://alipay.com/pay', null],
  ['https://user@alipay.com/pay', null],
  ['https://alipay.com/pay#top', null],
  ['https://alipay.com:8443/pay', null],
  ['https://notalipay.com/pay', null],
  ['https://alipay.com.example/pay', null],
  [`https://alipay.com/${'x'.repeat(8192)}`, null],
  ['/pay', null],
  [undefined, null],
])('%s belongs to %s', (url, environment) => {
  expect(getAlipayCheckoutEnvironment(url)).toBe(environment);
});

test('a page stays in its own environment', () => {
  expect(isAllowedAlipayCheckoutNavigation('https://a.alipay.com/', 'production')).toBe(true);
  expect(isAllowedAlipayCheckoutNavigation('https://alipay-sandbox.localhost/', 'production')).toBe(false);
});

test('only an open order with an unexpired page is shown embedded', () => {
  const result = {
    order: { id: 'o1', channel: 'alipay', status: 'pending' },
    checkout: { kind: 'alipay_page', displayMode: 'iframe_qr', url: 'https://alipay.com/', expiresAt: '2026-01-01' },
  } as PaymentOrderCheckoutResult;
  const expiry = Date.parse('2026-01-01');
  const withOrder = (order: object) => ({ ...result, order: { ...result.order, ...order } });
  const withCheckout = (checkout: object) => ({ ...result, checkout: { ...result.checkout!, ...checkout } });
  // One millisecond before the expiry by default, so each refusal below comes from the changed
  // field alone.
  const open = (changed: object, now = expiry - 1) =>
    requireEmbeddedAlipayCheckoutUrl(changed as PaymentOrderCheckoutResult, 'o1', now);

  expect(open(withOrder({ status: 'processing' }))).toBe('https://alipay.com/');
  for (const order of [{ id: 'o2' }, { channel: 'wechat' }, { status: 'paid' }]) {
    expect(() => open(withOrder(order))).toThrow('支付宝订单当前不可扫码付款');
  }
  for (const unfit of [withCheckout({ displayMode: 'alipay_window' }), withCheckout({ expiresAt: 'soon' })]) {
    expect(() => open(unfit)).toThrow('支付宝扫码付款页当前不可用');
  }
  // The limit is exclusive: at the very millisecond of the expiry the page is refused.
  expect(() => open(result, expiry)).toThrow('支付宝扫码付款页当前不可用');
});

// In the second row the height of 20 grows to the minimum of 160, x moves from 900 to 800 − 284 =
// 516, and y rises to 0.
test.each([
  ['an ordinary one', { x: 10.4, y: 20.6, width: 284, height: 284 }, { x: 10, y: 21, width: 284, height: 284 }],
  ['one beyond the edge', { x: 900, y: -5, width: 284, height: 20 }, { x: 516, y: 0, width: 284, height: 160 }],
  ['one larger than the content', { x: 0, y: 0, width: 5000, height: 5000 }, { x: 0, y: 0, width: 800, height: 600 }],
  ['one with a missing side', { x: 0, y: 0, width: 284 }, null],
  ['one that is no number', { x: '0', y: 0, width: 284, height: 284 }, null],
  ['nothing', null, null],
])('bounds in a window of 800 × 600: %s', (_case, bounds, expected) => {
  expect(normalizeAlipayEmbeddedCheckoutBounds(bounds, 800, 600)).toEqual(expected);
});

// The request itself is large enough; the content is one pixel narrower than the minimum of 160.
test('a window too small for the page takes none', () => {
  expect(normalizeAlipayEmbeddedCheckoutBounds({ x: 0, y: 0, width: 160, height: 160 }, 159, 600)).toBeNull();
});
