/*
 * Puts a session check in front of the wallet and payment calls of the backend client. A public
 * method asks `#requireClient` for the client and forwards its arguments, so the check is made
 * anew on each call and not once at construction.
 */
import type { PaymentChannel, WalletTransactionQuery } from '../../shared/records/wallet.ts';
import { UsageReservations } from './UsageReservations.ts';
import type { BackendClient } from '../cloud/BackendClient.ts';

/**
 * The wallet and its orders, for signed-in users only: signed out, a call fails before it reaches the network. Nothing
 * calls what it inherits.
 */
export class BillingService extends UsageReservations {
  /**
   * Held a second time because a `#` field of the base class can't be reached from a subclass.
   */
  readonly #backendClient: BackendClient;

  constructor(backendClient: BackendClient) {
    super(backendClient);
    this.#backendClient = backendClient;
  }

  /**
   * These methods are `async` so that the error thrown for a missing session arrives as a rejected
   * promise, not as a synchronous throw.
   */
  async getWalletSummary() {
    return this.#requireClient().getWallet();
  }
  async listWalletTransactions(limit = 100) {
    return this.#requireClient().listWalletTransactions(limit);
  }
  async listWalletTransactionPage(query: WalletTransactionQuery = {}) {
    return this.#requireClient().listWalletTransactionPage(query);
  }
  async listDailyUsageTransactions(usageDate: string) {
    return this.#requireClient().listDailyUsageTransactions(usageDate);
  }
  async getUsageAnalytics(days = 30) {
    return this.#requireClient().getUsageAnalytics(days);
  }

  async getPaymentConfig() {
    return this.#requireClient().getPaymentConfig();
  }
  async createPaymentOrder(channel: PaymentChannel, planId: string, idempotencyKey: string) {
    return this.#requireClient().createPaymentOrder(channel, planId, idempotencyKey);
  }
  async getPaymentCheckout(orderId: string) {
    return this.#requireClient().getPaymentCheckout(orderId);
  }
  async refreshPaymentOrder(orderId: string) {
    // The client answers with a wrapper; callers get only its `order`.
    return (await this.#requireClient().refreshPaymentOrder(orderId)).order;
  }
  async getPaymentOrder(orderId: string) {
    return this.#requireClient().getPaymentOrder(orderId);
  }
  async listPaymentOrders(limit = 50) {
    return this.#requireClient().listPaymentOrders(limit);
  }
  async confirmMockPayment(orderId: string) {
    return this.#requireClient().confirmMockPayment(orderId);
  }

  #requireClient(): BackendClient {
    this.#backendClient.requireSession();
    return this.#backendClient;
  }
}
