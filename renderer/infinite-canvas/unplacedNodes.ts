import { deriveOnce } from '../../shared/deriveOnce.ts';
import type { WorkflowGraph, WorkflowNode } from '../../shared/records/workflow.ts';
import { keepReferences } from '../utils/keepReferences.ts';
import type { CanvasState } from './CanvasState.ts';
import { createDerivation } from './createDerivation.ts';

const removePlace = deriveOnce((node: WorkflowNode): WorkflowNode => ({ ...node, x: 0, y: 0 }));

let known: WorkflowNode[] = [];

/**
 * The nodes of the project without their places, which only the stage needs. It is the same list as long as nodes are
 * merely moved, so that nothing that follows from it is worked out anew at each step of a gesture.
 */
export const deriveUnplacedNodes = createDerivation(
  ({ project }: CanvasState) => [project.workflowNodes],
  (nodes) => {
    known = keepReferences(known, nodes.map(removePlace));
    return known;
  },
);

/** The graph of the project, likewise. */
export const deriveWorkflow = createDerivation(
  (state: CanvasState) => [deriveUnplacedNodes(state), state.project.workflowEdges],
  (nodes, edges): WorkflowGraph => ({ nodes, edges }),
);
