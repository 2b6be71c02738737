/*
 * Builds complete workflow records for the tests from an id and a few changes. The builders spread
 * `changes` last, so a test can override any default, and they share one fixed time, so records
 * don't depend on the clock. Ids and keys are derived from the arguments in a fixed pattern, which
 * lets tests refer to a record without passing it around.
 */
import type { CanvasProjectSaveRequest } from '../../../../shared/records/canvas.ts';
import type {
  CanvasQueueItem,
  CanvasRunStep,
  CanvasWorkflowRun,
  WorkflowNode,
} from '../../../../shared/records/workflow.ts';

// Records of workflows, with what the tests don't care about filled in.

const time = '2025-03-01T08:00:00.000Z';

export function createNode(id: string, changes: Partial<WorkflowNode> = {}): WorkflowNode {
  return { id, kind: 'productShot', title: id, x: 0, y: 0, width: 300, height: 200, status: 'idle', ...changes };
}

/** Edges as "a>b". */
export function createWorkflow(
  nodes: WorkflowNode[],
  edges: string[] = [],
  changes: Partial<CanvasProjectSaveRequest> = {},
): CanvasProjectSaveRequest {
  // The graph goes into `workflowNodes`; `nodes` stays empty.
  return {
    title: '夏季上新',
    canvasKind: 'infinite',
    nodes: [],
    workflowNodes: nodes,
    workflowEdges: edges.map((edge) => {
      // For 'a>b' this gives the ends 'a' and 'b', and the whole text becomes the edge's id. A
      // text without '>' would leave `toNodeId` empty.
      const [fromNodeId = '', toNodeId = ''] = edge.split('>');
      return { id: edge, fromNodeId, fromPort: 'image', toNodeId, toPort: 'image', dataType: 'image' };
    }),
    ...changes,
  };
}

export function createQueueItem(
  projectId: string,
  id: string,
  changes: Partial<CanvasQueueItem> = {},
): CanvasQueueItem {
  // Paths and hash follow from the id: 'cup' gives '/photos/cup.png' and 'hash-cup'. Different ids
  // thus get different hashes, which the queue demands within a project.
  return {
    id,
    projectId,
    userId: 'ann',
    sourcePath: `/queue/${id}.png`,
    originalPath: `/photos/${id}.png`,
    displayName: `${id}.png`,
    contentHash: `hash-${id}`,
    status: 'pending',
    sortOrder: 0,
    attempt: 0,
    createdAt: time,
    updatedAt: time,
    ...changes,
  };
}

export function createRun(projectId: string, id: string, changes: Partial<CanvasWorkflowRun> = {}): CanvasWorkflowRun {
  // The queue item is 'cup' unless changed, so a test that wants the two connected gives its item
  // that id.
  return {
    id,
    projectId,
    queueItemId: 'cup',
    userId: 'ann',
    graphRevision: 1,
    status: 'running',
    workflowSnapshot: { nodes: [], edges: [], settings: {} as never },
    createdAt: time,
    updatedAt: time,
    ...changes,
  };
}

export function createStep(runId: string, nodeId: string, changes: Partial<CanvasRunStep> = {}): CanvasRunStep {
  // Run 'run' and node 'a' give the id 'run-a' and the key 'run:a:0'. Tests write both out by
  // hand, for example to tie a job to its step.
  return {
    id: `${runId}-${nodeId}`,
    runId,
    nodeId,
    nodeTitle: nodeId,
    status: 'running',
    attempt: 0,
    idempotencyKey: `${runId}:${nodeId}:0`,
    outputPaths: [],
    stale: false,
    createdAt: time,
    updatedAt: time,
    ...changes,
  };
}
