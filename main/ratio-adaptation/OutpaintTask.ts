import { randomUUID } from 'node:crypto';
import type { AiRatioAdaptationTask } from '../../shared/records/images.ts';

export interface OutpaintTask extends AiRatioAdaptationTask {
  /**
   * Its order was sent, and nobody knows yet whether the cloud works on it. A canceled task with an open order still
   * has to find the cloud's job and stop it.
   */
  isOrderOpen?: boolean;
}

export function createOutpaintTask(
  userId: string,
  terms: Pick<OutpaintTask, 'sourceImagePath' | 'model' | 'estimatedPoints' | 'pricingVersion'>,
  createdAt: string,
): OutpaintTask {
  const id = randomUUID();
  return {
    ...terms,
    id,
    userId,
    status: 'creating',
    targetAspectRatio: terms.model.targetAspectRatio,
    chargedPoints: 0,
    idempotencyKey: `ratio-outpaint:${id}`,
    recoverable: true,
    createdAt,
    updatedAt: createdAt,
  };
}

const statuses = new Set(['creating', 'queued', 'running', 'completed', 'failed', 'canceled']);

export function isPersistedTask(value: unknown): value is OutpaintTask {
  const task = (value ?? {}) as Record<string, unknown>;
  const texts = ['id', 'userId', 'sourceImagePath', 'targetAspectRatio', 'idempotencyKey', 'createdAt', 'updatedAt'];
  const model = task.model as { modelId?: unknown } | null | undefined;
  return (
    texts.every((name) => typeof task[name] === 'string') &&
    typeof model?.modelId === 'string' &&
    statuses.has(task.status as string)
  );
}

/** The user has stopped it, whether or not the cloud has confirmed that. */
export const isStopped = ({ status, isStopOpen }: OutpaintTask): boolean =>
  status === 'canceled' || isStopOpen === true;

/** Nothing more is asked of the cloud. */
export function endTask(task: OutpaintTask, status: 'completed' | 'failed' | 'canceled'): void {
  task.status = status;
  task.recoverable = false;
  delete task.errorMessage;
  delete task.warning;
  delete task.isOrderOpen;
  delete task.isStopOpen;
}
