import { join } from 'node:path';
import type {
  AccountAvatarClient,
  AvatarRequestInit,
  AvatarSessionCapture,
} from './avatars/createAccountAvatarClient.ts';
import type { AccountAvatarUpdate, AuthCredentials, FeedbackSubmission } from '../../shared/records/account.ts';
import type {
  DomesticImageQuoteRequest,
  ManagedImageQuoteRequest,
  VideoQuoteRequest,
} from '../../shared/records/models.ts';
import type {
  PromptBatchGenerationRequest,
  PromptDeliveryReceipt,
  PromptGenerationRequest,
} from '../../shared/records/prompt.ts';
import type { PaymentChannel, WalletTransactionQuery } from '../../shared/records/wallet.ts';
import { fetchPatiently, type HttpFetch } from './fetchPatiently.ts';
import { AccountEndpoints } from './AccountEndpoints.ts';
import { AccountNameChange } from './session/AccountNameChange.ts';
import { type BackendRequestInit, BackendSession, type CapturedSession } from './session/BackendSession.ts';
import type {
  CloudLibraryUploadInput,
  CloudLibraryItemInput,
  CloudResultAssetReference,
} from './cloudLibraryRecords.ts';
import { createBackendAvatarClient, fetchAccountAvatar } from './avatars/createBackendAvatarClient.ts';
import { GenerationJobEndpoints, type GenerationInputUpload } from './GenerationJobEndpoints.ts';
import { LibraryEndpoints } from './LibraryEndpoints.ts';
import type {
  ManagedArtifactContext,
  ManagedImageJobInput,
  ManagedRequestContext,
  ManagedVideoArtifact,
  ManagedVideoJobInput,
} from './managedJobRecords.ts';
import { managedResponseError, ManagedTransport } from './ManagedTransport.ts';
import { MemoryBackendSessionStore } from './session/MemoryBackendSessionStore.ts';
import { ModelEndpoints } from './ModelEndpoints.ts';
import { PaymentEndpoints } from './PaymentEndpoints.ts';
import { PromptEndpoints } from './prompts/PromptEndpoints.ts';
import { PromptRegistry } from './prompts/PromptRegistry.ts';
import { RememberedAccountsFile } from './session/RememberedAccountsFile.ts';
import {
  type ImageRetryOptions,
  type PromptRetryOptions,
  resolveImageRetryOptions,
  resolvePromptRetryOptions,
} from './retryOptions.ts';
import type { BackendSessionStore } from './session/StoredBackendSession.ts';
import {
  type UsageCancellation,
  type UsageCommit,
  UsageEndpoints,
  type UsageReservationRequest,
} from './UsageEndpoints.ts';
import { WalletEndpoints } from './WalletEndpoints.ts';
import { resolveBackendUrl, withoutTrailingSlashes } from './backendUrl.ts';

/**
 * The main process's only road to the vendor's backend: the signed-in session, and a list of the calls made under it,
 * each at work in a module of `backend/`.
 */
export class BackendClient extends BackendSession {
  readonly #accounts: AccountEndpoints;
  readonly #nameChange: AccountNameChange;
  readonly #avatar: AccountAvatarClient;
  readonly #wallet: WalletEndpoints;
  readonly #payments: PaymentEndpoints;
  readonly #usage: UsageEndpoints;
  readonly #models: ModelEndpoints;
  readonly #managed: ManagedTransport;
  readonly #jobs: GenerationJobEndpoints;
  readonly #prompts: PromptEndpoints;
  readonly #library: LibraryEndpoints;

  constructor(
    userDataPath: string,
    baseUrl: string = resolveBackendUrl(),
    fetchImpl: HttpFetch = fetchPatiently,
    promptRetryOptions: PromptRetryOptions = {},
    imageRetryOptions: ImageRetryOptions = {},
    sessionStore: BackendSessionStore = new MemoryBackendSessionStore(),
  ) {
    super({ baseUrl: withoutTrailingSlashes(baseUrl), fetchImpl, sessionStore });
    const imageTiming = resolveImageRetryOptions(imageRetryOptions);
    const accounts = new RememberedAccountsFile(join(userDataPath, 'backend-accounts.json'));
    const avatar = createBackendAvatarClient(this, imageTiming.requestTimeoutMs);
    this.#accounts = new AccountEndpoints({ session: this, accounts, forgetAvatar: () => avatar.clear() });
    this.#nameChange = new AccountNameChange({ session: this, accounts, timeoutMs: imageTiming.requestTimeoutMs });
    this.#avatar = avatar;
    this.#wallet = new WalletEndpoints(this);
    this.#payments = new PaymentEndpoints(this);
    this.#usage = new UsageEndpoints(this);
    this.#models = new ModelEndpoints(this);
    this.#managed = new ManagedTransport(this, imageTiming);
    this.#jobs = new GenerationJobEndpoints(this, this.#managed);
    this.#prompts = new PromptEndpoints(
      this,
      new PromptRegistry(join(userDataPath, 'prompt-idempotency.json')),
      resolvePromptRetryOptions(promptRetryOptions),
    );
    this.#library = new LibraryEndpoints(this);
  }

  getBackendUrl() {
    return this.baseUrl;
  }

  // Signing in and out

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
  updateAccountName(username: string) {
    return this.#nameChange.updateAccountName(username);
  }
  getAccountAvatar(userId: string) {
    return this.#avatar.getAccountAvatar(userId);
  }
  updateAccountAvatar(update: AccountAvatarUpdate) {
    return this.#avatar.updateAccountAvatar(update);
  }
  fetchAccountAvatar(path: string, init: AvatarRequestInit, capture: AvatarSessionCapture) {
    return fetchAccountAvatar(this, path, init, capture);
  }
  submitFeedback(feedback: FeedbackSubmission & { appVersion: string; userAgent: string }) {
    return this.#accounts.submitFeedback(feedback);
  }

  // Credits

  getWallet() {
    return this.#wallet.getWallet();
  }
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

  // Models and prices

  listManagedImageModels() {
    return this.#models.listManagedImageModels();
  }
  listDomesticImageModels() {
    return this.#models.listDomesticImageModels();
  }
  listManagedVideoModels() {
    return this.#models.listManagedVideoModels();
  }
  quoteManagedImageJob(request: ManagedImageQuoteRequest) {
    return this.#models.quoteManagedImageJob(request);
  }
  quoteDomesticImageJob(request: DomesticImageQuoteRequest) {
    return this.#models.quoteManagedImageJob(request);
  }
  quoteManagedVideoJob(request: VideoQuoteRequest) {
    return this.#models.quoteManagedVideoJob(request);
  }

  // Paid jobs

  createManagedImageJob(input: ManagedImageJobInput) {
    return this.#jobs.createManagedImageJob(input);
  }
  getManagedImageJob(jobId: string, context?: ManagedRequestContext) {
    return this.#jobs.getManagedImageJob(jobId, context);
  }
  cancelManagedImageJob(jobId: string, context?: ManagedRequestContext) {
    return this.#jobs.cancelManagedImageJob(jobId, context);
  }
  downloadManagedArtifact(jobId: string, artifactId: string, context: ManagedArtifactContext) {
    return this.#jobs.downloadManagedArtifact(jobId, artifactId, context);
  }
  createManagedVideoJob(input: ManagedVideoJobInput) {
    return this.#jobs.createManagedVideoJob(input);
  }
  getManagedVideoJob(jobId: string, context?: ManagedRequestContext) {
    return this.#jobs.getManagedVideoJob(jobId, context);
  }
  cancelManagedVideoJob(jobId: string, context?: ManagedRequestContext) {
    return this.#jobs.cancelManagedVideoJob(jobId, context);
  }
  downloadManagedVideoArtifact(artifact: ManagedVideoArtifact, context: ManagedArtifactContext) {
    return this.#jobs.downloadManagedVideoArtifact(artifact, context);
  }
  supportsDirectGenerationUploads(captured: CapturedSession, signal?: AbortSignal) {
    return this.#jobs.supportsDirectGenerationUploads(captured, signal);
  }
  uploadGenerationInput(captured: CapturedSession, input: GenerationInputUpload, signal?: AbortSignal) {
    return this.#jobs.uploadGenerationInput(captured, input, signal);
  }

  // Requests bound to the session that their operation began with

  captureManagedSession(expectedUserId?: string) {
    return this.#managed.captureManagedSession(expectedUserId);
  }
  assertManagedSessionUnchanged(captured: CapturedSession) {
    this.#managed.assertManagedSessionUnchanged(captured);
  }
  managedJsonRequest<Answer>(endpoint: string, init?: BackendRequestInit, context?: ManagedRequestContext) {
    return this.#managed.managedJsonRequest<Answer>(endpoint, init, context);
  }
  managedJsonRequestWithSession<Answer>(
    captured: CapturedSession,
    endpoint: string,
    init?: BackendRequestInit,
    context?: ManagedRequestContext,
  ) {
    return this.#managed.managedJsonRequestWithSession<Answer>(captured, endpoint, init, context);
  }
  managedFetchBufferedWithSession(
    captured: CapturedSession,
    endpoint: string,
    init: BackendRequestInit,
    context: ManagedRequestContext,
    maximumBytes: number,
  ) {
    return this.#managed.managedFetchBufferedWithSession(captured, endpoint, init, context, maximumBytes);
  }
  managedResponseError(answer: Response) {
    return managedResponseError(answer);
  }
  managedArtifactRequest(endpoint: string, context: ManagedArtifactContext) {
    return this.#managed.managedArtifactRequest(endpoint, context);
  }
  fetchManagedImageCreateWithRetry(...creation: Parameters<ManagedTransport['fetchManagedImageCreateWithRetry']>) {
    return this.#managed.fetchManagedImageCreateWithRetry(...creation);
  }

  // Prompts

  getPromptServiceConfig() {
    return this.#prompts.getPromptServiceConfig();
  }
  generatePrompt(request: PromptGenerationRequest) {
    return this.#prompts.generatePrompt(request);
  }
  generatePromptBatch(request: PromptBatchGenerationRequest) {
    return this.#prompts.generatePromptBatch(request);
  }
  generatePromptForDelivery(request: PromptGenerationRequest, signal?: AbortSignal) {
    return this.#prompts.generatePromptForDelivery(request, signal);
  }
  generatePromptBatchForDelivery(request: PromptBatchGenerationRequest) {
    return this.#prompts.generatePromptBatchForDelivery(request);
  }
  acknowledgePromptDelivery(receipt: PromptDeliveryReceipt) {
    return this.#prompts.acknowledgePromptDelivery(receipt);
  }
  fetchPromptWithRetry(...request: Parameters<PromptEndpoints['fetchPromptWithRetry']>) {
    return this.#prompts.fetchPromptWithRetry(...request);
  }

  // The cloud library

  getCloudLibraryStatus() {
    return this.#library.getCloudLibraryStatus();
  }
  listCloudLibraryChanges(cursor?: string, limit?: number) {
    return this.#library.listCloudLibraryChanges(cursor, limit);
  }
  putCloudLibraryItem(itemId: string, input: CloudLibraryItemInput) {
    return this.#library.putCloudLibraryItem(itemId, input);
  }
  trashCloudLibraryItem(itemId: string) {
    return this.#library.trashCloudLibraryItem(itemId);
  }
  restoreCloudLibraryItem(itemId: string) {
    return this.#library.restoreCloudLibraryItem(itemId);
  }
  purgeCloudLibraryItem(itemId: string) {
    return this.#library.purgeCloudLibraryItem(itemId);
  }
  trashCloudLibraryResultAsset(itemId: string, resultId: string, reference: CloudResultAssetReference) {
    return this.#library.trashCloudLibraryResultAsset(itemId, resultId, reference);
  }
  restoreCloudLibraryResultAsset(itemId: string, resultId: string, reference: CloudResultAssetReference) {
    return this.#library.restoreCloudLibraryResultAsset(itemId, resultId, reference);
  }
  purgeCloudLibraryResultAsset(itemId: string, resultId: string, reference: CloudResultAssetReference) {
    return this.#library.purgeCloudLibraryResultAsset(itemId, resultId, reference);
  }
  uploadCloudLibraryAsset(filePath: string, upload: CloudLibraryUploadInput) {
    return this.#library.uploadCloudLibraryAsset(filePath, upload);
  }
  downloadCloudLibraryAsset(assetId: string) {
    return this.#library.downloadCloudLibraryAsset(assetId);
  }
}
