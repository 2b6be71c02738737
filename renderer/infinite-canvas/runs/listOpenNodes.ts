import type { LensmoraApi } from '../../../bridge/createLensmoraApi.ts';
import { isModelNodeKind } from '../../../shared/infiniteCanvas/infiniteCanvasPorts.ts';
import type { CanvasProject } from '../../../shared/records/canvas.ts';
import type { CanvasQueueItem } from '../../../shared/records/workflow.ts';
import { findOpenNodes, type OpenNodes } from './findOpenNodes.ts';
import { readRunRecords } from './readRunRecords.ts';

type RunRecords = Pick<LensmoraApi, 'listCanvasRuns' | 'listCanvasRunSteps'>;

/** What a run of the workflow would do for each of the products now. */
export async function listOpenNodes(
  bridge: RunRecords,
  project: CanvasProject,
  items: readonly CanvasQueueItem[],
): Promise<OpenNodes[]> {
  const workflow = { nodes: project.workflowNodes, edges: project.workflowEdges };
  const begun = items.filter(({ activeRunId }) => activeRunId).map(({ id }) => id);
  const runs = begun.length > 0 ? await readRunRecords(bridge, project, ...begun) : [];
  return Promise.all(
    items.map(async (item) => {
      const run = runs.find(({ id }) => id === item.activeRunId);
      return findOpenNodes(workflow, item, run, run ? await bridge.listCanvasRunSteps(run.id) : []);
    }),
  );
}

/** Beside others, products that are finished and would come out alike are left as they are. */
export async function withoutFinished(
  bridge: RunRecords,
  project: CanvasProject,
  items: CanvasQueueItem[],
): Promise<CanvasQueueItem[]> {
  const finished = items.filter(({ status }) => status === 'completed');
  // As if something were missing: of a product that lacks nothing everything would be made anew.
  const candidates = finished.map((item) => ({ ...item, status: 'partial' as const }));
  const openNodes = await listOpenNodes(bridge, project, candidates);
  const isCurrent = (_item: CanvasQueueItem, index: number): boolean =>
    !openNodes[index]!.nodes.some(({ kind }) => isModelNodeKind(kind));
  const current = new Set(finished.filter(isCurrent));
  return current.size === items.length ? items : items.filter((item) => !current.has(item));
}
