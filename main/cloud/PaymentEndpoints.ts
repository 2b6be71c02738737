/*
 * Creates, reads, refreshes and confirms payment orders through the session. Answers with a
 * checkout pass through `parsePaymentOrderCheckoutResult` and a wallet through `mapWallet`, while
 * the remaining answers are handed on as they came. Actions on an existing order share `#post`.
 */
import type {
  MockPaymentConfirmation,
  PaymentChannel,
  PaymentConfig,
  PaymentOrder,
  PaymentOrderCheckoutResult,
} from '../../shared/records/wallet.ts';
import type { BackendSession } from './session/BackendSession.ts';
import { parsePaymentOrderCheckoutResult } from './parsePaymentOrderCheckoutResult.ts';
import { type BackendWallet, mapWallet } from './WalletEndpoints.ts';

/** Orders by which credits are bought. */
export class PaymentEndpoints {
  readonly #session: BackendSession;

  constructor(session: BackendSession) {
    this.#session = session;
  }

  getPaymentConfig(): Promise<PaymentConfig> {
    return this.#session.request('/api/payments/methods');
  }

  /** The same key always stands for the same order, however often it is sent. */
  async createPaymentOrder(
    channel: PaymentChannel,
    planId: string,
    idempotencyKey: string,
  ): Promise<PaymentOrderCheckoutResult> {
    // A repeated attempt has to bring the key of the first one; a fresh key asks for another
    // order.
    const answer = await this.#session.request('/api/payments/orders', {
      method: 'POST',
      headers: { 'Idempotency-Key': idempotencyKey },
      body: { channel, planId },
    });
    return parsePaymentOrderCheckoutResult(answer);
  }

  async getPaymentCheckout(orderId: string): Promise<PaymentOrderCheckoutResult> {
    // Parsed like the answer to a new order, so callers can treat both alike.
    return parsePaymentOrderCheckoutResult(await this.#post(orderId, 'checkout'));
  }

  /** The order after the server has asked the payment provider about it. */
  refreshPaymentOrder(orderId: string): Promise<{ order: PaymentOrder }> {
    return this.#post(orderId, 'refresh');
  }

  getPaymentOrder(orderId: string): Promise<PaymentOrder> {
    return this.#session.request(`/api/payments/orders/${encodeURIComponent(orderId)}`);
  }

  async listPaymentOrders(limit = 50): Promise<PaymentOrder[]> {
    const { items } = await this.#session.request<{ items?: PaymentOrder[] }>(`/api/payments/orders?limit=${limit}`);
    // A missing list is an error and not an empty one, which would look like a user who has never
    // ordered. An empty array passes.
    if (!Array.isArray(items)) throw new Error('The answer lists no orders.');
    return items;
  }

  async confirmMockPayment(orderId: string): Promise<MockPaymentConfirmation> {
    const { order, wallet, duplicate } = await this.#post<
      Omit<MockPaymentConfirmation, 'wallet'> & { wallet: BackendWallet }
    >(orderId, 'mock-confirm');
    // Only the wallet changes its form; the other two members are passed on.
    return { order, wallet: mapWallet(wallet), duplicate };
  }

  #post<Answer>(orderId: string, action: string): Promise<Answer> {
    // The id is escaped to stay one segment of the path, while `action` comes from the fixed words
    // above.
    const endpoint = `/api/payments/orders/${encodeURIComponent(orderId)}/${action}`;
    return this.#session.request(endpoint, { method: 'POST', body: {} });
  }
}
