import { findProductWorkflow } from '../../shared/infiniteCanvas/findProductWorkflow.ts';
import type { CanvasQueueItem } from '../../shared/records/workflow.ts';
import { readWorkflow } from './createRun.ts';
import type { RunnerLibrary } from './RunnerLibrary.ts';
import type { RunnerRecords } from './RunnerRecords.ts';

/** Tells which pictures need what the user is typing: half a sentence is never ordered. */
export function findTypedNeed(
  database: RunnerLibrary,
  records: RunnerRecords,
  userId: string,
  projectId: string,
): (item: CanvasQueueItem) => boolean {
  const typedNodeId = records.findHead(userId, projectId)?.workflowSettings.typedNodeId;
  if (!typedNodeId) return () => false;
  const workflow = readWorkflow(records.requireProject(userId, projectId));
  return (item) => {
    const steps = item.activeRunId ? database.listCanvasRunSteps(item.activeRunId) : [];
    const hasBegun = steps.some(({ nodeId, startedAt }) => nodeId === typedNodeId && startedAt);
    return !hasBegun && findProductWorkflow(workflow, item).nodes.some(({ id }) => id === typedNodeId);
  };
}
