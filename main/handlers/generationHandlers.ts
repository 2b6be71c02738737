import { randomUUID } from 'node:crypto';
import { ipcChannels } from '../../shared/ipcChannels.ts';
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
  /** Reports go to the page that asked, as long as it is there and its user is the signed-in one. */
  const reportTo = (context: RequestContext, channel: string, marks: object) => {
    const { sender, userId } = context;
    return (progress: object): void => {
      if (!sender.destroyed && accountService.getSession()?.userId === userId) {
        sender.send(channel, { ...progress, ...marks });
      }
    };
  };
  return {
    'product:generate': async (context, request) => {
      const { idempotencyKey } = request;
      const marks = idempotencyKey === undefined ? {} : { requestId: idempotencyKey };
      const onProgress = reportTo(context, ipcChannels.productProgress, marks);
      return generationGates.executeProductShotRequest(request, context.userId, onProgress);
    },
    'product:cancel': async ({ userId }, jobId) => {
      await productShotService.cancel(jobId, userId);
    },
    'video:generate': async (context, request) => {
      const marks = { requestId: request.idempotencyKey?.trim() || randomUUID() };
      const onProgress = reportTo(context, ipcChannels.videoProgress, marks);
      return generationGates.executeVideoRequest(request, context.userId, onProgress);
    },
    'video:cancel': ({ userId }, jobId) => videoGenerationService.cancel(jobId, userId),
    'video:cancel-request': ({ userId }, idempotencyKey) =>
      videoGenerationService.cancelByIdempotencyKey(idempotencyKey, userId),
  };
}
