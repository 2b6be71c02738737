import { createHash } from 'node:crypto';
import { listNodeFields } from '../../shared/infiniteCanvas/workflowNodeFields.ts';
import type { CanvasQueueItem, WorkflowEdge, WorkflowSnapshot } from '../../shared/records/workflow.ts';
import { isTicked } from './nodeInputs.ts';

/** What decides about the pictures that a node makes; where it lies and what it has made don't. */
const nodeFields = ['id' as const, 'kind' as const, ...listNodeFields('setting')];
const edgeFields: (keyof WorkflowEdge)[] = ['fromNodeId', 'fromPort', 'toNodeId', 'toPort', 'dataType'];

type Graph = Pick<WorkflowSnapshot, 'nodes' | 'edges'>;

/** Whether two graphs make the same of a queued picture, whichever others are ticked beside it. */
export function isSameWorkflow(a: Graph, b: Graph, item: CanvasQueueItem): boolean {
  const describeQueues = ({ nodes }: Graph): string =>
    nodes.map((node) => node.kind === 'imageQueue' && isTicked(node, item)).join(' ');
  return describe(a) === describe(b) && describeQueues(a) === describeQueues(b);
}

/**
 * The run of a queued picture through a graph. Two computers that take up the same picture at the same time run it under
 * the same id, so that each step is ordered and paid once.
 */
export function createRunId({ id, attempt }: CanvasQueueItem, graph: Graph): string {
  // Files have other paths on every computer.
  const fields = nodeFields.filter((field) => !/Paths?$/.test(field));
  const digest = createHash('sha256')
    .update([id, attempt, describe(graph, fields)].join(' '))
    .digest('hex');
  return digest.replace(/^(.{8})(.{4})(.{4})(.{4})(.{12}).*$/, '$1-$2-$3-$4-$5');
}

function describe({ nodes, edges }: Graph, fields = nodeFields): string {
  return JSON.stringify([
    nodes.map((node) => fields.map((field) => node[field])),
    edges.map((edge) => edgeFields.map((field) => edge[field])),
  ]);
}
