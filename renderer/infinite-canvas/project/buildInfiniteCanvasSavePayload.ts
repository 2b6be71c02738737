/*
 * Turns a project in memory into the request that stores it. A draft is sent without its id, so
 * that it is stored as a new project. The queue goes out empty and the schema version is the
 * current one, whatever the project held.
 */
import type { CanvasProjectSaveRequest } from '../../../shared/records/canvas.ts';
import type { OpenCanvasProject } from '../CanvasState.ts';
import { workflowSchemaVersion } from './createInfiniteCanvasDraft.ts';

type Lists = 'workflowNodes' | 'workflowEdges' | 'legacyWorkflowActivity';
/**
 * The three lists may be missing, as a stored project is also passed in; they are then saved as
 * empty.
 */
type SavedProject = Omit<OpenCanvasProject, Lists> & Partial<Pick<OpenCanvasProject, Lists>>;

/** Without a viewport the stored one is cleared. */
export function buildInfiniteCanvasSavePayload(project: SavedProject, viewport?: unknown): CanvasProjectSaveRequest {
  const { workflowNodes = [], workflowEdges = [], legacyWorkflowActivity = [] } = project;
  return {
    ...(!project.draft && { id: project.id }),
    canvasKind: 'infinite',
    title: project.title,
    width: project.width,
    height: project.height,
    background: project.background,
    nodes: project.nodes,
    workflowNodes,
    workflowEdges,
    workflowQueue: [],
    workflowSchemaVersion,
    graphRevision: project.graphRevision,
    workflowSettings: project.workflowSettings,
    legacyWorkflowActivity,
    ...(viewport !== undefined && { viewport }),
  };
}
