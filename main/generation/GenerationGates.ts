/*
 * Guards generation orders on their way to the services that run them, and turns the services'
 * failures into an ObstacleError. Both methods compare the signed-in account with the caller's
 * user id first, then hand over the request with the callbacks for progress and the remote id.
 * Picture orders also go through awaitOwnJob under their idempotency key. onEnded is called only
 * after a service has answered with a job, never after a failure.
 */
import { findObstacle } from '../../shared/node/findObstacle.ts';
import { ObstacleError } from '../../shared/obstacles.ts';
import { isManagedDomesticImageModel } from '../../shared/domesticImageModels.ts';
import type {
  GenerationJob,
  GenerationProgress,
  ProductShotRequest,
  VideoGenerationRequest,
  VideoProgress,
} from '../../shared/records/generation.ts';
import { normalizeProviderError } from './normalizeProviderError.ts';
import type { AccountService } from '../account/AccountService.ts';
import { awaitOwnJob } from './awaitOwnJob.ts';
import { isPendingStatus } from './isPendingStatus.ts';
import type { ProductShotService } from './ProductShotService.ts';
import type { VideoGenerationService } from './VideoGenerationService.ts';

export interface GenerationGateDependencies {
  accountService: Pick<AccountService, 'requireSession'>;
  productShotService: Pick<ProductShotService, 'generate'>;
  videoGenerationService: Pick<VideoGenerationService, 'generate'>;
  /** Hears of each job that has ended. */
  onEnded?: () => void;
}

type RemoteJobCallback = (remoteJobId: string) => void | Promise<void>;
const ignore = (): void => undefined;

/** Every paid generation passes here, whether the page or a workflow asks for it. */
export class GenerationGates {
  readonly #dependencies: GenerationGateDependencies;

  constructor(dependencies: GenerationGateDependencies) {
    this.#dependencies = dependencies;
  }

  /** `assertWanted` is asked before each attempt to place the order. */
  async executeProductShotRequest(
    request: ProductShotRequest,
    userId: string,
    onProgress: (progress: GenerationProgress) => void = ignore,
    onRemoteJobId: RemoteJobCallback = ignore,
    assertWanted: () => void = ignore,
  ): Promise<GenerationJob> {
    const { providerId, modelId } = request;
    return awaitOwnJob(request.idempotencyKey, async () => {
      // Runs inside the callback, so it judges the account that is signed in when the work begins,
      // not when the method was called.
      this.#requireSameUser(userId);
      if (providerId !== 'tovira-cloud' && !isManagedDomesticImageModel(providerId, modelId)) {
        throw new Error('旧版本地直连图片模型已停用，请选择Tovira云端或服务端托管模型。');
      }
      // Asked here before the service sees the request, and handed on as well for the later
      // attempts.
      assertWanted();
      // The catch covers the service alone; the refusals above keep their own errors.
      const job = await this.#dependencies.productShotService
        .generate(request, onProgress, userId, onRemoteJobId, assertWanted)
        .catch((error: unknown) => fail(providerId, error));
      this.#dependencies.onEnded?.();
      return job;
    });
  }

  async executeVideoRequest(
    request: VideoGenerationRequest,
    userId: string,
    onProgress: (progress: VideoProgress) => void = ignore,
    onRemoteJobId: RemoteJobCallback = ignore,
  ): Promise<GenerationJob> {
    this.#requireSameUser(userId);
    const job = await this.#dependencies.videoGenerationService
      .generate(request, onProgress, userId, onRemoteJobId)
      .catch((error: unknown) => fail(request.providerId, error));
    // A video still pending is thrown, not returned, lest the caller take it for finished. One
    // with a stored wish to stop is returned as it is.
    if (isPendingStatus(job.status) && !job.cancelRequestedAt) {
      // The account may have changed during the wait; then the caller gets the "session" obstacle
      // instead of "cloud".
      this.#requireSameUser(userId);
      throw new ObstacleError('cloud', '云端任务尚未完成，原任务编号仍已保留，稍后可再次恢复。');
    }
    this.#dependencies.onEnded?.();
    return job;
  }

  #requireSameUser(userId: string): void {
    if (this.#dependencies.accountService.requireSession().userId !== userId) {
      throw new ObstacleError('session', '当前登录账号与工作流不一致。');
    }
  }
}

/** The provider's own words stay behind: the user reads the normalised message, and the page learns what stood in the way. */
function fail(providerId: string, error: unknown): never {
  // Both the obstacle and the message are read from the original error. The return type never lets
  // the catches above keep the type of a job.
  throw new ObstacleError(findObstacle(error), normalizeProviderError({ providerId, error }).message);
}
