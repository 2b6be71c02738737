/*
 * Connects the backend modules to one shared session and passes calls on to them. The constructor
 * does the wiring; after that a method hands its arguments to one module and returns that module's
 * result as it is. Nothing is caught or retried at this level, so errors reach the caller
 * unchanged. Sign-in state lives in the session, and the list of known accounts in a file that two
 * of the modules share.
 */
import { join } from 'node:path';
import type { AccountAvatarClient } from '../../shared/createAccountAvatarClient.ts';
import type { AccountAvatarUpdate, AuthCredentials, FeedbackSubmission } from '../../shared/records/account.ts';
import type { PaymentChannel, WalletTransactionQuery } from '../../shared/records/wallet.ts';
import { fetchPatiently, type HttpFetch } from '../utils/fetchPatiently.ts';
import { AccountEndpoints } from './backend/AccountEndpoints.ts';
import { AccountNameChange } from './backend/AccountNameChange.ts';
import { BackendSession } from './backend/BackendSession.ts';
import { createBackendAvatarClient } from './backend/createBackendAvatarClient.ts';
import { MemoryBackendSessionStore } from './backend/MemoryBackendSessionStore.ts';
import { PaymentEndpoints } from './backend/PaymentEndpoints.ts';
import { RememberedAccountsFile } from './backend/RememberedAccountsFile.ts';
import { type ImageRetryOptions, type PromptRetryOptions, resolveImageRetryOptions } from './backend/retryOptions.ts';
import type { BackendSessionStore } from './backend/StoredBackendSession.ts';
import {
  type UsageCancellation,
  type UsageCommit,
  UsageEndpoints,
  type UsageReservationRequest,
} from './backend/UsageEndpoints.ts';
import { WalletEndpoints } from './backend/WalletEndpoints.ts';
import { resolveBackendUrl, withoutTrailingSlashes } from './backendUrl.ts';

/** The main process's only road to the vendor's backend: a list of its calls, each at work in a module of `backend/`. */
export class BackendClient {
  readonly #session: BackendSession;
  readonly #accounts: AccountEndpoints;
  readonly #nameChange: AccountNameChange;
  readonly #avatar: AccountAvatarClient;
  readonly #wallet: WalletEndpoints;
  readonly #payments: PaymentEndpoints;
  readonly #usage: UsageEndpoints;

  /**
   * An argument left out or undefined takes its default. Each client built without a session store
   * gets a new one of its own, so two such clients do not share a session.
   */
  constructor(
    userDataPath: string,
    baseUrl: string = resolveBackendUrl(),
    fetchImpl: HttpFetch = fetchPatiently,
    promptRetryOptions: PromptRetryOptions = {},
    imageRetryOptions: ImageRetryOptions = {},
    sessionStore: BackendSessionStore = new MemoryBackendSessionStore(),
  ) {
    // All modules must receive this same object; with a second session, one part could be signed
    // in while another is not.
    const session = new BackendSession({
      baseUrl: withoutTrailingSlashes(baseUrl),
      fetch: fetchImpl,
      store: sessionStore,
    });
    // The resolved request timeout serves the avatar and the name change as well as images.
    const imageTiming = resolveImageRetryOptions(imageRetryOptions);
    // One instance for both users of the file. Its changes queue up per instance, so two instances
    // could read the same list at once and the later write would drop the other's entry.
    const accounts = new RememberedAccountsFile(join(userDataPath, 'backend-accounts.json'));
    const avatar = createBackendAvatarClient(session, imageTiming.requestTimeoutMs);
    this.#session = session;
    // The callback lets the account calls clear the avatar client without knowing anything else
    // about it. It must be the same client that answers getAccountAvatar, or old pictures would
    // stay there.
    this.#accounts = new AccountEndpoints({ session, accounts, forgetAvatar: () => avatar.clear() });
    this.#nameChange = new AccountNameChange({ session, accounts, timeoutMs: imageTiming.requestTimeoutMs });
    this.#avatar = avatar;
    this.#wallet = new WalletEndpoints(session);
    this.#payments = new PaymentEndpoints(session);
    this.#usage = new UsageEndpoints(session);
  }

  /**
   * Gives the address as the session holds it, without trailing slashes, even if the constructor
   * was given some. Return types in this class are inferred, so a change in a module's signature
   * reaches the callers directly.
   */
  getBackendUrl() {
    return this.#session.baseUrl;
  }

  // The session

  getSession() {
    return this.#session.getSession();
  }
  requireSession() {
    return this.#session.requireSession();
  }
  /**
   * Asked of the account endpoints and not of the session, since they hold the accounts file too.
   */
  getRememberedSession() {
    return this.#accounts.getRememberedSession();
  }
  resumeRememberedSession() {
    return this.#accounts.resumeRememberedSession();
  }
  signUp(credentials: AuthCredentials) {
    return this.#accounts.signUp(credentials);
  }
  login(credentials: AuthCredentials) {
    return this.#accounts.login(credentials);
  }
  logout() {
    return this.#accounts.logout();
  }
  heartbeat() {
    return this.#accounts.heartbeat();
  }
  markOffline() {
    return this.#accounts.markOffline();
  }

  // Accounts

  listAccounts() {
    return this.#accounts.listAccounts();
  }
  deleteAccount(userId: string) {
    return this.#accounts.deleteAccount(userId);
  }
  /**
   * Goes to a module of its own, which works on the same accounts file as signing in and so waits
   * in the same queue.
   */
  updateAccountName(username: string) {
    return this.#nameChange.updateAccountName(username);
  }
  getAccountAvatar(userId: string) {
    return this.#avatar.getAccountAvatar(userId);
  }
  updateAccountAvatar(update: AccountAvatarUpdate) {
    return this.#avatar.updateAccountAvatar(update);
  }
  /**
   * The caller adds the app version and user agent to what the form holds; they are not filled in
   * here.
   */
  submitFeedback(feedback: FeedbackSubmission & { appVersion: string; userAgent: string }) {
    return this.#accounts.submitFeedback(feedback);
  }

  // Credits

  getWallet() {
    return this.#wallet.getWallet();
  }
  /**
   * A missing limit is passed on as undefined, which leaves the default to the wallet module. The
   * same holds for the other optional arguments below.
   */
  listWalletTransactions(limit?: number) {
    return this.#wallet.listWalletTransactions(limit);
  }
  listWalletTransactionPage(query?: WalletTransactionQuery) {
    return this.#wallet.listWalletTransactionPage(query);
  }
  listDailyUsageTransactions(usageDate: string) {
    return this.#wallet.listDailyUsageTransactions(usageDate);
  }
  getUsageAnalytics(days?: number) {
    return this.#wallet.getUsageAnalytics(days);
  }
  /**
   * No reservation is remembered in this class. The caller has to keep what identifies it and
   * follow up with commitUsage or cancelUsage.
   */
  reserveUsage(request: UsageReservationRequest) {
    return this.#usage.reserveUsage(request);
  }
  commitUsage(commit: UsageCommit) {
    return this.#usage.commitUsage(commit);
  }
  cancelUsage(cancellation: UsageCancellation) {
    return this.#usage.cancelUsage(cancellation);
  }

  // Payments

  getPaymentConfig() {
    return this.#payments.getPaymentConfig();
  }
  /**
   * The key comes from the caller and is not created here, so a repeated attempt at the same order
   * can send the same key. A fresh key would make it count as a new request.
   */
  createPaymentOrder(channel: PaymentChannel, planId: string, idempotencyKey: string) {
    return this.#payments.createPaymentOrder(channel, planId, idempotencyKey);
  }
  getPaymentCheckout(orderId: string) {
    return this.#payments.getPaymentCheckout(orderId);
  }
  refreshPaymentOrder(orderId: string) {
    return this.#payments.refreshPaymentOrder(orderId);
  }
  getPaymentOrder(orderId: string) {
    return this.#payments.getPaymentOrder(orderId);
  }
  listPaymentOrders(limit?: number) {
    return this.#payments.listPaymentOrders(limit);
  }
  confirmMockPayment(orderId: string) {
    return this.#payments.confirmMockPayment(orderId);
  }
}
