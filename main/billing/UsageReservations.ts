/*
 * Prices a generation request, asks the backend to hold that many credits, and later settles the
 * hold. A reservation id links the steps: a reserve call comes first, then either a commit with
 * the finished job or a cancel. The credit assertions stand apart: they compare an estimate with
 * the wallet and hold nothing back. Nothing is remembered here between calls, so the caller must
 * keep the id.
 */
import type { BackendClient } from '../cloud/BackendClient.ts';
import { estimateRequestCostCents, estimateVideoRequestCostCents, formatCredits } from '../../shared/creditPricing.ts';
import type {
  GenerationJob,
  ImageGenerationJob,
  ProductShotRequest,
  VideoGenerationJob,
  VideoGenerationRequest,
} from '../../shared/records/generation.ts';
import { missingCreditTexts } from '../../shared/missingCreditTexts.ts';

/** Credits that the app itself would hold back and charge. The cloud does that with each job that it takes. */
export class UsageReservations {
  readonly #backendClient: BackendClient;

  constructor(backendClient: BackendClient) {
    this.#backendClient = backendClient;
  }

  async reserveProductRequest(request: ProductShotRequest) {
    const note = 'Product image generation reserve.';
    return this.#reserve('image', request, estimateRequestCostCents(request), note);
  }
  async reserveVideoRequest(request: VideoGenerationRequest) {
    const note = 'Product video generation reserve.';
    return this.#reserve('video', request, estimateVideoRequestCostCents(request), note);
  }
  /** Charges the finished images' share of the estimate. */
  async commitProductUsage(reservationId: string, job: ImageGenerationJob) {
    // An empty preset list counts as one, as does an output count below one, which also keeps the
    // divisor above zero. With 2 presets, 3 outputs each and an estimate of 100, 4 finished images
    // cost ceil(400 / 6) = 67; none cost 0.
    const { presetIds, outputCount } = job.request;
    const askedCount = Math.max(1, presetIds.length) * Math.max(1, outputCount);
    const estimate = estimateRequestCostCents(job.request);
    return this.#commit('image', reservationId, job, Math.ceil((estimate * job.results.length) / askedCount));
  }
  async commitVideoUsage(reservationId: string, job: VideoGenerationJob) {
    // All or nothing: one result is charged at the full estimate, none at zero.
    const chargedPoints = job.results.length > 0 ? estimateVideoRequestCostCents(job.request) : 0;
    return this.#commit('video', reservationId, job, chargedPoints);
  }
  /**
   * Like a commit, this goes to the client without the session check that reserving makes.
   */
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
    const { availableCents, balanceCents, reservedCents } = await this.#requireClient().getWallet();
    // The server's own figure wins, even when it is 0. Otherwise a balance of 500 with 120
    // reserved leaves 380, and a hold larger than the balance counts as 0, not as a debt.
    const available = availableCents ?? Math.max(0, balanceCents - (reservedCents ?? 0));
    if (available >= required) return;
    const [needed, left] = [formatCredits(required), formatCredits(available)];
    throw new Error(missingCreditTexts.describe(needed, left));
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

  /**
   * Provider and model are read from the job's own request, so they match what was run.
   */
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
  // Messages are joined in order; no errors, or only empty messages, give undefined instead of an
  // empty string.
  return errors.map(({ message }) => message).join('；') || undefined;
}
