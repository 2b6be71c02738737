import { createHash } from 'node:crypto';
import { listNodeFields } from '../../shared/infiniteCanvas/workflowNodeFields.ts';
import type { CanvasQueueItem, WorkflowEdge, WorkflowGraph } from '../../shared/records/workflow.ts';

/** What decides about the pictures that a node makes. Files have other paths on every computer. */
const nodeFields = ['id' as const, 'kind' as const, ...listNodeFields('setting')].filter(
  (field) => !/Paths?$/.test(field),
);
const edgeFields: (keyof WorkflowEdge)[] = ['fromNodeId', 'fromPort', 'toNodeId', 'toPort', 'dataType'];

/**
 * The run of a queued picture through a graph. Two computers that take up the same picture at the same time run it under
 * the same id, so that each step is ordered and paid once.
 */
export function createRunId({ id, attempt }: CanvasQueueItem, { nodes, edges }: WorkflowGraph): string {
  const graph = JSON.stringify([
    nodes.map((node) => nodeFields.map((field) => node[field])),
    edges.map((edge) => edgeFields.map((field) => edge[field])),
  ]);
  const digest = createHash('sha256').update([id, attempt, graph].join(' ')).digest('hex');
  return digest.replace(/^(.{8})(.{4})(.{4})(.{4})(.{12}).*$/, '$1-$2-$3-$4-$5');
}
