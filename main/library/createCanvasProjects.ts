/*
 * Keeps canvas projects as rows of canvas_projects, scoped to their user. Whole projects and heads
 * are read through readProject, which hides rows that have a tombstone. Creating, saving and
 * duplicating all end in saveCanvasProject, which compares the revision and save time that a
 * request names with the stored ones before it writes the row. Settings have an update of their
 * own, and deletion clears the dependent tables in one transaction. Each writing method changes
 * the store first and then awaits the persisting step before it answers.
 */
import { randomUUID } from 'node:crypto';
import { withoutFields } from '../../shared/infiniteCanvas/workflowNodeFields.ts';
import {
  type CanvasList,
  canvasLists,
  type CanvasProject,
  type CanvasProjectSaveRequest,
  type CanvasProjectSummary,
  type CanvasProjectTombstone,
  type KeptCanvasItems,
} from '../../shared/records/canvas.ts';
import type { WorkflowSettings } from '../../shared/records/workflow.ts';
import {
  createDefaultWorkflowSettings,
  listColumns,
  mapCanvasProjectRow,
  mapCanvasProjectSummaryRow,
  persistRevision,
  writeCanvasProject,
} from './canvasProjectRows.ts';
import { parseJsonColumn, withoutAbsentFields } from './columnValues.ts';
import { createCloudSyncRecords } from './createCloudSyncRecords.ts';
import { createDeletions } from './createDeletions.ts';
import type { LibraryStore } from './LibraryStore.ts';

/**
 * Lower bound for the width and height of a saved project.
 */
const smallestSide = 320;
/**
 * A save takes fields that its request omits from a project read with these columns. A new column
 * of that sort must be listed here too, or the save would not see its stored value.
 */
const headColumns = `id, user_id, canvas_kind, title, width, height, background, workflow_queue_json,
  workflow_schema_version, graph_revision, repair_source_json, personal_history_json, workflow_settings_json,
  legacy_activity_json, viewport_json, grid_enabled, snap_enabled, selected_node_ids_json, thumbnail_path, created_at,
  updated_at`;
/**
 * Refers to the outer row as canvas_projects, so it fits only queries that select from that table
 * without an alias.
 */
const isAlive = `NOT EXISTS (
  SELECT 1 FROM canvas_project_tombstones AS gone WHERE gone.user_id = canvas_projects.user_id AND gone.project_id = id
)`;

/** The retouch projects and workflows of each user. An id that was deleted once is never used again. */
export function createCanvasProjects(store: LibraryStore) {
  const syncRecords = createCloudSyncRecords(store);
  const deletions = createDeletions(store);

  // Another user's project, a deleted one and a missing one all give null, so callers can't tell
  // them apart. The columns become part of the SQL text, so they must be fixed words from this
  // code, not input.
  function readProject(userId: string, projectId: string, columns: string): CanvasProject | null {
    const [row] = store.rows(`SELECT ${columns} FROM canvas_projects WHERE id = ? AND user_id = ? AND ${isAlive}`, [
      projectId,
      userId,
    ]);
    return row ? mapCanvasProjectRow(row) : null;
  }

  const getCanvasProject = (userId: string, projectId: string): CanvasProject | null =>
    readProject(userId, projectId, '*');

  /** With empty lists: a large project takes long to read. */
  const getCanvasProjectHead = (userId: string, projectId: string): CanvasProject | null =>
    readProject(userId, projectId, headColumns);

  /** As the last save has written it. */
  function readList<List extends CanvasList>(projectId: string, list: List): CanvasProject[List] {
    // Looks for the id alone, without user or tombstone, so the caller must have found the project
    // for its user before.
    const [row] = store.rows(`SELECT ${listColumns[list]} AS items FROM canvas_projects WHERE id = ?`, [projectId]);
    return parseJsonColumn(row?.items, []);
  }

  // Turns null into an error, so that methods which need the project stop before they write
  // anything.
  function requireCanvasProject(userId: string, projectId: string): CanvasProject {
    const project = getCanvasProject(userId, projectId);
    if (!project) throw new Error('Canvas project not found.');
    return project;
  }

  // Looked up by user and project together: a deletion by one user is no tombstone for another.
  function getCanvasProjectTombstone(userId: string, projectId: string): CanvasProjectTombstone | null {
    const [row] = store.rows('SELECT deleted_at FROM canvas_project_tombstones WHERE user_id = ? AND project_id = ?', [
      userId,
      projectId,
    ]);
    return row ? { userId, projectId, deletedAt: String(row.deleted_at) } : null;
  }

  /** An id can be taken by a living project, a deleted one, or a project of another user. */
  const isIdTaken = (userId: string, projectId: string): boolean =>
    getCanvasProjectTombstone(userId, projectId) !== null ||
    store.rows('SELECT id FROM canvas_projects WHERE id = ?', [projectId]).length > 0;

  // Creates or overwrites: checks the request, finds the stored head, refuses stale or unusable
  // ids, completes the lists and writes the row. Omitted fields differ in their fallback. Without
  // canvasKind the stored kind stays, while without workflowQueue the queue becomes empty, so a
  // caller must send the queue that it wants to keep.
  async function saveCanvasProject(
    userId: string,
    request: CanvasProjectSaveRequest,
    thumbnailPath?: string,
    { allowCreateWithId = false, kept }: { allowCreateWithId?: boolean; kept?: KeptCanvasItems } = {},
  ): Promise<CanvasProject> {
    // Checked at run time, because a missing list would otherwise count as an empty one further
    // down and wipe the stored nodes.
    if (typeof request.title !== 'string' || !Array.isArray(request.nodes)) {
      throw new Error('画布内容不完整，未保存。');
    }
    // The head is enough here: the lists come from the request, and readList fetches a stored one
    // only where places need it.
    const stored = request.id ? getCanvasProjectHead(userId, request.id) : null;
    // An id without a living project is refused unless the caller allows creation and the id is
    // free. Otherwise an editor left open after a deletion would bring the project back with its
    // next save.
    if (request.id && !stored && (!allowCreateWithId || isIdTaken(userId, request.id))) {
      throw new Error('画布项目已删除或不存在，无法继续保存。请重新打开项目或新建画布。');
    }
    // A request without a revision skips this comparison. With 7 stored, a request that names 7 is
    // saved as 8, and the next one that still names 7 is refused.
    const isOutdated = request.graphRevision !== undefined && request.graphRevision !== stored?.graphRevision;
    const keepsItems = kept?.savedAt !== undefined;
    // Places are indexes into the lists as they were at savedAt. After any later write they could
    // point at other items, so the stored updatedAt has to match exactly. A project that isn't
    // stored can't match either.
    if ((stored && isOutdated) || (keepsItems && kept.savedAt !== stored?.updatedAt)) {
      throw new Error('画布已在其他位置更新，请重新打开后再保存。');
    }
    // With places, the request holds only the new items of a list and the rest comes from the row.
    // Without places, what the request holds is the whole list.
    const completeList = <List extends CanvasList>(list: List): CanvasProject[List] => {
      const items = (request[list] ?? []) as CanvasProject[List];
      const places = kept?.places[list];
      return places ? putBack(items, places, readList(request.id!, list)) : items;
    };
    // One moment for both dates, so a new project starts with equal createdAt and updatedAt.
    const now = new Date().toISOString();
    // An empty id counts as none and gets a random one. A blank title gets the default name. The
    // revision is 1 after the first save and rises by one with each later save.
    const project = withoutAbsentFields<CanvasProject>({
      id: stored?.id ?? (request.id || randomUUID()),
      userId,
      canvasKind: request.canvasKind ?? stored?.canvasKind ?? 'personal',
      title: request.title.trim() || '未命名画布',
      width: toSide(request.width, 1080),
      height: toSide(request.height, 1350),
      background: request.background || '#fffaf3',
      nodes: completeList('nodes'),
      workflowNodes: completeList('workflowNodes'),
      workflowEdges: completeList('workflowEdges'),
      workflowQueue: request.workflowQueue ?? [],
      workflowSchemaVersion: request.workflowSchemaVersion ?? stored?.workflowSchemaVersion ?? 3,
      graphRevision: (stored?.graphRevision ?? 0) + 1,
      repairSource: request.repairSource ?? stored?.repairSource,
      personalCanvasHistory: request.personalCanvasHistory ?? stored?.personalCanvasHistory,
      workflowSettings: request.workflowSettings ?? stored?.workflowSettings ?? createDefaultWorkflowSettings(),
      legacyWorkflowActivity: request.legacyWorkflowActivity ?? stored?.legacyWorkflowActivity ?? [],
      viewport: request.viewport,
      gridEnabled: request.gridEnabled ?? true,
      snapEnabled: request.snapEnabled ?? true,
      selectedNodeIds: request.selectedNodeIds ?? [],
      thumbnailPath: thumbnailPath ?? stored?.thumbnailPath,
      createdAt: stored?.createdAt ?? now,
      updatedAt: now,
    });
    // Only a save with savedAt adds lists here: those without places are named by column, next to
    // created_at. A plain save names created_at alone.
    const keptLists = keepsItems ? canvasLists.filter((list) => !kept.places[list]) : [];
    writeCanvasProject(store, project, ['created_at', ...keptLists.map((list) => listColumns[list])]);
    await persistRevision(store, project, !stored);
    return project;
  }

  return {
    getCanvasProject,
    getCanvasProjectHead,
    getCanvasProjectTombstone,
    saveCanvasProject,

    /** Both kinds, the last changed first. */
    listCanvasProjects: (userId: string): CanvasProjectSummary[] =>
      store
        .rows(
          `SELECT id, user_id, canvas_kind, title, width, height, thumbnail_path, repair_source_json, created_at, updated_at
           FROM canvas_projects WHERE user_id = ? AND ${isAlive} ORDER BY updated_at DESC, created_at DESC`,
          [userId],
        )
        .map(mapCanvasProjectSummaryRow),

    /** Of all users. */
    listDeletedCanvases: (): Pick<CanvasProjectTombstone, 'userId' | 'projectId'>[] =>
      store
        .rows("SELECT user_id, project_id FROM canvas_project_tombstones WHERE NOT instr(project_id, ':')")
        .map((row) => ({ userId: String(row.user_id), projectId: String(row.project_id) })),

    isCanvasProjectTombstoned: (userId: string, projectId: string): boolean =>
      getCanvasProjectTombstone(userId, projectId) !== null,

    /** Leaves the graph's revision alone, so that an open editor can still save. */
    async updateCanvasWorkflowSettings(
      userId: string,
      projectId: string,
      patch: Partial<WorkflowSettings>,
    ): Promise<CanvasProject> {
      // The whole project is read because it is also the answer, with the new settings and date
      // laid over it.
      const project = requireCanvasProject(userId, projectId);
      // The patch wins field by field. A field that the patch sets to undefined disappears from
      // the stored settings, since JSON has no undefined.
      const workflowSettings = withoutAbsentFields({ ...project.workflowSettings, ...patch });
      const updatedAt = new Date().toISOString();
      store.run('UPDATE canvas_projects SET workflow_settings_json = ?, updated_at = ? WHERE id = ? AND user_id = ?', [
        JSON.stringify(workflowSettings),
        updatedAt,
        projectId,
        userId,
      ]);
      await store.persist();
      return { ...project, workflowSettings, updatedAt };
    },

    /** Takes the project's versions, queue and runs with it. The tombstone keeps the cloud from bringing it back. */
    async deleteCanvasProject(userId: string, projectId: string, { recordTombstone = true } = {}): Promise<void> {
      // Must be asked before the rows go. A project that only the sync records know counts as
      // well, so its deletion is noted; an id that neither knows leaves no trace.
      const isKnown =
        getCanvasProject(userId, projectId) !== null ||
        syncRecords.getCloudSyncEntity(userId, 'canvas_project', projectId) !== null;
      store.transaction(() => {
        if (recordTombstone && isKnown) deletions.noteDeletion(userId, 'canvas_project', projectId);
        // Steps are found through their runs, so they go first. Once the runs were deleted, the
        // subquery would find nothing and the steps would stay behind.
        store.run(
          `DELETE FROM canvas_run_steps
           WHERE run_id IN (SELECT id FROM canvas_workflow_runs WHERE user_id = ? AND project_id = ?)`,
          [userId, projectId],
        );
        for (const table of ['canvas_workflow_runs', 'canvas_queue_items', 'canvas_project_versions']) {
          store.run(`DELETE FROM ${table} WHERE user_id = ? AND project_id = ?`, [userId, projectId]);
        }
        store.run('DELETE FROM canvas_projects WHERE user_id = ? AND id = ?', [userId, projectId]);
      });
      await store.persist();
    },

    /** A fresh start from the same graph: without results, versions, queue or watched folder. */
    async duplicateCanvasProject(userId: string, projectId: string): Promise<CanvasProject> {
      const source = requireCanvasProject(userId, projectId);
      // Every node gets its new id before the copy is built, because edges and groups name nodes
      // by id and have to follow them.
      const newIds = new Map(source.workflowNodes.map(({ id }) => [id, randomUUID() as string]));
      const rename = (id: string): string | undefined => newIds.get(id);
      // The three fields with an underscore are only taken out, so that they don't reach the copy.
      // The groups are set apart because their node ids need renaming.
      const {
        watchDirectory: _folder,
        agreedPoints: _points,
        typedNodeId: _node,
        groups,
        ...settings
      } = source.workflowSettings;
      // Sends neither id nor revision, so the save treats it as a new project with revision 1.
      // Queue and activity are left out and become empty.
      const request: CanvasProjectSaveRequest = {
        canvasKind: source.canvasKind,
        title: `${source.title} 副本`,
        width: source.width,
        height: source.height,
        background: source.background,
        nodes: source.nodes.map((node) => ({ ...(node as object), id: randomUUID() })),
        workflowNodes: source.workflowNodes.map((node) => ({
          ...withoutFields(node, 'run', 'work'),
          id: rename(node.id)!,
          status: 'idle',
        })),
        workflowEdges: source.workflowEdges.flatMap((edge) => {
          // An edge with an end that is not among the nodes has nothing to connect in the copy.
          // The empty array makes flatMap drop it.
          const [fromNodeId, toNodeId] = [rename(edge.fromNodeId), rename(edge.toNodeId)];
          return fromNodeId && toNodeId ? { ...edge, id: randomUUID(), fromNodeId, toNodeId } : [];
        }),
        workflowSchemaVersion: 3,
        repairSource: source.repairSource,
        workflowSettings: {
          ...settings,
          ...(groups && {
            groups: groups.map((group) => ({ ...group, nodeIds: group.nodeIds.flatMap((id) => rename(id) ?? []) })),
          }),
          watchEnabled: false,
          runnerIntent: 'paused',
        },
        viewport: source.viewport,
        gridEnabled: source.gridEnabled,
        snapEnabled: source.snapEnabled,
      };
      // The copy names the same thumbnail path as its source, so that file is shared by both.
      return saveCanvasProject(userId, request, source.thumbnailPath);
    },
  };
}

/** The items that a save has sent, among those that it has left where they were. */
function putBack<Items extends unknown[]>(sent: Items, places: (number | null)[], stored: Items): Items {
  // A number takes the stored item at that index, null the next sent one. Stored [a, b, c], places
  // [2, null, 0] and sent [x] give [c, x, a]; b is gone, as no place names it. There must be as
  // many nulls as sent items: a surplus item is ignored, a missing one leaves undefined.
  const news = sent.values();
  return places.map((place) => (place === null ? news.next().value : stored[place])) as Items;
}

/**
 * Missing, zero and NaN take the fallback. 1080.6 becomes 1081, while 200 and negative lengths
 * become 320.
 */
function toSide(length: number | undefined, fallback: number): number {
  return Math.max(smallestSide, Math.round(length || fallback));
}
