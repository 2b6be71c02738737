import { randomUUID } from 'node:crypto';
import type { CanvasRunStep, WorkflowNode } from '../../shared/records/workflow.ts';

export function createStep(runId: string, { id: nodeId, title: nodeTitle }: WorkflowNode): CanvasRunStep {
  const now = new Date().toISOString();
  return {
    id: randomUUID(),
    runId,
    nodeId,
    nodeTitle,
    status: 'pending',
    attempt: 0,
    idempotencyKey: createStepKey(runId, nodeId, 0),
    outputPaths: [],
    stale: false,
    createdAt: now,
    updatedAt: now,
  };
}

export const isFailedStep = (step: CanvasRunStep | undefined): boolean =>
  step !== undefined && ['failed', 'blocked', 'canceled'].includes(step.status);

/** A step is ordered and paid once under this key, however often it is run. */
function createStepKey(runId: string, nodeId: string, attempt: number): string {
  return [runId, nodeId, attempt].join(':');
}

/** The step as it is ordered anew: a new attempt, with a key of its own. */
export function retryStep(step: CanvasRunStep): CanvasRunStep {
  const attempt = step.attempt + 1;
  const { error: _error, startedAt: _startedAt, finishedAt: _finishedAt, ...rest } = step;
  const idempotencyKey = createStepKey(step.runId, step.nodeId, attempt);
  return { ...rest, status: 'pending', attempt, idempotencyKey, updatedAt: new Date().toISOString() };
}

/** The finished step as part of another run. */
export function copyStep(step: CanvasRunStep, runId: string): CanvasRunStep {
  const idempotencyKey = createStepKey(runId, step.nodeId, step.attempt);
  return { ...step, id: randomUUID(), runId, idempotencyKey };
}
