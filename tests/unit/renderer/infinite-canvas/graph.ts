/*
 * Builds small workflow records for the canvas tests, so that a test names only the fields it is
 * about.
 */
import type {
  WorkflowEdge,
  WorkflowNode,
  WorkflowNodeKind,
  WorkflowPortId,
} from '../../../../shared/records/workflow.ts';

/** A node titled like its id. */
export function makeNode(id: string, kind: WorkflowNodeKind, patch: Partial<WorkflowNode> = {}): WorkflowNode {
  // The patch comes last and so wins over every default, even the id.
  return { id, kind, title: id, x: 0, y: 0, width: 270, height: 240, status: 'idle', ...patch };
}

/** Reads "A.image > B.sourceImage". */
export function makeEdge(ends: string, dataType: WorkflowEdge['dataType'] = 'image'): WorkflowEdge {
  // An id with a dot in it would shift the parts.
  const [fromNodeId, fromPort, toNodeId, toPort] = ends.split(/\.| > /) as [
    string,
    WorkflowPortId,
    string,
    WorkflowPortId,
  ];
  return { id: ends, fromNodeId, fromPort, toNodeId, toPort, dataType };
}
