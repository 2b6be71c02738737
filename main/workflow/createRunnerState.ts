import { isUnasked } from '../../shared/infiniteCanvas/isUnasked.ts';
import type { CanvasProject } from '../../shared/records/canvas.ts';
import type { CanvasQueueItem, CanvasQueueStatus, CanvasRunnerState } from '../../shared/records/workflow.ts';

export type KnownRunnerState = Partial<Pick<CanvasRunnerState, 'intent' | 'status' | 'blockedReason'>>;

/** How a workflow's runner stands, read from its queue. What the caller knows better comes first. */
export function createRunnerState(
  { id: projectId, workflowSettings }: CanvasProject,
  queue: CanvasQueueItem[],
  /** Whether a picture may be made here. */
  isWanted: (itemId: string) => boolean,
  known: KnownRunnerState,
): CanvasRunnerState {
  const listItems = (...statuses: CanvasQueueStatus[]): CanvasQueueItem[] =>
    queue.filter(({ status }) => statuses.includes(status));
  const [active] = listItems('running');
  const intent = known.intent ?? workflowSettings.runnerIntent ?? 'paused';
  // While the workflow runs, what nobody has agreed to yet holds up no other.
  const blocked = listItems('blocked').find((item) => intent === 'paused' || !isUnasked(item) || isWanted(item.id));
  const blockedReason = known.blockedReason ?? blocked?.error;
  const findStatus = (): CanvasRunnerState['status'] => {
    if (intent === 'paused') return 'paused';
    if (active) return 'running';
    if (blocked || blockedReason) return 'blocked';
    return listItems('pending').some(({ id }) => isWanted(id)) ? 'running' : 'waiting';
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
