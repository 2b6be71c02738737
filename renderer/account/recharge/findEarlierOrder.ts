import type { PaymentChannel, PaymentOrder } from '../../../shared/records/wallet.ts';
import { isOpenPaymentStatus, secondsUntil } from './checkoutState.ts';

/**
 * Finds what keeps a plan from being ordered anew. An order that was left open can still be paid, by a code that is on
 * a phone: through the same channel it is taken up again. One that was paid meanwhile, or is open at another channel,
 * is news to the user, until `isKnown` says otherwise.
 */
export function findEarlierOrder(
  orders: readonly PaymentOrder[],
  planId: string,
  channel: PaymentChannel,
  isKnown: (order: PaymentOrder) => boolean,
  now: number,
): PaymentOrder | undefined {
  const recent = orders.filter((order) => order.planId === planId && secondsUntil(order.expiresAt, now) > 0);
  const open = recent.filter(({ status }) => isOpenPaymentStatus(status));
  return (
    recent.find((order) => order.status === 'paid' && !isKnown(order)) ??
    open.find((order) => order.channel === channel) ??
    open.find((order) => !isKnown(order))
  );
}
