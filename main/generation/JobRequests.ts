import type { ManagedOrderContext } from '../cloud/managedJobRecords.ts';
import { isManagedSessionPausedError, UnreadableAnswerError } from '../cloud/managedRequestErrors.ts';

const patience = 3;

/** What one run asks of the backend: always for the job's owner, and never after the run has been stopped. */
export class JobRequests {
  readonly requestContext: { expectedUserId: string; signal: AbortSignal };
  /** The order has gone out, now or in an earlier run: the cloud may know of it. */
  hasOrdered: boolean;
  #areFilesOnTheWay = false;

  constructor(expectedUserId: string, signal: AbortSignal, hasOrdered: boolean) {
    this.requestContext = { expectedUserId, signal };
    this.hasOrdered = hasOrdered;
  }

  /** Surely nobody knows of the order yet. */
  get isUnsent(): boolean {
    return this.#areFilesOnTheWay && !this.hasOrdered;
  }

  /** `assertWanted` may keep the order back until it goes out for the first time: the photo may have been long on its way. */
  order<Answer>(
    place: (context: ManagedOrderContext) => Promise<Answer>,
    assertWanted: () => void | Promise<void>,
  ): Promise<Answer> {
    const beforeFiles = (): void => {
      this.#areFilesOnTheWay = true;
    };
    const beforeOrder = async (): Promise<void> => {
      this.requestContext.signal.throwIfAborted();
      if (!this.hasOrdered) await assertWanted();
      this.hasOrdered = true;
    };
    return this.send((context) => place({ ...context, beforeFiles, beforeOrder }));
  }

  /**
   * Makes one request, and unless somebody has stopped the run makes it again when the answer is none, or when a renewed
   * access token looked like a change of account. For an owner who has really left, that sends nothing.
   */
  async send<Answer>(request: (context: JobRequests['requestContext']) => Promise<Answer>): Promise<Answer> {
    for (let attempt = 1; ; attempt += 1) {
      try {
        return await request(this.requestContext);
      } catch (error) {
        const isRepeatable = isManagedSessionPausedError(error) || error instanceof UnreadableAnswerError;
        if (attempt > patience || !isRepeatable || this.requestContext.signal.aborted) throw error;
      }
    }
  }
}
