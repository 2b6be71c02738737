import { deriveOnce } from '../../shared/deriveOnce.ts';
import { findProductWorkflow } from '../../shared/infiniteCanvas/findProductWorkflow.ts';
import type { CanvasProject } from '../../shared/records/canvas.ts';
import type { CanvasQueueItem, CanvasWorkflowRun, WorkflowSnapshot } from '../../shared/records/workflow.ts';
import { createRunId } from './createRunId.ts';
import { nowIso } from './RunnerRecords.ts';

/** The same for all pictures that are run at once: what is worked out for one holds for most of them. */
export const readWorkflow = deriveOnce(
  ({ workflowNodes: nodes, workflowEdges: edges, workflowSettings: settings }: CanvasProject): WorkflowSnapshot => ({
    nodes,
    edges,
    settings,
  }),
);

/** A run of a queued picture, unless something else was confirmed, through the workflow as it is now. */
export function createRun(
  item: CanvasQueueItem,
  project: CanvasProject,
  workflow = readWorkflow(project),
): CanvasWorkflowRun {
  const { id: queueItemId, projectId, userId } = item;
  const workflowSnapshot = freezeWorkflow(workflow, item);
  const createdAt = nowIso();
  return {
    id: createRunId(item, workflowSnapshot),
    projectId,
    queueItemId,
    userId,
    graphRevision: project.graphRevision,
    status: 'running',
    workflowSnapshot,
    createdAt,
    startedAt: createdAt,
    updatedAt: createdAt,
  };
}

/** As much of a workflow as the run of one picture needs. */
export const freezeWorkflow = (workflow: WorkflowSnapshot, item: CanvasQueueItem): WorkflowSnapshot => ({
  ...workflow,
  ...findProductWorkflow(workflow, item),
});
