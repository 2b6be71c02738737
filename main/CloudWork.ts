import { ipcChannels } from '../shared/ipcChannels.ts';
import type { IpcEventChannel, IpcEvents } from '../shared/ipcContract.ts';
import { withTimeLimit } from '../shared/withTimeLimit.ts';
import { recoverCloudJobsBeforeCanvas } from './recoverCloudJobsBeforeCanvas.ts';
import type { AccountService } from './account/AccountService.ts';
import type { AiRatioAdaptationService } from './ratio-adaptation/AiRatioAdaptationService.ts';
import type { BackendClient } from './cloud/BackendClient.ts';
import type { CanvasAiEditService } from './canvas/ai-edits/CanvasAiEditService.ts';
import type { CanvasWorkflowRunner } from './workflow/CanvasWorkflowRunner.ts';
import type { CloudLibrarySyncService } from './sync/CloudLibrarySyncService.ts';
import type { ProductShotService } from './generation/ProductShotService.ts';
import type { VideoGenerationService } from './generation/VideoGenerationService.ts';

export type SendEvent = <Channel extends IpcEventChannel>(channel: Channel, payload: IpcEvents[Channel]) => void;

export interface CloudWorkDependencies {
  accountService: Pick<AccountService, 'getSession'>;
  backendClient: Pick<BackendClient, 'heartbeat' | 'markOffline' | 'refreshProfile'>;
  cloudLibrarySyncService: Pick<CloudLibrarySyncService, 'syncNow'>;
  productShotService: Pick<ProductShotService, 'resumePendingJobs' | 'suspendUser'>;
  videoGenerationService: Pick<VideoGenerationService, 'resumePendingJobs' | 'suspendUser'>;
  aiRatioAdaptationService: Pick<AiRatioAdaptationService, 'resumeForUser' | 'suspendUser'>;
  canvasWorkflowRunner: Pick<CanvasWorkflowRunner, 'resumeForUser' | 'suspendUser'>;
  canvasAiEditService: Pick<CanvasAiEditService, 'resumeForUser'>;
  /** Sends to every open window. */
  sendEvent: SendEvent;
}

const heartbeatPeriod = 30_000;
/** A sign-out and a quit wait no longer for the cloud library. */
const lastSyncLimit = 2000;
/** A quit waits no longer for all that it tells the cloud. */
const farewellLimit = 2500;

/** The signed-in user's work in the cloud: it goes on after a sign-in and rests when the account changes. */
export class CloudWork {
  readonly #dependencies: CloudWorkDependencies;
  #presenceHeartbeatTimer: NodeJS.Timeout | undefined;
  #shutdownPreparation: Promise<void> | undefined;

  constructor(dependencies: CloudWorkDependencies) {
    this.#dependencies = dependencies;
  }

  /**
   * Stops this computer's part of the user's work. The jobs in the cloud go on and can be taken up again; what the user
   * has stopped is told to the cloud first, as far as that takes only a moment.
   */
  async suspendUserCloudWork(userId: string): Promise<void> {
    const { productShotService, videoGenerationService } = this.#dependencies;
    const stops = [productShotService.suspendUser(userId), videoGenerationService.suspendUser(userId)];
    this.#dependencies.aiRatioAdaptationService.suspendUser(userId);
    this.#dependencies.canvasWorkflowRunner.suspendUser(userId);
    await Promise.all(stops);
  }

  /** Before the user leaves. The cloud hears at the same time what they have stopped and what they have changed last. */
  async finishUserCloudWork(userId: string | undefined): Promise<void> {
    await Promise.all([userId && this.suspendUserCloudWork(userId), this.#syncLastChanges()]);
  }

  startPresenceHeartbeat(): void {
    this.stopPresenceHeartbeat();
    const { accountService, backendClient } = this.#dependencies;
    const beat = async (): Promise<void> => {
      await backendClient.heartbeat();
      await backendClient.refreshProfile();
    };
    /** What was cut off since the last beat: the user need do nothing for it. */
    const goOn = (): void => {
      const session = accountService.getSession();
      if (session) this.resumePendingCloudJobs(session.userId);
    };
    beat().catch(() => undefined);
    this.#presenceHeartbeatTimer = setInterval(() => void beat().then(goOn, () => undefined), heartbeatPeriod);
  }

  stopPresenceHeartbeat(): void {
    clearInterval(this.#presenceHeartbeatTimer);
    this.#presenceHeartbeatTimer = undefined;
  }

  /** Leaves the work in a state from which the next start goes on. After this no recovery wakes it up. */
  prepareForShutdown(): Promise<void> {
    return (this.#shutdownPreparation ??= this.#prepareForShutdown());
  }

  /** Takes up the user's unfinished jobs in the background; cheap while that is already under way. */
  resumePendingCloudJobs(userId: string): void {
    if (this.#shutdownPreparation) return;
    const { productShotService, videoGenerationService } = this.#dependencies;
    const { aiRatioAdaptationService, canvasAiEditService } = this.#dependencies;
    const isCurrentUser = () => this.#dependencies.accountService.getSession()?.userId === userId;
    const forward =
      <Channel extends IpcEventChannel>(channel: Channel) =>
      (progress: IpcEvents[Channel]): void => {
        if (isCurrentUser()) this.#dependencies.sendEvent(channel, progress);
      };
    recoverCloudJobsBeforeCanvas({
      recoverImages: () => productShotService.resumePendingJobs(userId, forward(ipcChannels.productProgress)),
      recoverVideos: () => videoGenerationService.resumePendingJobs(userId, forward(ipcChannels.videoProgress)),
      isSessionCurrent: () => !this.#shutdownPreparation && isCurrentUser(),
      resumeCanvas: () => this.#dependencies.canvasWorkflowRunner.resumeForUser(userId),
      onRecoveryError: (kind) => warnOfRecovery(kind),
    }).catch(() => warnOfRecovery('canvas'));
    aiRatioAdaptationService.resumeForUser(userId).catch(() => warnOfRecovery('ratio-outpaint'));
    canvasAiEditService.resumeForUser(userId).catch(() => warnOfRecovery('canvas-ai'));
  }

  /** After each change of the library. Nobody waits for it, and what fails is tried again soon. */
  queueCloudLibrarySync(): void {
    void this.#syncLibrary();
  }

  /** So that the user finds on another computer what was saved in the last moment. */
  async #syncLastChanges(): Promise<void> {
    const sync = async (): Promise<void> => {
      await this.#syncLibrary(); // may have begun before the last change
      await this.#syncLibrary();
    };
    await withTimeLimit(lastSyncLimit, new Error('The last sync took too long.'), sync).catch(() => undefined);
  }

  #syncLibrary(): Promise<void> {
    return this.#dependencies.cloudLibrarySyncService.syncNow().catch(() => undefined);
  }

  async #prepareForShutdown(): Promise<void> {
    const { accountService, backendClient } = this.#dependencies;
    const sayGoodbye = async (): Promise<void> => {
      await this.finishUserCloudWork(accountService.getSession()?.userId);
      await backendClient.markOffline();
    };
    await withTimeLimit(farewellLimit, new Error('The cloud is silent.'), sayGoodbye).catch(() => undefined);
  }
}

function warnOfRecovery(kind: string): void {
  console.warn(`[${kind}-recovery] Background recovery failed; provider details were omitted.`);
}
