/*
 * Starts and cancels product shots and videos, and reports their progress to the page while the
 * request is open. Both generate requests run through answerWithReports, which hands the gates a
 * callback and marks each report with the request's id. Cancelling goes directly to the service
 * concerned, with the user id beside the job id or key.
 */
import { randomUUID } from 'node:crypto';
import { ipcChannels } from '../../shared/ipcChannels.ts';
import type { GenerationJob, VideoProgress } from '../../shared/records/generation.ts';
import type { GenerationGates } from '../generation/GenerationGates.ts';
import type { AccountService } from '../account/AccountService.ts';
import type { ProductShotService } from '../generation/ProductShotService.ts';
import type { VideoGenerationService } from '../generation/VideoGenerationService.ts';
import type { IpcHandlers, RequestContext } from './IpcHandlers.ts';

export interface GenerationDependencies {
  accountService: Pick<AccountService, 'getSession'>;
  generationGates: GenerationGates;
  productShotService: Pick<ProductShotService, 'cancel'>;
  videoGenerationService: Pick<VideoGenerationService, 'cancel' | 'cancelByIdempotencyKey'>;
}

export function createGenerationHandlers(dependencies: GenerationDependencies): IpcHandlers<'product' | 'video'> {
  const { accountService, generationGates, productShotService, videoGenerationService } = dependencies;
  /**
   * Reports go to the page that asked, as long as it is there and its user is the signed-in one. A job that was stopped
   * may end long after the answer: that is the end of no request, and the page looks into the history.
   */
  async function answerWithReports(
    { sender, userId }: RequestContext,
    channel: string,
    marks: { requestId?: string },
    generate: (onProgress: (progress: VideoProgress) => void) => Promise<GenerationJob>,
  ): Promise<GenerationJob> {
    // Shared between the callback and the `finally` below: it tells reports during the request
    // from those after it.
    let isAnswered = false;
    const report = (progress: VideoProgress): void => {
      // Checked at each report, since the window can close or the account change while a job runs.
      // With no session the comparison is undefined against an id, so the report is dropped as
      // well.
      if (sender.destroyed || accountService.getSession()?.userId !== userId) return;
      // Example: 'failed' after the answer goes out without the requestId, so the page cannot take
      // it for the end of that request. Late reports of another status keep the mark.
      const isLateEnd = isAnswered && (progress.status === 'completed' || progress.status === 'failed');
      sender.send(channel, isLateEnd ? progress : { ...progress, ...marks });
    };
    try {
      // The `await` is needed. With a plain return, `finally` would run as soon as the promise
      // exists, and the real end of the job would count as late.
      return await generate(report);
    } finally {
      isAnswered = true;
    }
  }
  return {
    'product:generate': async (context, request) => {
      const { idempotencyKey } = request;
      // Without a key the marks stay empty. A requestId of undefined would overwrite one that the
      // progress itself carries.
      const marks = idempotencyKey === undefined ? {} : { requestId: idempotencyKey };
      return answerWithReports(context, ipcChannels.productProgress, marks, (onProgress) =>
        generationGates.executeProductShotRequest(request, context.userId, onProgress),
      );
    },
    'product:cancel': async ({ userId }, jobId) => {
      await productShotService.cancel(jobId, userId);
    },
    'video:generate': async (context, request) => {
      // A missing or blank key is replaced by a random id, and ' a1 ' becomes 'a1'. This concerns
      // the marks alone; the request goes on unchanged.
      const marks = { requestId: request.idempotencyKey?.trim() || randomUUID() };
      return answerWithReports(context, ipcChannels.videoProgress, marks, (onProgress) =>
        generationGates.executeVideoRequest(request, context.userId, onProgress),
      );
    },
    'video:cancel': ({ userId }, jobId) => videoGenerationService.cancel(jobId, userId),
    'video:cancel-request': ({ userId }, idempotencyKey) =>
      videoGenerationService.cancelByIdempotencyKey(idempotencyKey, userId),
  };
}
