import type { LensmoraApi } from '../../../bridge/createLensmoraApi.ts';
import type { CanvasProject } from '../../../shared/records/canvas.ts';
import type { CanvasQueueItem } from '../../../shared/records/workflow.ts';
import { findOpenNodes, type OpenNodes } from './findOpenNodes.ts';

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
      const run = runs.find(({ id }) => id === item.activeRunId);
      return findOpenNodes(workflow, item, run, run ? await bridge.listCanvasRunSteps(run.id) : []);
    }),
  );
}
