import type { CanvasQueueItem } from '../../../shared/records/workflow.ts';
import type { CanvasState } from '../CanvasState.ts';

// Which runs the canvas shows and follows.

export const findSelectedQueueItem = ({ queueItems, selectedQueueItemId }: CanvasState): CanvasQueueItem | undefined =>
  queueItems.find(({ id }) => id === selectedQueueItemId) ?? queueItems[0];

/** The run whose results lie over the nodes. */
export function findSelectedRunId(state: CanvasState): string | undefined {
  const item = findSelectedQueueItem(state);
  return item && (state.selectedRunIdByQueueItemId[item.id] ?? item.activeRunId);
}

/** The run that the main process works on. */
export function findActiveRunId({ project, queueItems, runnerState }: CanvasState): string | undefined {
  const isRunning = runnerState?.projectId === project.id && runnerState.status === 'running';
  return (
    (isRunning ? runnerState.activeRunId : undefined) ||
    queueItems.find(({ projectId, status }) => projectId === project.id && status === 'running')?.activeRunId
  );
}

export function isWorkflowRunning(state: CanvasState): boolean {
  const { project, runnerState } = state;
  const { intent } =
    runnerState?.projectId === project.id ? runnerState : { intent: project.workflowSettings.runnerIntent };
  return Boolean(findActiveRunId(state)) || intent === 'running';
}
