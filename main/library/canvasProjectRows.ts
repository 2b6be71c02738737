/*
 * Turns canvas projects into rows of `canvas_projects` and back, with nested values kept as JSON
 * text in their columns. `writeCanvasProject` changes the database in memory; `persistRevision`
 * then waits for the file and takes the revision number back when that write fails. Reading builds
 * on the summary: `mapCanvasProjectRow` adds the parsed columns to it and upgrades old workflow
 * graphs on the way, without storing the result. Snapshots that did not come from a row go through
 * `completeCanvasProject`, which fills gaps but leaves the graph as it is.
 */
import {
  collapseLegacyInfiniteCanvasLoopNodes,
  normalizeInfiniteCanvasEdges,
} from '../../shared/infiniteCanvas/upgradeInfiniteCanvasGraph.ts';
import type { CanvasProject, CanvasProjectSummary } from '../../shared/records/canvas.ts';
import type { WorkflowEdge, WorkflowNode, WorkflowNodeKind, WorkflowSettings } from '../../shared/records/workflow.ts';
import { optionalText, parseJsonColumn, withoutAbsentFields } from './columnValues.ts';
import type { LibraryStore } from './LibraryStore.ts';
import { upsertRow } from './rowWrites.ts';
import type { Row } from '../../shared/node/sqliteEngine.ts';

/**
 * A function rather than a constant, so that projects never share one settings object.
 * `mapCanvasProjectRow` falls back on it when the settings column is empty or holds a JSON null.
 */
export const createDefaultWorkflowSettings = (): WorkflowSettings => ({
  templateId: 'blank',
  runnerIntent: 'paused',
  maxParallelNodes: 2,
  continueOnError: true,
});

/**
 * The same pairs of field and column stand in `writeCanvasProject` and `mapCanvasProjectRow`; a
 * renamed column has to change in all three places.
 */
export const listColumns = {
  nodes: 'nodes_json',
  workflowNodes: 'workflow_nodes_json',
  workflowEdges: 'workflow_edges_json',
} as const;

/** Writes a project as it stands; the row keeps its first owner and its cloud extensions. The caller writes the file. */
export function writeCanvasProject(store: LibraryStore, project: CanvasProject, fixed: string[] = []): void {
  // The keys are column names. Switches are stored as 0 or 1, as SQLite has no boolean type, and
  // an empty list is stored as `[]`, not as NULL.
  const row = {
    id: project.id,
    user_id: project.userId,
    canvas_kind: project.canvasKind,
    title: project.title,
    width: project.width,
    height: project.height,
    background: project.background,
    nodes_json: JSON.stringify(project.nodes),
    workflow_nodes_json: JSON.stringify(project.workflowNodes),
    workflow_edges_json: JSON.stringify(project.workflowEdges),
    workflow_queue_json: JSON.stringify(project.workflowQueue),
    workflow_schema_version: project.workflowSchemaVersion,
    graph_revision: project.graphRevision,
    repair_source_json: formatOptional(project.repairSource),
    personal_history_json: formatOptional(project.personalCanvasHistory),
    workflow_settings_json: JSON.stringify(project.workflowSettings),
    legacy_activity_json: JSON.stringify(project.legacyWorkflowActivity),
    viewport_json: formatOptional(project.viewport),
    grid_enabled: Number(project.gridEnabled),
    snap_enabled: Number(project.snapEnabled),
    selected_node_ids_json: JSON.stringify(project.selectedNodeIds),
    thumbnail_path: project.thumbnailPath,
    created_at: project.createdAt,
    updated_at: project.updatedAt,
  };
  // The id finds the row. With `fixed` a caller names further columns, besides the owner, that an
  // existing row is to keep.
  upsertRow(store, 'canvas_projects', row, { key: ['id'], fixed: ['user_id', ...fixed] });
}

/**
 * Writes the file with a project's next revision. When the disk refuses it, the former one holds again: its editor hears
 * of the failure only, and must be able to save later.
 */
export async function persistRevision(
  store: LibraryStore,
  { id, graphRevision }: CanvasProject,
  isNew = false,
): Promise<void> {
  // The new revision is already in memory when this runs, so a refused write leaves memory ahead
  // of the file. The error is thrown on after the correction, so that the caller still learns of
  // it.
  await store.persist().catch((error: unknown) => {
    // A new project has no former revision to go back to, so its row goes; the update below then
    // finds nothing.
    if (isNew) store.run('DELETE FROM canvas_projects WHERE id = ?', [id]);
    // Takes back the number, not the content. The second condition spares a project that was saved
    // again meanwhile: when revision 7 fails and the row still holds 7, it becomes 6; when it
    // already holds 8, it stays.
    const change = 'UPDATE canvas_projects SET graph_revision = graph_revision - 1 WHERE id = ? AND graph_revision = ?';
    store.run(change, [id, graphRevision]);
    throw error;
  });
}

/** A project as a version or another computer holds it, with all that older ones lack. */
export function completeCanvasProject(snapshot: CanvasProject): CanvasProject {
  // The declared type promises fields that old snapshots lack; `Partial` makes the type admit the
  // gaps filled below.
  const known: Partial<CanvasProject> = snapshot;
  // The spread comes first, so that the defaults also replace fields present as undefined. `??`
  // keeps a stored false, as for the grid, while `||` replaces a 0 too. A missing schema version
  // counts as 2 here, but as 1 in a row.
  return {
    ...snapshot,
    workflowNodes: known.workflowNodes ?? [],
    workflowEdges: known.workflowEdges ?? [],
    workflowQueue: known.workflowQueue ?? [],
    workflowSchemaVersion: known.workflowSchemaVersion || 2,
    graphRevision: known.graphRevision || 0,
    workflowSettings: known.workflowSettings ?? ({} as WorkflowSettings),
    legacyWorkflowActivity: known.legacyWorkflowActivity ?? [],
    gridEnabled: known.gridEnabled ?? true,
    snapEnabled: known.snapEnabled ?? true,
    selectedNodeIds: known.selectedNodeIds ?? [],
  };
}

/**
 * Needs none of the graph columns, so a list of projects can be read without them. Any
 * `canvas_kind` other than `infinite` reads as personal.
 */
export function mapCanvasProjectSummaryRow(row: Row): CanvasProjectSummary {
  return withoutAbsentFields({
    id: String(row.id),
    userId: String(row.user_id),
    canvasKind: row.canvas_kind === 'infinite' ? 'infinite' : 'personal',
    title: String(row.title),
    width: Number(row.width),
    height: Number(row.height),
    thumbnailPath: optionalText(row.thumbnail_path),
    repairSource: parseJsonColumn<CanvasProject['repairSource']>(row.repair_source_json, undefined),
    createdAt: String(row.created_at),
    updatedAt: String(row.updated_at),
  });
}

/** Brings the graphs of older versions up to date; the row stays as it is. */
export function mapCanvasProjectRow(row: Row): CanvasProject {
  // Nodes are upgraded one by one before the loop nodes are collapsed. Use the nodes and edges
  // returned here from now on, not the stored ones: the edges are normalized against these nodes
  // below. A NULL column gives an empty list, but text that is no JSON throws.
  const { nodes, edges } = collapseLegacyInfiniteCanvasLoopNodes(
    parseJsonColumn<WorkflowNode[]>(row.workflow_nodes_json, []).map(upgradeNode),
    parseJsonColumn<WorkflowEdge[]>(row.workflow_edges_json, []),
  );
  // A row without a version counts as the oldest, which matters for the queue below.
  const workflowSchemaVersion = Number(row.workflow_schema_version ?? 1);
  const workflowQueue = parseJsonColumn<unknown[]>(row.workflow_queue_json, []);
  // Before version 2 the queue column also serves as the activity list, but just as a fallback: a
  // filled `legacy_activity_json` wins. A version 1 row with three queue entries and no activity
  // yields those three in both fields.
  const activityOfOldQueue = workflowSchemaVersion < 2 ? workflowQueue : [];
  // Grid and snapping are off only at a stored 0; NULL reads as on, the same default as in
  // `completeCanvasProject`.
  return withoutAbsentFields({
    ...mapCanvasProjectSummaryRow(row),
    background: String(row.background),
    nodes: parseJsonColumn<unknown[]>(row.nodes_json, []),
    workflowNodes: nodes,
    workflowEdges: normalizeInfiniteCanvasEdges(nodes, edges),
    workflowQueue,
    workflowSchemaVersion,
    graphRevision: Number(row.graph_revision ?? 0),
    personalCanvasHistory: parseJsonColumn<unknown>(row.personal_history_json, undefined),
    workflowSettings: parseJsonColumn(row.workflow_settings_json, createDefaultWorkflowSettings()),
    legacyWorkflowActivity: parseJsonColumn(row.legacy_activity_json, activityOfOldQueue),
    viewport: parseJsonColumn<unknown>(row.viewport_json, undefined),
    gridEnabled: row.grid_enabled !== 0,
    snapEnabled: row.snap_enabled !== 0,
    selectedNodeIds: parseJsonColumn<string[]>(row.selected_node_ids_json, []),
  });
}

/**
 * The titles that nodes of these kinds used to carry. A node whose title differs from the one of
 * its own kind keeps it, so names given by users survive.
 */
const formerTitles: Partial<Record<WorkflowNodeKind, string>> = {
  textToImage: '文生图节点',
  imageToImage: '图生图节点',
  productShot: '电商图节点',
};

/**
 * Upgrading a node twice gives the same as once, which matters because the row is not rewritten
 * and may be read again and again.
 */
function upgradeNode(node: WorkflowNode): WorkflowNode {
  // Compared before the kind changes, since the former titles are looked up by the stored kind.
  const title = node.title === formerTitles[node.kind] ? '生图节点' : node.title;
  if (node.kind !== 'textToImage') return { ...node, title };
  // The kind alone no longer tells that the node worked from text, so the capability records it,
  // unless the node already names one.
  const { generationCapability = 'text_to_image_single' } = node;
  return { ...node, kind: 'imageToImage', title, generationCapability };
}

/**
 * Without the check, null would be stored as the text `null`. Values such as 0, false or an empty
 * list are kept.
 */
function formatOptional(value: unknown): string | undefined {
  return value === undefined || value === null ? undefined : JSON.stringify(value);
}
