/*
 * Checks how cloud answers about wallets and payment orders become what the app shows. Partial
 * wallets go through mapWallet and are compared only in the members each case names. Order answers
 * go through parsePaymentOrderCheckoutResult, which strips the checkout to known members or throws
 * a message that depends on the unusable part.
 */
import { expect, test } from 'vitest';
import { parsePaymentOrderCheckoutResult } from '../../../../main/cloud/parsePaymentOrderCheckoutResult.ts';
import { type BackendWallet, mapWallet } from '../../../../main/cloud/walletAnswers.ts';

// Without availablePoints, the available amount is the balance less the reserve, and it stops at
// zero: 100 - 30 gives 70, 100 - 130 gives 0. An availablePoints of 0 must win over the balance of
// 100 and not pass for a missing figure.
test.each([
  [
    { balancePoints: 100, reservedPoints: 30 },
    { availableCents: 70, reservedCents: 30 },
  ],
  [
    { balancePoints: 100, reservedPoints: 130 },
    { availableCents: 0, reservedCents: 130 },
  ],
  [{ balancePoints: 100 }, { availableCents: 100, reservedCents: 0, monthlyExpiresAt: null }],
  [
    { balancePoints: 100, availablePoints: 0 },
    { availableCents: 0, monthlyRefundPending: false },
  ],
])('a wallet of %o shows %o', (wallet, expected) => {
  expect(mapWallet(wallet as BackendWallet)).toMatchObject({ ...expected, currency: 'CNY' });
});

const expiresAt = '2026-12-22T02:30:00.000Z';
const wechat = { kind: 'wechat_native', codeUrl: 'weixin://x?pr=1', expiresAt };
const alipay = { kind: 'alipay_page', displayMode: 'iframe_qr', url: 'https://x', expiresAt };

const read = (checkout?: unknown) => parsePaymentOrderCheckoutResult({ order: { id: 'o1' }, checkout }).checkout;

test('a checkout keeps only what the page needs', () => {
  expect(read({ ...wechat, sign: 'x' })).toEqual(wechat);
  expect(read({ ...alipay, sign: 'x' })).toEqual(alipay);
  expect([read(null), read()]).toEqual([null, null]);
});

// A missing expiry is reported ahead of a missing codeUrl, which shows up only once the date is
// valid.
test.each([
  [[], '支付服务返回了无效的订单结构。'],
  [{ order: null }, '支付服务返回了无效的订单结构。'],
  [{ order: {}, checkout: { kind: 'wechat_native' } }, '支付服务返回了无效的付款信息。'],
  [{ order: {}, checkout: { ...wechat, expiresAt: 'soon' } }, '支付服务返回了无效的付款到期时间。'],
  [{ order: {}, checkout: { kind: 'wechat_native', expiresAt } }, '支付服务返回了不受支持的付款信息。'],
  [{ order: {}, checkout: { ...alipay, displayMode: 'redirect' } }, '支付服务返回了不受支持的付款信息。'],
])('the order answer %o is refused', (answer, message) => {
  expect(() => parsePaymentOrderCheckoutResult(answer)).toThrow(message);
});
