import type { LensmoraApi } from '../../../bridge/createLensmoraApi.ts';
import { findProductWorkflow } from '../../../shared/infiniteCanvas/findProductWorkflow.ts';
import { isModelNodeKind } from '../../../shared/infiniteCanvas/infiniteCanvasPorts.ts';
import { listKeptSteps } from '../../../shared/infiniteCanvas/listKeptSteps.ts';
import { reachNodes } from '../../../shared/infiniteCanvas/reachNodes.ts';
import type { CanvasProject } from '../../../shared/records/canvas.ts';
import type {
  CanvasQueueItem,
  CanvasRunStep,
  CanvasWorkflowRun,
  WorkflowEdge,
  WorkflowGraph,
  WorkflowNode,
} from '../../../shared/records/workflow.ts';
import { isRunnableNodeKind } from '../nodes/nodeKinds.ts';
import type { Catalogues } from './listNodeOrders.ts';
import { listProductSteps } from './listProductSteps.ts';
import { nameFile } from './productResults.ts';
import { readRunRecords } from './readRunRecords.ts';

/** What a run of the workflow would do for a product now, after the last one. */
export interface OpenNodes {
  item: CanvasQueueItem;
  nodes: WorkflowNode[];
  edges: readonly WorkflowEdge[];
  /** Whether something that is there already is made again. */
  isRemade: boolean;
  /** How many nodes keep their results. */
  keptCount: number;
}

export interface ProductOpenNodes extends OpenNodes {
  /** It has all that it would get now. */
  isFinished: boolean;
  /** What the last run was to make for it, and neither that nor a card by itself has made. */
  owedIds: ReadonlySet<string>;
}

export function findOpenNodes(
  workflow: WorkflowGraph,
  item: CanvasQueueItem,
  run: CanvasWorkflowRun | undefined,
  steps: readonly CanvasRunStep[],
): OpenNodes {
  const { nodes: all, edges } = findProductWorkflow(workflow, item);
  const nodes = all.filter(({ kind }) => isRunnableNodeKind(kind));
  const kept = new Set(run ? listKeptSteps({ item, run, steps }, workflow).map(({ nodeId }) => nodeId) : []);
  const made = new Set(steps.flatMap(({ nodeId, status }) => (status === 'completed' ? nodeId : [])));
  const open = nodes.filter(({ id }) => !kept.has(id));
  const isRemade = open.some(({ id }) => made.has(id));
  return { item, nodes: open, edges, isRemade, keptCount: kept.size };
}

/**
 * What a retry makes: as much as was agreed to for the product, and what that needs. Other nodes that have come since wait
 * for a run of all.
 */
export function listRetriedNodes({ item: { agreedPoints = {} }, nodes, edges }: OpenNodes): WorkflowNode[] {
  const agreed = nodes.filter(({ id, kind }) => isModelNodeKind(kind) && Object.hasOwn(agreedPoints, id));
  const needed = reachNodes(
    agreed.map(({ id }) => id),
    edges,
    'to',
  );
  return agreed.length > 0 ? nodes.filter(({ id }) => needed.has(id)) : nodes;
}

/** For each of the products, and whether it is finished and would come out alike. */
export async function listOpenNodes(
  bridge: Pick<LensmoraApi, 'listCanvasRuns' | 'listCanvasRunSteps'>,
  project: CanvasProject,
  items: readonly CanvasQueueItem[],
  catalogues: Catalogues,
): Promise<ProductOpenNodes[]> {
  const workflow = { nodes: project.workflowNodes, edges: project.workflowEdges };
  const begun = items.filter(({ activeRunId }) => activeRunId).map(({ id }) => id);
  const runs = begun.length > 0 ? await readRunRecords(bridge, project, ...begun) : [];
  return Promise.all(
    items.map(async (item) => {
      const run = runs.find(({ id }) => id === item.activeRunId);
      const steps = run ? await bridge.listCanvasRunSteps(run.id) : [];
      const shown = { item, run, steps, product: nameFile(item.sourcePath), isPinned: false };
      const made = listProductSteps(shown, workflow, catalogues).filter(({ status }) => status === 'completed');
      const current = made.filter(({ stale }) => !stale);
      const isDone = ({ id, kind }: WorkflowNode): boolean =>
        !isModelNodeKind(kind) || current.some(({ nodeId }) => nodeId === id);
      const isFinished = item.status === 'completed' && findProductWorkflow(workflow, item).nodes.every(isDone);
      const owedIds = new Set(run?.workflowSnapshot.nodes.map(({ id }) => id));
      for (const { nodeId } of made) owedIds.delete(nodeId);
      return { ...findOpenNodes(workflow, item, run, steps), isFinished, owedIds };
    }),
  );
}
