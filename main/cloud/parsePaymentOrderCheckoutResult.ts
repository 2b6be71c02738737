/*
 * Checks what the payment service answers before the app shows a way to pay. The order only has to
 * be an object and its fields pass on unread, while the checkout part is checked field by field
 * and rebuilt. Whatever does not fit throws a message for the user.
 */
import { isPlainObject } from '../../shared/isPlainObject.ts';
import type { PaymentCheckoutAction, PaymentOrder, PaymentOrderCheckoutResult } from '../../shared/records/wallet.ts';

/** What a new or an open order answers; refused when the user could not pay by it. */
export function parsePaymentOrderCheckoutResult(answer: unknown): PaymentOrderCheckoutResult {
  if (!isPlainObject(answer) || !isPlainObject(answer.order)) throw new Error('支付服务返回了无效的订单结构。');
  return { order: answer.order as unknown as PaymentOrder, checkout: parsePaymentCheckoutAction(answer.checkout) };
}

function parsePaymentCheckoutAction(value: unknown): PaymentCheckoutAction {
  // No checkout is a valid answer and becomes null; only one that is present but malformed is
  // refused.
  if (value === undefined || value === null) return null;
  if (!isPlainObject(value) || typeof value.kind !== 'string' || typeof value.expiresAt !== 'string') {
    throw new Error('支付服务返回了无效的付款信息。');
  }
  const { kind, expiresAt, codeUrl, displayMode, url } = value;
  if (Number.isNaN(Date.parse(expiresAt))) throw new Error('支付服务返回了无效的付款到期时间。');
  // Naming the fields drops any others that were sent along.
  if (kind === 'wechat_native' && typeof codeUrl === 'string') return { kind, codeUrl, expiresAt };
  const isKnownMode = displayMode === 'alipay_window' || displayMode === 'iframe_qr';
  if (kind === 'alipay_page' && isKnownMode && typeof url === 'string') return { kind, displayMode, url, expiresAt };
  throw new Error('支付服务返回了不受支持的付款信息。');
}
