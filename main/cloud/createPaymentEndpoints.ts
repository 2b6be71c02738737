import type {
  MockPaymentConfirmation,
  PaymentChannel,
  PaymentConfig,
  PaymentOrder,
  PaymentOrderCheckoutResult,
} from '../../shared/records/wallet.ts';
import type { BackendSession } from './session/BackendSession.ts';
import { parsePaymentOrderCheckoutResult } from './parsePaymentOrderCheckoutResult.ts';
import { type BackendWallet, mapWallet } from './createWalletEndpoints.ts';

/** Orders by which credits are bought. */
export function createPaymentEndpoints(session: BackendSession) {
  function getPaymentConfig(): Promise<PaymentConfig> {
    return session.request('/api/payments/methods');
  }

  /** The same key always stands for the same order, however often it is sent. */
  async function createPaymentOrder(
    channel: PaymentChannel,
    planId: string,
    idempotencyKey: string,
  ): Promise<PaymentOrderCheckoutResult> {
    const answer = await session.request('/api/payments/orders', {
      method: 'POST',
      headers: { 'Idempotency-Key': idempotencyKey },
      body: { channel, planId },
    });
    return parsePaymentOrderCheckoutResult(answer);
  }

  async function getPaymentCheckout(orderId: string): Promise<PaymentOrderCheckoutResult> {
    return parsePaymentOrderCheckoutResult(await post(orderId, 'checkout'));
  }

  /** The order after the server has asked the payment provider about it. */
  function refreshPaymentOrder(orderId: string): Promise<{ order: PaymentOrder }> {
    return post(orderId, 'refresh');
  }

  function getPaymentOrder(orderId: string): Promise<PaymentOrder> {
    return session.request(`/api/payments/orders/${encodeURIComponent(orderId)}`);
  }

  async function listPaymentOrders(limit = 50): Promise<PaymentOrder[]> {
    const { items } = await session.request<{ items?: PaymentOrder[] }>(`/api/payments/orders?limit=${limit}`);
    if (!Array.isArray(items)) throw new Error('The answer lists no orders.');
    return items;
  }

  async function confirmMockPayment(orderId: string): Promise<MockPaymentConfirmation> {
    const { order, wallet, duplicate } = await post<
      Omit<MockPaymentConfirmation, 'wallet'> & { wallet: BackendWallet }
    >(orderId, 'mock-confirm');
    return { order, wallet: mapWallet(wallet), duplicate };
  }

  function post<Answer>(orderId: string, action: string): Promise<Answer> {
    const endpoint = `/api/payments/orders/${encodeURIComponent(orderId)}/${action}`;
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
