import { isManagedDomesticImageModel } from '../../shared/domesticImageModels.ts';
import type {
  GenerationJob,
  GenerationProgress,
  ProductShotRequest,
  VideoGenerationRequest,
  VideoProgress,
} from '../../shared/records/generation.ts';
import { normalizeProviderError } from './providers/normalizeProviderError.ts';
import type { AccountService } from '../account/AccountService.ts';
import { isPendingStatus } from './isPendingStatus.ts';
import type { ProductShotService } from './ProductShotService.ts';
import type { VideoGenerationService } from './VideoGenerationService.ts';

export interface GenerationGateDependencies {
  accountService: Pick<AccountService, 'requireSession'>;
  productShotService: Pick<ProductShotService, 'generate'>;
  videoGenerationService: Pick<VideoGenerationService, 'generate'>;
}

type RemoteJobCallback = (remoteJobId: string) => void | Promise<void>;
const ignore = (): void => undefined;

/** Every paid generation passes here, whether the page or a workflow asks for it. */
export class GenerationGates {
  readonly #dependencies: GenerationGateDependencies;

  constructor(dependencies: GenerationGateDependencies) {
    this.#dependencies = dependencies;
  }

  /**
   * Each wish gets pictures of its own, and is known by its key. While an equal order is unfinished, the service answers
   * with that one's job: once it has ended, this one is placed, if `assertWanted` still lets it.
   */
  async executeProductShotRequest(
    request: ProductShotRequest,
    userId: string,
    onProgress: (progress: GenerationProgress) => void = ignore,
    onRemoteJobId: RemoteJobCallback = ignore,
    assertWanted: () => void = ignore,
  ): Promise<GenerationJob> {
    const { providerId, modelId } = request;
    if (providerId !== 'tovira-cloud' && !isManagedDomesticImageModel(providerId, modelId)) {
      throw new Error('旧版本地直连图片模型已停用，请选择Tovira云端或服务端托管模型。');
    }
    for (;;) {
      this.#requireSameUser(userId);
      assertWanted();
      const job = await this.#dependencies.productShotService
        .generate(request, onProgress, userId, onRemoteJobId)
        .catch((error: unknown) => fail(providerId, error));
      if (isAnswerTo(request, job)) return job;
      if (isPendingStatus(job.status)) throw new Error('内容相同的上一个任务正在停止，本项尚未提交，请稍后重试。');
    }
  }

  async executeVideoRequest(
    request: VideoGenerationRequest,
    userId: string,
    onProgress: (progress: VideoProgress) => void = ignore,
    onRemoteJobId: RemoteJobCallback = ignore,
  ): Promise<GenerationJob> {
    this.#requireSameUser(userId);
    return this.#dependencies.videoGenerationService
      .generate(request, onProgress, userId, onRemoteJobId)
      .catch((error: unknown) => fail(request.providerId, error));
  }

  #requireSameUser(userId: string): void {
    if (this.#dependencies.accountService.requireSession().userId !== userId) {
      throw new Error('当前登录账号与工作流不一致。');
    }
  }
}

/** An order without a key takes whatever comes. */
function isAnswerTo({ idempotencyKey }: ProductShotRequest, { request }: Partial<GenerationJob>): boolean {
  const key = idempotencyKey?.trim();
  return !key || !request?.idempotencyKey || request.idempotencyKey === key;
}

/** The provider's own words stay behind; the user reads the normalised message. */
function fail(providerId: string, error: unknown): never {
  throw new Error(normalizeProviderError({ providerId, error }).message);
}
