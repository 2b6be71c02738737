import type { CanvasProjectSaveRequest } from '../../../shared/records/canvas.ts';
import type { OpenCanvasProject } from '../CanvasState.ts';
import { workflowSchemaVersion } from './createInfiniteCanvasDraft.ts';

/** Without a viewport the stored one is cleared. */
export function buildInfiniteCanvasSavePayload(
  project: OpenCanvasProject,
  viewport?: unknown,
): CanvasProjectSaveRequest {
  return {
    ...(!project.draft && { id: project.id }),
    canvasKind: 'infinite',
    title: project.title,
    width: project.width,
    height: project.height,
    background: project.background,
    nodes: project.nodes,
    workflowNodes: project.workflowNodes,
    workflowEdges: project.workflowEdges,
    workflowQueue: [],
    workflowSchemaVersion,
    graphRevision: project.graphRevision,
    workflowSettings: project.workflowSettings,
    legacyWorkflowActivity: project.legacyWorkflowActivity,
    ...(viewport !== undefined && { viewport }),
  };
}
