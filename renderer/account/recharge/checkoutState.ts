/*
 * Holds the rules of the checkout apart from any network call: how order and checkout change
 * together, which code may be shown and for how long, and whether a late answer still counts.
 * createCheckout keeps the state and sends its changes through the reducer, while the display
 * functions derive flags from order, checkout and a clock in milliseconds. The functions keep
 * nothing between calls; shouldRestoreWechatCheckout writes to the set that its caller owns.
 */
import type {
  PaymentChannel,
  PaymentCheckoutAction,
  PaymentOrder,
  PaymentOrderCheckoutResult,
} from '../../../shared/records/wallet.ts';

/** An order with the way to pay it, for as long as it can be paid. */
export interface CheckoutState {
  order: PaymentOrder | null;
  checkout: PaymentCheckoutAction;
}

export const emptyCheckoutState: CheckoutState = { order: null, checkout: null };

/**
 * A missing or unknown status counts as closed, which ends the polling and hides the code.
 */
export const isOpenPaymentStatus = (status: string | undefined): boolean =>
  status === 'pending' || status === 'processing';

export function matchCheckoutToOrder(
  order: PaymentOrder | null,
  checkout: PaymentCheckoutAction,
): PaymentCheckoutAction {
  if (!order || !isOpenPaymentStatus(order.status)) return null;
  // For a channel outside these two `kind` is undefined, which only a missing checkout matches, so
  // the answer is null either way.
  const kind = { wechat: 'wechat_native', alipay: 'alipay_page' }[order.channel as PaymentChannel];
  return checkout?.kind === kind ? checkout : null;
}

type CheckoutAction =
  | { type: 'reset' }
  | { type: 'checkout_received'; result: PaymentOrderCheckoutResult }
  | { type: 'order_updated'; order: PaymentOrder };

export function checkoutStateReducer(state: CheckoutState, action: CheckoutAction): CheckoutState {
  if (action.type === 'reset') return emptyCheckoutState;
  if (action.type === 'checkout_received') {
    const { order, checkout } = action.result;
    return { order, checkout: matchCheckoutToOrder(order, checkout) };
  }
  const { order } = action;
  // An update carries the order alone, so the known checkout is kept while the same order stays
  // open. Another id or a closed status drops it, and no code outlives the order it pays.
  const isSame = state.order?.id === order.id && isOpenPaymentStatus(order.status);
  return { order, checkout: isSame ? state.checkout : null };
}

export interface OrderIdempotencyRecord {
  fingerprint: string;
  idempotencyKey: string;
}

/** The same channel and plan are the same order, however often it is tried. */
export function reuseOrderIdempotencyKey(
  record: OrderIdempotencyRecord | null,
  channel: PaymentChannel,
  planId: string,
  createKey = (): string => crypto.randomUUID(),
): OrderIdempotencyRecord {
  const fingerprint = `${channel}:${planId}`;
  // A match returns the very same record: createCheckout compares by identity to recognise a
  // retry, and then doesn't look for earlier orders.
  return record?.fingerprint === fingerprint ? record : { fingerprint, idempotencyKey: createKey() };
}

const wechatPrefix = 'weixin://wxpay/bizpayurl?';

/** Only an address of the payment itself becomes a QR code. */
export function getValidWechatCodeUrl(checkout: PaymentCheckoutAction): string | null {
  if (checkout?.kind !== 'wechat_native') return null;
  const url = checkout.codeUrl.trim();
  // oxlint-disable-next-line no-control-regex -- exactly these are refused
  if (!url.startsWith(wechatPrefix) || /[#\u0000-\u001f\u007f]/.test(url)) return null;
  // The prefix alone is not enough: with `pr=abc` the trimmed address comes back, with an empty or
  // blank `pr` null does.
  return new URLSearchParams(url.slice(wechatPrefix.length)).get('pr')?.trim() ? url : null;
}

export function secondsUntil(time: string | undefined, now: number): number {
  // Rounded up, so 1 ms left is still 1 second. A missing or unreadable time parses to NaN, which
  // passes through Math.max and becomes 0 at the end: such a time counts as over.
  return Math.max(0, Math.ceil((Date.parse(time ?? '') - now) / 1000)) || 0;
}

export function formatCountdown(seconds: number): string {
  const whole = Math.floor(Math.max(0, seconds));
  // Minutes are not carried into hours: 65 gives 01:05 and 3725 gives 62:05.
  return [Math.floor(whole / 60), whole % 60].map((part) => String(part).padStart(2, '0')).join(':');
}

const isOpenOrderOf = (order: PaymentOrder | null, channel: PaymentChannel): order is PaymentOrder =>
  order?.channel === channel && isOpenPaymentStatus(order.status);

export interface WechatCheckoutDisplayState {
  codeUrl: string | null;
  secondsRemaining: number;
  expired: boolean;
  showQr: boolean;
}

export function getWechatCheckoutDisplayState(
  order: PaymentOrder | null,
  checkout: PaymentCheckoutAction,
  now: number,
): WechatCheckoutDisplayState {
  if (!isOpenOrderOf(order, 'wechat')) {
    return { codeUrl: null, secondsRemaining: 0, expired: false, showQr: false };
  }
  // The checkout's own end goes first; the order's end stands in when the checkout is missing or
  // names none.
  const secondsRemaining = secondsUntil(checkout?.expiresAt ?? order.expiresAt, now);
  const codeUrl = getValidWechatCodeUrl(checkout);
  const expired = secondsRemaining <= 0;
  return { codeUrl, secondsRemaining, expired, showQr: codeUrl !== null && !expired };
}

export interface AlipayCheckoutDisplayState {
  displayMode: 'iframe_qr' | 'alipay_window' | null;
  secondsRemaining: number;
  expired: boolean;
  /** Inside the program; the other form opens the system's browser. */
  showEmbedded: boolean;
  /**
   * Never true together with `showEmbedded`; both are false once the time is up or when no display
   * mode is known.
   */
  showExternalFallback: boolean;
}

export function getAlipayCheckoutDisplayState(
  order: PaymentOrder | null,
  checkout: PaymentCheckoutAction,
  now: number,
): AlipayCheckoutDisplayState {
  if (!isOpenOrderOf(order, 'alipay')) {
    const closed = { displayMode: null, secondsRemaining: 0, expired: false };
    return { ...closed, showEmbedded: false, showExternalFallback: false };
  }
  // A checkout of another kind is ignored altogether, so its end can't drive this countdown
  // either.
  const page = checkout?.kind === 'alipay_page' ? checkout : null;
  const secondsRemaining = secondsUntil(page?.expiresAt ?? order.expiresAt, now);
  const displayMode = page?.displayMode ?? null;
  const expired = secondsRemaining <= 0;
  return {
    displayMode,
    secondsRemaining,
    expired,
    showEmbedded: displayMode === 'iframe_qr' && !expired,
    showExternalFallback: displayMode === 'alipay_window' && !expired,
  };
}

/** A lost WeChat code is fetched again by itself once for each order; the set remembers which. */
export function shouldRestoreWechatCheckout(
  order: PaymentOrder | null,
  checkout: PaymentCheckoutAction,
  restoredIds: Set<string>,
  now: number,
): boolean {
  const isWanted =
    order?.channel === 'wechat' &&
    order.status === 'pending' &&
    order.providerStatus !== 'PREPAY_CREATING' &&
    !checkout &&
    secondsUntil(order.expiresAt, now) > 0 &&
    !restoredIds.has(order.id);
  // Marked before anything is fetched, so a failed attempt is not repeated by itself. Asking uses
  // up the order's one turn, which is why createCheckout tests `isBusy` before it calls this.
  if (isWanted) restoredIds.add(order.id);
  return isWanted;
}

/** Whether an answer still belongs to the attempt, and to the order if it names one, that it was asked for. */
export const isCheckoutAttemptCurrent = (
  attempt: number,
  currentAttempt: number,
  expectedOrderId: string | null | undefined,
  currentOrderId: string | null | undefined,
): boolean => attempt === currentAttempt && (!expectedOrderId || expectedOrderId === currentOrderId);

/**
 * Stricter than isCheckoutAttemptCurrent, which accepts whatever order is current when none is
 * expected: here the ids have to match.
 */
export const isCheckoutOrderCurrent = (
  attempt: number,
  currentAttempt: number,
  orderId: string,
  currentOrderId: string | null | undefined,
): boolean => attempt === currentAttempt && orderId === currentOrderId;
