/*
 * Offers the payment methods and plans, and lets a signed-in user create, list and read orders.
 * The handlers leave the state of an order to `payments`: reading one, asking for its checkout and
 * refreshing it each call `payments.get`, which may first turn it paid or closed.
 */
import type { PaymentOrder } from '../../shared/records/wallet.ts';
import { paymentPlans } from '../catalogue/paymentPlans.ts';
import { readChoice, readText } from '../http/jsonRecords.ts';
import type { Routes } from '../http/routes.ts';
import type { Services } from '../createServices.ts';
import { createCheckout } from './Payments.ts';

/**
 * `checkout` is null once the order is paid or closed.
 */
const withCheckout = (order: PaymentOrder) => ({ order, checkout: createCheckout(order) });

export const paymentRoutes = ({ payments }: Services): Routes => ({
  'GET /api/payments/methods': () => ({
    items: [
      { channel: 'wechat', enabled: true, mode: 'sandbox' },
      { channel: 'alipay', enabled: true, mode: 'sandbox' },
    ],
    plans: paymentPlans,
  }),
  'POST /api/payments/orders': async (call) => {
    // Throws on a missing or malformed key before the body is read.
    const key = call.idempotencyKey;
    const body = await call.readJson();
    const channel = readChoice(body, 'channel', ['wechat', 'alipay']);
    return withCheckout(payments.create(call.userId, key, channel, readText(body, 'planId')));
  },
  'GET /api/payments/orders': ({ userId, query }) => {
    // A limit that is no positive whole number, such as 0 or 2.5, becomes 50 instead of an error.
    const limit = Number(query.get('limit') ?? 50);
    return { items: payments.list(userId, Number.isInteger(limit) && limit > 0 ? limit : 50) };
  },
  'GET /api/payments/orders/*': ({ userId, parts: [id = ''] }) => payments.get(userId, id),
  'POST /api/payments/orders/*/checkout': ({ userId, parts: [id = ''] }) => withCheckout(payments.get(userId, id)),
  'POST /api/payments/orders/*/refresh': ({ userId, parts: [id = ''] }) => ({ order: payments.get(userId, id) }),
});
