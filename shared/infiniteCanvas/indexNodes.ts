import { deriveOnce } from '../deriveOnce.ts';
import type { WorkflowNode } from '../records/workflow.ts';

/** By id. */
export const indexNodes = deriveOnce(
  (nodes: readonly WorkflowNode[]): ReadonlyMap<string, WorkflowNode> => new Map(nodes.map((node) => [node.id, node])),
);
