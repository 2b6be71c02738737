import { deriveOnce } from '../deriveOnce.ts';
import type { WorkflowGraph, WorkflowNode } from '../records/workflow.ts';
import { findProductWorkflow, type QueuedProduct } from './findProductWorkflow.ts';
import { indexNodes } from './indexNodes.ts';
import { reachNodes } from './reachNodes.ts';
import { listNodeFields, orderDefaults } from './workflowNodeFields.ts';

const settings = listNodeFields('setting');

/**
 * The nodes that would make something else of a product now than they did then: those with other settings or inputs, and
 * all behind them. `changed` names nodes of which the caller knows more.
 */
export function listOutdatedNodeIds(
  then: WorkflowGraph,
  now: WorkflowGraph,
  product: QueuedProduct,
  changed: readonly string[] = [],
): Set<string> {
  const [earlierPart, part] = [findProductWorkflow(then, product), findProductWorkflow(now, product)];
  const nodesThen = indexNodes(earlierPart.nodes);
  const [inputsThen, inputs] = [describeInputs(earlierPart), describeInputs(part)];
  const isEdited = (node: WorkflowNode): boolean => {
    const earlier = nodesThen.get(node.id);
    if (!earlier) return false;
    return inputs.get(node.id) !== inputsThen.get(node.id) || !settings.every((field) => isSame(node, earlier, field));
  };
  const edited = part.nodes.filter(isEdited).map(({ id }) => id);
  return reachNodes([...edited, ...changed], part.edges, 'from');
}

function isSame(a: WorkflowNode, b: WorkflowNode, field: keyof WorkflowNode): boolean {
  if (a[field] === b[field]) return true;
  const defaults: Partial<WorkflowNode> = orderDefaults;
  const [one, other] = [a, b].map((node) => JSON.stringify(node[field] ?? defaults[field] ?? null));
  return one === other;
}

/** By node: what flows into it, and where. Whichever queue it comes from, the product's photo is the same. */
const describeInputs = deriveOnce(({ nodes, edges }: WorkflowGraph) => {
  const nodesById = indexNodes(nodes);
  const inputs = new Map<string, string>();
  for (const { fromNodeId, fromPort, toNodeId, toPort } of edges) {
    const isPhoto = nodesById.get(fromNodeId)?.kind === 'imageQueue';
    const input = ` ${isPhoto ? 'photo' : `${fromNodeId}.${fromPort}`}>${toPort}`;
    const known = inputs.get(toNodeId) ?? '';
    if (!known.includes(input)) inputs.set(toNodeId, known + input);
  }
  return inputs;
});
