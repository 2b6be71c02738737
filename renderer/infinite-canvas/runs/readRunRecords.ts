import type { LensmoraApi } from '../../../bridge/createLensmoraApi.ts';
import type { CanvasProject } from '../../../shared/records/canvas.ts';
import type { CanvasWorkflowRun } from '../../../shared/records/workflow.ts';

/**
 * The newest runs of the project or, when products are named, those that they would go on with. One that does not tell
 * its workflow has known the present one.
 */
export async function readRunRecords(
  bridge: Pick<LensmoraApi, 'listCanvasRuns'>,
  { id, workflowNodes: nodes, workflowEdges: edges, workflowSettings: settings }: CanvasProject,
  ...itemIds: string[]
): Promise<CanvasWorkflowRun[]> {
  const runs: (Omit<CanvasWorkflowRun, 'workflowSnapshot'> & Partial<CanvasWorkflowRun>)[] =
    await bridge.listCanvasRuns(id, ...itemIds);
  return runs.map((run) => ({ ...run, workflowSnapshot: run.workflowSnapshot ?? { nodes, edges, settings } }));
}
