import type { LensmoraApi } from '../../../bridge/createLensmoraApi.ts';
import { findProductWorkflow } from '../../../shared/infiniteCanvas/findProductWorkflow.ts';
import { listKeptSteps } from '../../../shared/infiniteCanvas/listKeptSteps.ts';
import type { CanvasProject } from '../../../shared/records/canvas.ts';
import type { CanvasQueueItem, WorkflowNode } from '../../../shared/records/workflow.ts';
import { isRunnableNodeKind } from '../nodes/nodeKinds.ts';

/** What a product is still to go through, and of how many nodes the results stay. */
export interface OpenNodes {
  nodes: WorkflowNode[];
  keptCount: number;
}

/** What a run of the workflow would do for each of the products now. */
export async function listOpenNodes(
  bridge: Pick<LensmoraApi, 'listCanvasRuns' | 'listCanvasRunSteps'>,
  { id: projectId, workflowNodes, workflowEdges }: CanvasProject,
  items: readonly CanvasQueueItem[],
): Promise<OpenNodes[]> {
  const workflow = { nodes: workflowNodes, edges: workflowEdges };
  // Of a finished product nothing stays, whatever its run holds.
  const begun = items.filter(({ activeRunId, status }) => activeRunId && status !== 'completed').map(({ id }) => id);
  const runs = begun.length > 0 ? await bridge.listCanvasRuns(projectId, ...begun) : [];
  return Promise.all(
    items.map(async (item) => {
      const nodes = findProductWorkflow(workflow, item).nodes.filter(({ kind }) => isRunnableNodeKind(kind));
      const run = runs.find(({ id }) => id === item.activeRunId);
      const steps = run ? listKeptSteps({ item, run, steps: await bridge.listCanvasRunSteps(run.id) }, workflow) : [];
      const kept = new Set(steps.map(({ nodeId }) => nodeId));
      return { nodes: nodes.filter(({ id }) => !kept.has(id)), keptCount: kept.size };
    }),
  );
}
