import type { CanvasQueueItem } from '../../shared/records/workflow.ts';
import type { CanvasRunnerDependencies } from './CanvasWorkflowRunner.ts';

interface OpenOrder {
  /** Its number in the cloud; until the cloud has named one, its number in the history. */
  jobId: string;
  isVideo: boolean;
}

/** What workflows have ordered and not received, read from the library, so that a stop reaches it whatever was lost. */
export class OpenOrders {
  readonly #runner: CanvasRunnerDependencies;
  /** Jobs that keep their stop themselves since, and send it until the cloud confirms it. */
  readonly #stopped = new Set<string>();

  constructor(runner: CanvasRunnerDependencies) {
    this.#runner = runner;
  }

  has(item: CanvasQueueItem): boolean {
    return this.#list(item).length > 0;
  }

  /** Often asked for, as an order may be placed in the very moment of a stop. */
  async cancel(item: CanvasQueueItem): Promise<void> {
    const { userId } = item;
    const cancel = async ({ jobId, isVideo }: OpenOrder): Promise<void> => {
      this.#stopped.add(jobId);
      try {
        if (isVideo) await this.#runner.cancelVideoGeneration(jobId, userId);
        else await this.#runner.cancelImageGeneration(jobId, userId);
      } catch {
        this.#stopped.delete(jobId);
      }
    };
    const orders = this.#list(item).filter(({ jobId }) => !this.#stopped.has(jobId));
    await Promise.all(orders.map(cancel));
  }

  #list({ userId, activeRunId }: CanvasQueueItem): OpenOrder[] {
    const { database } = this.#runner;
    const run = activeRunId ? database.getCanvasWorkflowRun(userId, activeRunId) : null;
    if (!run) return [];
    const jobs = [...database.listPendingImageJobs(userId), ...database.listPendingVideoJobs(userId)];
    return database.listCanvasRunSteps(run.id).flatMap(({ nodeId, status, idempotencyKey, remoteJobId }) => {
      const job = jobs.find(({ request }) => request.idempotencyKey === idempotencyKey);
      const isOpen = status === 'running' || status === 'canceled';
      const jobId = job?.remoteJobId ?? job?.id ?? (isOpen ? remoteJobId : undefined);
      const isVideo = run.workflowSnapshot.nodes.some(({ id, kind }) => id === nodeId && kind === 'video');
      return jobId ? [{ jobId, isVideo }] : [];
    });
  }
}
