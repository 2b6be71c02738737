import type { PaymentOrderCheckoutResult } from '../../shared/records/wallet.ts';

type AlipayCheckoutEnvironment = 'production' | 'sandbox';

/** The payment provider's two domains; every host below them counts. */
const alipayCheckoutDomains: Record<AlipayCheckoutEnvironment, string> = {
  sandbox: 'alipay-sandbox.localhost',
  production: 'alipay.com',
};

export const MAX_CHECKOUT_URL_LENGTH = 8192;

/** To which of the provider's environments a checkout page belongs; null for every other address. */
export function getAlipayCheckoutEnvironment(value: unknown): AlipayCheckoutEnvironment | null {
  if (typeof value !== 'string' || value.length > MAX_CHECKOUT_URL_LENGTH || !URL.canParse(value)) return null;
  const { protocol, username, password, hash, port, hostname } = new URL(value);
  if (protocol !== 'https:' || username || password || hash || port) return null;
  const belongsTo = (domain: string): boolean => hostname === domain || hostname.endsWith(`.${domain}`);
  if (belongsTo(alipayCheckoutDomains.sandbox)) return 'sandbox';
  return belongsTo(alipayCheckoutDomains.production) ? 'production' : null;
}

export function isAllowedAlipayCheckoutUrl(value: unknown): boolean {
  return getAlipayCheckoutEnvironment(value) !== null;
}

/** A page never leads out of its own environment. */
export function isAllowedAlipayCheckoutNavigation(value: unknown, environment: AlipayCheckoutEnvironment): boolean {
  return getAlipayCheckoutEnvironment(value) === environment;
}

/** The page by which this order can be paid inside the app, now. */
export function requireEmbeddedAlipayCheckoutUrl(
  { order, checkout }: PaymentOrderCheckoutResult,
  expectedOrderId: string,
  now = Date.now(),
): string {
  const isOpen = order.status === 'pending' || order.status === 'processing';
  if (order.id !== expectedOrderId || order.channel !== 'alipay' || !isOpen) {
    throw new Error('支付宝订单当前不可扫码付款');
  }
  const isEmbeddable = checkout?.kind === 'alipay_page' && checkout.displayMode === 'iframe_qr';
  if (!isEmbeddable || !(Date.parse(checkout.expiresAt) > now)) throw new Error('支付宝扫码付款页当前不可用');
  return checkout.url;
}

const styleMarkers = ['@font-face', '.ui-poptip', 'body {', '#container {', '#j_qrpayorder', '.alipay-logo'];
const scriptMarkers = ['window.', 'document.', 'function(', 'function (', 'setinterval(', 'var '];

/** Whether a text is the source of the provider's page instead of the page itself. */
export function looksLikeRawAlipayCheckoutSource(text: string | null | undefined): boolean {
  const source = (text ?? '').slice(0, 200_000).toLowerCase();
  const count = (markers: string[]): number => markers.filter((marker) => source.includes(marker)).length;
  return count(styleMarkers) >= 2 && count(scriptMarkers) >= 1;
}
