import { reachNodes } from '../../../shared/infiniteCanvas/reachNodes.ts';
import { listNodeFields } from '../../../shared/infiniteCanvas/workflowNodeFields.ts';
import type { WorkflowEdge, WorkflowNode } from '../../../shared/records/workflow.ts';

/** How far a change of a node outdates results. */
export type StaleScope = 'none' | 'downstream' | 'self-and-downstream';

/** What a node's own results depend on. */
export const staleConfigFields = listNodeFields('setting', 'company');

/** What a node passes on, of the results that it has. */
export const choiceFields = listNodeFields('choice');

/** Choices name results by their place: they say nothing about others. */
export const noChoices = Object.fromEntries(choiceFields.map((field) => [field, undefined])) as Partial<WorkflowNode>;

/** A field that is being removed counts too. */
export function nodeChangeScope(patch: Partial<WorkflowNode>): StaleScope {
  if (choiceFields.some((field) => field in patch)) return 'downstream';
  return staleConfigFields.some((field) => field in patch) ? 'self-and-downstream' : 'none';
}

interface NodeChange {
  nodes: readonly WorkflowNode[];
  edges: readonly WorkflowEdge[];
  changedNodeId: string;
  scope: StaleScope;
}

/** The nodes with the results marked that a change may have outdated. Only a new run takes the mark away for good. */
export function markStaleNodes({ nodes, edges, changedNodeId, scope }: NodeChange): WorkflowNode[] {
  if (scope === 'none') return [...nodes];
  const outdated = reachNodes([changedNodeId], edges, 'from');
  if (scope === 'downstream') outdated.delete(changedNodeId);
  return nodes.map((node) => (outdated.has(node.id) && !node.stale ? { ...node, stale: true } : node));
}
