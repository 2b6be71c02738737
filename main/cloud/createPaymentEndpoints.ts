/*
 * Reads what can be bought and creates, looks up and refreshes payment orders. Actions on an
 * existing order share `post`, while creation also sends an idempotency key. Orders from creation,
 * checkout, refresh, lookup and listing pass through `endHere` before they are returned, which
 * restates their expiry in terms of the local clock.
 */
import type {
  MockPaymentConfirmation,
  PaymentChannel,
  PaymentConfig,
  PaymentMethod,
  PaymentOrder,
  PaymentOrderCheckoutResult,
  PaymentPlan,
} from '../../shared/records/wallet.ts';
import { each, listOf, name, number, plain, record, text } from '../../shared/node/recordReaders.ts';
import { readAnswer } from './readAnswer.ts';
import type { BackendSession } from './session/BackendSession.ts';
import { parsePaymentOrderCheckoutResult } from './parsePaymentOrderCheckoutResult.ts';
import { walletSummary } from './walletAnswers.ts';

/**
 * `name` as a value is the imported reader; `name` as a key is the plan's own field, read as text.
 */
const config = record<PaymentConfig>(
  {},
  {
    items: listOf(record<PaymentMethod>({ channel: text }, { mode: text })),
    plans: listOf(
      record<PaymentPlan>(
        { id: name },
        { name: text, ...each(number, 'amountCents points validityDays'), type: plain },
      ),
    ),
  },
);
/**
 * The expiry is left here as the backend sent it. Shifting it is up to `endHere`, so an order must
 * pass through there once, not twice.
 */
const order = record<PaymentOrder>(
  { id: name },
  {
    ...each(plain, 'providerStatus planId expiresAt paidAt'),
    ...each(text, 'status orderNo channel productName createdAt'),
    ...each(number, 'amountCents points'),
  },
);
const confirmation = record<MockPaymentConfirmation>({ order, wallet: walletSummary });

/** Orders by which credits are bought. */
export function createPaymentEndpoints(session: BackendSession) {
  async function getPaymentConfig(): Promise<PaymentConfig> {
    return readAnswer(await session.request('/api/payments/methods'), config);
  }

  /** The same key always stands for the same order, however often it is sent. */
  async function createPaymentOrder(
    channel: PaymentChannel,
    planId: string,
    idempotencyKey: string,
  ): Promise<PaymentOrderCheckoutResult> {
    // The key travels as a header and not in the body. A caller that repeats a doubtful creation
    // has to pass the earlier key again; a new one would stand for another order.
    const answer = await session.request('/api/payments/orders', {
      method: 'POST',
      headers: { 'Idempotency-Key': idempotencyKey },
      body: { channel, planId },
    });
    return readCheckout(answer);
  }

  async function getPaymentCheckout(orderId: string): Promise<PaymentOrderCheckoutResult> {
    // A `POST` despite the getter's name, like the other actions on an order.
    return readCheckout(await post(orderId, 'checkout'));
  }

  /** The order after the server has asked the payment provider about it. */
  async function refreshPaymentOrder(orderId: string): Promise<{ order: PaymentOrder }> {
    const answer = readAnswer(await post(orderId, 'refresh'), record<{ order: PaymentOrder }>({ order }));
    // Only the order is replaced; whatever else the answer carried is kept.
    return { ...answer, order: endHere(answer.order) };
  }

  async function getPaymentOrder(orderId: string): Promise<PaymentOrder> {
    return endHere(readAnswer(await session.request(`/api/payments/orders/${encodeURIComponent(orderId)}`), order));
  }

  async function listPaymentOrders(limit = 50): Promise<PaymentOrder[]> {
    const answer = await session.request(`/api/payments/orders?limit=${limit}`);
    // `map` also passes an index, which `endHere` ignores because it takes a single parameter.
    // Giving it a second one would need a wrapper here.
    return readAnswer(answer, record<{ items: PaymentOrder[] }>({ items: listOf(order) })).items.map(endHere);
  }

  async function confirmMockPayment(orderId: string): Promise<MockPaymentConfirmation> {
    return readAnswer(await post(orderId, 'mock-confirm'), confirmation);
  }

  /** Codes and orders end at the moment that the cloud means, whatever this computer's clock shows then. */
  function endHere<Payable extends { expiresAt?: string }>(payable: Payable): Payable {
    const expiresAt = session.clock.toLocalTime(payable.expiresAt);
    // If the conversion changes nothing, the same object is returned. Otherwise a shallow copy
    // carries the new time and the input stays untouched.
    return expiresAt === payable.expiresAt ? payable : { ...payable, expiresAt };
  }

  function readCheckout(answer: unknown): PaymentOrderCheckoutResult {
    const { order: created, checkout } = parsePaymentOrderCheckoutResult(answer);
    // Order and checkout have expiries of their own, so both are converted. An absent checkout is
    // passed on as it is.
    return { order: endHere(created), checkout: checkout && endHere(checkout) };
  }

  function post(orderId: string, action: string): Promise<unknown> {
    const endpoint = `/api/payments/orders/${encodeURIComponent(orderId)}/${action}`;
    // Order `42` with `refresh` goes to `/api/payments/orders/42/refresh`. The body is an empty
    // object because the path already says everything.
    return session.request(endpoint, { method: 'POST', body: {} });
  }

  return {
    getPaymentConfig,
    createPaymentOrder,
    getPaymentCheckout,
    refreshPaymentOrder,
    getPaymentOrder,
    listPaymentOrders,
    confirmMockPayment,
  };
}
