import type { CanvasProject } from '../../shared/records/canvas.ts';
import type { CanvasQueueItem, CanvasQueueStatus, CanvasRunnerState } from '../../shared/records/workflow.ts';

export type KnownRunnerState = Partial<Pick<CanvasRunnerState, 'intent' | 'status' | 'blockedReason'>>;

/** How a workflow's runner stands, read from its queue. What the caller knows better comes first. */
export function createRunnerState(
  { id: projectId, workflowSettings }: CanvasProject,
  queue: CanvasQueueItem[],
  /** Something of it is still to be made here. */
  isAtWork: boolean,
  known: KnownRunnerState,
): CanvasRunnerState {
  const listItems = (...statuses: CanvasQueueStatus[]): CanvasQueueItem[] =>
    queue.filter(({ status }) => statuses.includes(status));
  const [active] = listItems('running');
  const [blocked] = listItems('blocked');
  const intent = known.intent ?? workflowSettings.runnerIntent ?? 'paused';
  const blockedReason = known.blockedReason ?? blocked?.error;
  const findStatus = (): CanvasRunnerState['status'] => {
    if (intent === 'paused') return 'paused';
    if (active) return 'running';
    if (blocked || blockedReason) return 'blocked';
    return isAtWork ? 'running' : 'waiting';
  };
  return {
    projectId,
    status: known.status ?? findStatus(),
    intent,
    ...(active && { activeQueueItemId: active.id }),
    ...(active?.activeRunId && { activeRunId: active.activeRunId }),
    pendingCount: listItems('pending').length,
    runningCount: listItems('running').length,
    completedCount: listItems('completed', 'partial').length,
    failedCount: listItems('failed', 'blocked').length,
    ...(blockedReason && { blockedReason }),
    updatedAt: new Date().toISOString(),
  };
}
