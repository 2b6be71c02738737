/*
 * Lays the results of current nodes over earlier copies with the same id. A node without a
 * counterpart that has run comes back as the same object.
 */
import type { WorkflowNode } from '../../../shared/records/workflow.ts';
import { choiceFields, staleConfigFields } from './markStaleNodes.ts';

const resultFields = [
  'status',
  'error',
  'runId',
  'orderCount',
  'resultPath',
  'resultPaths',
  'resultMediaType',
  'jobId',
  'generatedPrompt',
] as const satisfies readonly (keyof WorkflowNode)[];

/** Earlier nodes with the results that were made, and paid for, since. */
export function keepNewerResults(earlier: readonly WorkflowNode[], current: readonly WorkflowNode[]): WorkflowNode[] {
  const currentById = new Map(current.map((node) => [node.id, node]));
  return earlier.map((node) => {
    const newer = currentById.get(node.id);
    if (!newer?.runId || resultFields.every((field) => newer[field] === node[field])) return node;
    // Fields the newer node lacks are written as undefined, so an old error goes too.
    const results = Object.fromEntries([...resultFields, ...choiceFields].map((field) => [field, newer[field]]));
    // These results came from the newer settings, so under differing earlier ones they count as
    // stale.
    const isOutdated = staleConfigFields.some((field) => newer[field] !== node[field]);
    return { ...node, ...results, stale: isOutdated || newer.stale };
  });
}
