import { isManagedSessionPausedError, UnreadableAnswerError } from '../cloud/managedRequestErrors.ts';

const patience = 3;

/** What one run asks of the backend: always for the job's owner, and never after the run has been stopped. */
export class JobRequests {
  readonly requestContext: { expectedUserId: string; signal: AbortSignal };

  constructor(expectedUserId: string, signal: AbortSignal) {
    this.requestContext = { expectedUserId, signal };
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
