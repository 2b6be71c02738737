import type { LensmoraApi } from '../../../bridge/createLensmoraApi.ts';
import { findProductWorkflow } from '../../../shared/infiniteCanvas/findProductWorkflow.ts';
import { isModelNodeKind } from '../../../shared/infiniteCanvas/infiniteCanvasPorts.ts';
import type { CanvasProject } from '../../../shared/records/canvas.ts';
import type {
  CanvasQueueItem,
  CanvasRunStep,
  CanvasWorkflowRun,
  WorkflowGraph,
} from '../../../shared/records/workflow.ts';
import { findOpenNodes, type OpenNodes } from './findOpenNodes.ts';
import type { Catalogues } from './listNodeOrders.ts';
import { listProductSteps } from './listProductSteps.ts';
import { nameFile } from './productResults.ts';
import { readRunRecords } from './readRunRecords.ts';

type RunRecords = Pick<LensmoraApi, 'listCanvasRuns' | 'listCanvasRunSteps'>;

const readGraph = ({ workflowNodes: nodes, workflowEdges: edges }: CanvasProject): WorkflowGraph => ({ nodes, edges });

interface LastRun {
  item: CanvasQueueItem;
  run: CanvasWorkflowRun | undefined;
  steps: CanvasRunStep[];
}

async function readLastRuns(
  bridge: RunRecords,
  project: CanvasProject,
  items: readonly CanvasQueueItem[],
): Promise<LastRun[]> {
  const begun = items.filter(({ activeRunId }) => activeRunId).map(({ id }) => id);
  const runs = begun.length > 0 ? await readRunRecords(bridge, project, ...begun) : [];
  return Promise.all(
    items.map(async (item) => {
      const run = runs.find(({ id }) => id === item.activeRunId);
      return { item, run, steps: run ? await bridge.listCanvasRunSteps(run.id) : [] };
    }),
  );
}

/** What a run of the workflow would do for each of the products now. */
export async function listOpenNodes(
  bridge: RunRecords,
  project: CanvasProject,
  items: readonly CanvasQueueItem[],
): Promise<OpenNodes[]> {
  const workflow = readGraph(project);
  const lastRuns = await readLastRuns(bridge, project, items);
  return lastRuns.map(({ item, run, steps }) => findOpenNodes(workflow, item, run, steps));
}

/** Beside others, products that are finished and would come out alike are left as they are. */
export async function withoutFinished(
  bridge: RunRecords,
  project: CanvasProject,
  items: CanvasQueueItem[],
  catalogues: Catalogues,
): Promise<CanvasQueueItem[]> {
  const workflow = readGraph(project);
  const completed = items.filter(({ status }) => status === 'completed');
  const isCurrent = (last: LastRun): boolean => {
    const shown = { ...last, product: nameFile(last.item.sourcePath), isPinned: false };
    const steps = listProductSteps(shown, workflow, catalogues);
    const current = new Set(
      steps.flatMap(({ nodeId, status, stale }) => (status === 'completed' && !stale ? nodeId : [])),
    );
    return findProductWorkflow(workflow, last.item).nodes.every(
      ({ id, kind }) => current.has(id) || !isModelNodeKind(kind),
    );
  };
  const finished = new Set((await readLastRuns(bridge, project, completed)).filter(isCurrent).map(({ item }) => item));
  return finished.size === items.length ? items : items.filter((item) => !finished.has(item));
}
