import type { WorkflowEdge, WorkflowNode } from '../../../shared/records/workflow.ts';
import { keepReferences } from '../../utils/keepReferences.ts';
import type { CanvasState } from '../CanvasState.ts';
import { createDerivation } from '../createDerivation.ts';
import { staleConfigFields } from './markStaleNodes.ts';

/** The same list as long as it names the same nodes. */
let known: string[] = [];

/**
 * The nodes that would work differently now than in the run that is shown. Queues don't count: a run is about one
 * product, whichever others there are.
 */
export const deriveEditedNodeIds = createDerivation(
  ({ project, shownWorkflow }: CanvasState) => [project.workflowNodes, project.workflowEdges, shownWorkflow],
  (nodes, edges, shownWorkflow) => {
    const nodesThen = new Map(shownWorkflow?.nodes.map((node) => [node.id, node]));
    const inputs = describeInputs(edges);
    const inputsThen = describeInputs(shownWorkflow?.edges ?? []);
    const isEdited = (node: WorkflowNode): boolean => {
      const then = nodesThen.get(node.id);
      if (!then || node.kind === 'imageQueue') return false;
      return describeSettings(node) !== describeSettings(then) || inputs.get(node.id) !== inputsThen.get(node.id);
    };
    const nodeIds = nodes.filter(isEdited).map(({ id }) => id);
    known = keepReferences(known, nodeIds);
    return known;
  },
);

const settings = new WeakMap<WorkflowNode, string>();

/** Nodes are never changed in place, so each is read once. */
function describeSettings(node: WorkflowNode): string {
  const text = settings.get(node) ?? JSON.stringify(staleConfigFields.map((field) => node[field] ?? null));
  settings.set(node, text);
  return text;
}

function describeInputs(edges: readonly WorkflowEdge[]): Map<string, string> {
  const inputs = new Map<string, string>();
  for (const { fromNodeId, fromPort, toNodeId, toPort } of edges) {
    inputs.set(toNodeId, `${inputs.get(toNodeId) ?? ''} ${fromNodeId}.${fromPort}>${toPort}`);
  }
  return inputs;
}
