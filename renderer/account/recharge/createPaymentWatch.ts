import type { PaymentOrder } from '../../../shared/records/wallet.ts';
import { succeeds } from '../../../shared/succeeds.ts';
import type { PageCore } from '../../page/createPageCore.ts';
import { rememberUser } from '../../page/rememberUser.ts';
import { combineStops } from '../../utils/combineStops.ts';
import { isOpenPaymentStatus, secondsUntil } from './checkoutState.ts';
import { paymentOrderPollIntervalMs } from './createCheckout.ts';

/** What is paid in the last moment takes a while to be known, in milliseconds. */
const lateness = 60_000;

/** Notices credits that are paid for after the user has left the checkout: the code may still be on their phone. */
export function createPaymentWatch(core: PageCore) {
  const { store, bridge, notices, status } = core;
  const openOrders = new Map<string, PaymentOrder>();
  const toldIds = new Set<string>();
  let timer: ReturnType<typeof setTimeout> | undefined;

  /** The checkout may have taken up again what is followed here. */
  function claimNews(orderId: string): boolean {
    const isFirst = !toldIds.has(orderId);
    toldIds.add(orderId);
    return isFirst;
  }

  function announcePayment(): void {
    notices.showToast('充值成功，积分已到账。', 'success');
    status.refreshInBackground();
  }

  async function lookAt(known: PaymentOrder): Promise<void> {
    const isSameUser = rememberUser(core);
    const told = await bridge.refreshPaymentOrder(known.id).catch(() => known);
    const order = told.status ? told : known;
    const isAwaited = isOpenPaymentStatus(order.status) && secondsUntil(order.expiresAt, Date.now() - lateness) > 0;
    if (isAwaited || !openOrders.delete(order.id) || order.status !== 'paid') return;
    const isShown = await succeeds(status.loadWallet());
    if (!isSameUser()) return;
    if (!isShown) openOrders.set(order.id, order); // the next look tries again
    else if (claimNews(order.id)) announcePayment();
  }

  function lookSoon(): void {
    clearTimeout(timer);
    if (openOrders.size === 0) return;
    timer = setTimeout(() => {
      void Promise.all([...openOrders.values()].map(lookAt)).then(lookSoon);
    }, paymentOrderPollIntervalMs);
  }

  /** The checkout lets go of an order: one that is open can still be paid, and one that is paid has changed the balance. */
  function takeOrder(order: PaymentOrder): void {
    if (!store.get().session) return; // a sign-out closes the checkout, too
    if (isOpenPaymentStatus(order.status)) openOrders.set(order.id, order);
    else openOrders.delete(order.id);
    if (order.status === 'paid') status.loadWallet().catch(() => undefined);
    lookSoon();
  }

  function start(): () => void {
    const forget = (): void => {
      openOrders.clear();
      clearTimeout(timer);
    };
    return combineStops(
      store.watch(({ session }) => [session?.userId], forget),
      forget,
    );
  }

  return { announcePayment, claimNews, takeOrder, start };
}
