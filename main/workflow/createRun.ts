import { deriveOnce } from '../../shared/deriveOnce.ts';
import { findProductWorkflow } from '../../shared/infiniteCanvas/findProductWorkflow.ts';
import { indexNodes } from '../../shared/infiniteCanvas/indexNodes.ts';
import { isModelNodeKind } from '../../shared/infiniteCanvas/infiniteCanvasPorts.ts';
import { reachNodes } from '../../shared/infiniteCanvas/reachNodes.ts';
import { ObstacleError } from '../../shared/obstacles.ts';
import type { CanvasProject } from '../../shared/records/canvas.ts';
import type {
  AgreedPoints,
  CanvasQueueItem,
  CanvasRunStep,
  CanvasWorkflowRun,
  WorkflowNode,
  WorkflowSnapshot,
} from '../../shared/records/workflow.ts';
import { createRunId } from './createRunId.ts';

/** The same for all pictures that are run at once: what is worked out for one holds for most of them. */
export const readWorkflow = deriveOnce(
  ({ workflowNodes: nodes, workflowEdges: edges, workflowSettings: settings }: CanvasProject): WorkflowSnapshot => ({
    nodes,
    edges,
    settings,
  }),
);

/** A run of a queued picture through the workflow as it is now. It may go on from the steps of an earlier one. */
export function createRun(
  item: CanvasQueueItem,
  project: CanvasProject,
  agreed?: AgreedPoints,
  steps: readonly CanvasRunStep[] = [],
): CanvasWorkflowRun {
  const { id: queueItemId, projectId, userId } = item;
  const whole = freezeWorkflow(readWorkflow(project), item);
  const begun = listBegun(steps);
  if (agreed && begun.size === 0 && isCutOff(whole)) {
    throw new ObstacleError('price', '工作流中已没有要为它生成的节点，本项没有提交；请添加节点后重试。');
  }
  const workflowSnapshot = agreed ? keepAgreed(whole, agreed, begun) : whole;
  const createdAt = new Date().toISOString();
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

/** Whether what stood behind a picture's queues has been deleted. Without any step it would count as finished. */
function isCutOff({ nodes, edges }: WorkflowSnapshot): boolean {
  const queues = nodes.filter(({ kind }) => kind === 'imageQueue');
  const leadsOn = ({ id }: WorkflowNode): boolean => edges.some(({ fromNodeId }) => fromNodeId === id);
  return queues.length > 0 && !queues.some(leadsOn) && !nodes.some(({ kind }) => isModelNodeKind(kind));
}

const listBegun = (steps: readonly CanvasRunStep[]): Set<string> =>
  new Set(steps.flatMap(({ nodeId, startedAt, status }) => (startedAt || status === 'completed' ? nodeId : [])));

/**
 * Without the nodes that have come since the user agreed, and all that builds on them, unless it has begun before. Where
 * something that was agreed to needs them, or nothing else is left, the user is asked first.
 */
function keepAgreed(workflow: WorkflowSnapshot, agreed: AgreedPoints, begun: ReadonlySet<string>): WorkflowSnapshot {
  const { nodes, edges } = workflow;
  const models = nodes.filter(({ kind }) => isModelNodeKind(kind));
  const known = models.filter(({ id }) => Object.hasOwn(agreed, id));
  const news = models.filter((node) => !known.includes(node) && !begun.has(node.id));
  const left = reachNodes(
    news.map(({ id }) => id),
    edges.filter(({ toNodeId }) => !begun.has(toNodeId)),
    'from',
  );
  if (news.length > 0 && (known.length === 0 || known.some(({ id }) => left.has(id)))) {
    const titles = news.map(({ title }) => `“${title}”`).join('、');
    throw new ObstacleError('price', `${titles}的价格还没有确认，本项没有继续提交；请重试并确认价格。`);
  }
  return {
    ...workflow,
    nodes: nodes.filter(({ id }) => !left.has(id)),
    edges: edges.filter(({ fromNodeId, toNodeId }) => !left.has(fromNodeId) && !left.has(toNodeId)),
  };
}

/**
 * A run that goes on through the workflow of the next one. A node may have been run by itself since: it is newer than what
 * the run has begun or made with it, so that stays as it was then.
 */
export function updateRun(
  run: CanvasWorkflowRun,
  steps: readonly CanvasRunStep[],
  { workflowSnapshot }: CanvasWorkflowRun,
): CanvasWorkflowRun {
  const begun = listBegun(steps);
  const earlier = indexNodes(run.workflowSnapshot.nodes);
  const nodes = workflowSnapshot.nodes.map((node) => (begun.has(node.id) && earlier.get(node.id)) || node);
  return { ...run, workflowSnapshot: { ...workflowSnapshot, nodes } };
}
