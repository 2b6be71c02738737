import { estimateRequestCostCents, estimateVideoRequestCostCents, formatCredits } from '../../shared/creditPricing.ts';
import type {
  GenerationJob,
  ImageGenerationJob,
  ProductShotRequest,
  VideoGenerationJob,
  VideoGenerationRequest,
} from '../../shared/records/generation.ts';
import type { PaymentChannel, WalletTransactionQuery } from '../../shared/records/wallet.ts';
import type { BackendClient } from '../cloud/BackendClient.ts';

/** The wallet and its orders, for signed-in users only: signed out, a call fails before it reaches the network. */
export class BillingService {
  readonly #backendClient: BackendClient;

  constructor(backendClient: BackendClient) {
    this.#backendClient = backendClient;
  }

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

  async reserveProductRequest(request: ProductShotRequest) {
    const note = 'Product image generation reserve.';
    return this.#reserve('image', request, estimateRequestCostCents(request), note);
  }
  async reserveVideoRequest(request: VideoGenerationRequest) {
    const note = 'Product video generation reserve.';
    return this.#reserve('video', request, estimateVideoRequestCostCents(request), note);
  }
  /** Charges the part of the estimate that the finished images are of those asked for. */
  async commitProductUsage(reservationId: string, job: ImageGenerationJob) {
    const { presetIds, outputCount } = job.request;
    const askedCount = Math.max(1, presetIds.length) * Math.max(1, outputCount);
    const estimate = estimateRequestCostCents(job.request);
    return this.#commit('image', reservationId, job, Math.ceil((estimate * job.results.length) / askedCount));
  }
  async commitVideoUsage(reservationId: string, job: VideoGenerationJob) {
    const chargedPoints = job.results.length > 0 ? estimateVideoRequestCostCents(job.request) : 0;
    return this.#commit('video', reservationId, job, chargedPoints);
  }
  async cancelUsage(reservationId: string, errorMessage?: string, jobId?: string) {
    return this.#backendClient.cancelUsage({ reservationId, errorMessage, jobId });
  }

  async assertEnoughCreditsForProductRequest(request: ProductShotRequest) {
    await this.assertEnoughCredits(estimateRequestCostCents(request));
  }
  async assertEnoughCreditsForVideoRequest(request: VideoGenerationRequest) {
    await this.assertEnoughCredits(estimateVideoRequestCostCents(request));
  }
  async assertEnoughCredits(required: number) {
    const { availableCents, balanceCents, reservedCents } = await this.getWalletSummary();
    const available = availableCents ?? Math.max(0, balanceCents - (reservedCents ?? 0));
    if (available >= required) return;
    const [needed, left] = [formatCredits(required), formatCredits(available)];
    throw new Error(`积分余额不足：需要 ${needed}，当前可用余额 ${left}。请先充值或降低生成数量/质量。`);
  }

  #requireClient(): BackendClient {
    this.#backendClient.requireSession();
    return this.#backendClient;
  }

  async #reserve(
    mediaType: 'image' | 'video',
    { providerId, modelId }: ProductShotRequest | VideoGenerationRequest,
    estimatedPoints: number,
    note: string,
  ) {
    return this.#requireClient().reserveUsage({ estimatedPoints, mediaType, providerId, modelId, note });
  }

  async #commit(mediaType: 'image' | 'video', reservationId: string, job: GenerationJob, chargedPoints: number) {
    const { providerId, modelId } = job.request;
    return this.#backendClient.commitUsage({
      reservationId,
      jobId: job.id,
      mediaType,
      providerId,
      modelId,
      status: job.status,
      chargedPoints,
      resultCount: job.results.length,
      errorMessage: summarizeJobErrors(job),
    });
  }
}

export function summarizeJobErrors({ errors }: Pick<GenerationJob, 'errors'>): string | undefined {
  return errors.map(({ message }) => message).join('；') || undefined;
}
