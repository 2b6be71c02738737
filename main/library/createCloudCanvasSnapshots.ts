import type { CanvasProject, CanvasProjectVersion } from '../../shared/records/canvas.ts';
import type { CanvasQueueItem, CanvasRunStep, CanvasWorkflowRun } from '../../shared/records/workflow.ts';
import { completeCanvasProject, writeCanvasProject } from './canvasProjectRows.ts';
import {
  mapCanvasRunStepRow,
  writeCanvasQueueItem,
  writeCanvasRunStep,
  writeCanvasWorkflowRun,
} from './canvasWorkflowRows.ts';
import { withoutAbsentFields } from './columnValues.ts';
import { compareProgress, compareSteps } from './compareProgress.ts';
import { createCanvasProjects } from './createCanvasProjects.ts';
import { createCanvasVersions, toVersionRow } from './createCanvasVersions.ts';
import { createCanvasWorkflowRecords } from './createCanvasWorkflowRecords.ts';
import { createCloudCanvasExtensions } from './createCloudCanvasExtensions.ts';
import { createCloudSyncRecords } from './createCloudSyncRecords.ts';
import type { LibraryStore } from './LibraryStore.ts';
import { upsertRow } from './rowWrites.ts';
import { shrinkRun } from './shrinkRun.ts';
import { adoptWorkflowSettings } from './workflowActivity.ts';
import { validateCloudCanvasExtensions } from './validateCloudCanvasExtensions.ts';

/** A canvas as it travels between computers. The order of its lists is part of it. */
export interface CloudCanvasSnapshot {
  project: CanvasProject;
  queue: CanvasQueueItem[];
  /** Newest first; the steps follow in the same order. */
  runs: CanvasWorkflowRun[];
  steps: CanvasRunStep[];
  versions?: CanvasProjectVersion[];
  /** Retouch tasks of another computer: kept and sent back as they came. */
  aiTasks?: unknown[];
}

const mostRuns = 100_000;
/** Enough for more than a thousand products. Every change sends them all, and clouds don't take items of any size. */
const mostRunBytes = 16 * 1024 ** 2;
const listTables = { versions: 'canvas_project_versions', queue: 'canvas_queue_items' };

/** Canvases for the cloud library, and from it. */
export function createCloudCanvasSnapshots(store: LibraryStore) {
  const projects = createCanvasProjects(store);
  const versions = createCanvasVersions(store);
  const workflows = createCanvasWorkflowRecords(store);
  const extensions = createCloudCanvasExtensions(store);
  const syncRecords = createCloudSyncRecords(store);

  function listSynchronizedVersions(userId: string, projectId: string, ids?: string[]): CanvasProjectVersion[] {
    if (!ids) return versions.listCanvasProjectVersions(userId, projectId);
    return ids.map((id) => {
      const version = versions.getCanvasProjectVersion(userId, projectId, id);
      if (!version) throw new Error('A synchronized canvas version is missing locally.');
      return version;
    });
  }

  /** With their steps, and the newest first. Those for which the cloud has no room stay where they are. */
  function listTravellingRuns(userId: string, projectId: string): Pick<CloudCanvasSnapshot, 'runs' | 'steps'> {
    const runs: CanvasWorkflowRun[] = [];
    const steps: CanvasRunStep[] = [];
    let size = 0;
    for (const run of workflows.listCanvasWorkflowRuns(userId, projectId, mostRuns)) {
      const made = workflows.listCanvasRunSteps(run.id);
      size += Buffer.byteLength(JSON.stringify([run, made]));
      if (size > mostRunBytes) break;
      runs.push(run);
      steps.push(...made);
    }
    return { runs, steps };
  }

  function getCloudSyncCanvasSnapshot(userId: string, projectId: string): CloudCanvasSnapshot | null {
    const project = projects.getCanvasProject(userId, projectId);
    if (!project) return null;
    const queue = workflows.listCanvasQueue(userId, projectId);
    const { versionsPresent, versionIds, aiTasks } = extensions.getCloudCanvasExtensions(userId, projectId);
    const listed = listSynchronizedVersions(userId, projectId, versionIds);
    const isNew = syncRecords.getCloudSyncEntity(userId, 'canvas_project', projectId) === null;
    return withoutAbsentFields({
      project,
      queue,
      ...listTravellingRuns(userId, projectId),
      versions: versionsPresent || (isNew && listed.length > 0) ? listed : undefined,
      aiTasks,
    });
  }

  function removeOthers(list: keyof typeof listTables, { project, [list]: kept }: CloudCanvasSnapshot): void {
    if (!kept) return;
    const ids = JSON.stringify(kept.map(({ id }) => id));
    store.run(
      `DELETE FROM ${listTables[list]}
       WHERE user_id = ? AND project_id = ? AND id NOT IN (SELECT value FROM json_each(?))`,
      [project.userId, project.id, ids],
    );
  }

  /** What has got further stays: an item that was done here must not be made, and paid, again. */
  function takeQueueItem(item: CanvasQueueItem): void {
    const own = findOwnItem(item);
    if (own && compareProgress(own, item) > 0) return;
    // Both computers may have queued the same picture.
    if (own && own.id !== item.id) {
      const names = [item.id, item.createdAt, own.id];
      store.run('UPDATE canvas_queue_items SET id = ?, created_at = ? WHERE id = ?', names);
    }
    writeCanvasQueueItem(store, item);
    if (!own || isDecidedThere(own, item)) workflows.writeAgreedPoints([item.id], {});
  }

  /**
   * What was queued, changed or stopped elsewhere isn't made here until somebody runs it here. Another place in the queue
   * changes nothing.
   */
  const isDecidedThere = (own: CanvasQueueItem, item: CanvasQueueItem): boolean =>
    own.id === item.id && own.updatedAt !== item.updatedAt && own.sortOrder === item.sortOrder;

  const findOwnItem = ({ userId, projectId, id, contentHash }: CanvasQueueItem): CanvasQueueItem | null =>
    workflows.getCanvasQueueItem(userId, id) ?? workflows.findCanvasQueueItemByHash(userId, projectId, contentHash);

  /** The runs of which the picture is further here, or in the snapshot. */
  function compareRuns(queue: CanvasQueueItem[]): Map<string | undefined, number> {
    return new Map(
      queue.map((item) => {
        const own = findOwnItem(item);
        const isSameRun = own?.activeRunId === item.activeRunId;
        return [item.activeRunId, own && isSameRun ? compareProgress(own, item) : 0];
      }),
    );
  }

  function takeRun(run: CanvasWorkflowRun, progress = 0): void {
    const own = workflows.getCanvasWorkflowRun(run.userId, run.id);
    const isFurther = progress === 0 ? own && own.updatedAt > run.updatedAt : progress > 0;
    if (own && isFurther) return;
    // What both computers have begun would keep its own beginning here, and go back and forth for ever.
    if (own) store.run('DELETE FROM canvas_workflow_runs WHERE id = ?', [run.id]);
    writeCanvasWorkflowRun(store, run);
  }

  const isOfOtherCanvas = (
    table: 'canvas_queue_items' | 'canvas_workflow_runs',
    ids: string,
    { userId, id }: CanvasProject,
    ...values: string[]
  ): boolean =>
    store.rows(`SELECT id FROM ${table} WHERE id IN (${ids}) AND NOT (user_id = ? AND project_id = ?) LIMIT 1`, [
      ...values,
      userId,
      id,
    ]).length > 0;

  /** Whoever writes a canvas can name what others have made, and paid for. There it stays as it is. */
  function withoutOthers({ project, queue, runs, steps }: CloudCanvasSnapshot) {
    const runOfStep = 'SELECT ? UNION SELECT run_id FROM canvas_run_steps WHERE id = ? OR idempotency_key = ?';
    return {
      queue: queue.filter(({ id }) => !isOfOtherCanvas('canvas_queue_items', '?', project, id)),
      runs: runs.filter(({ id }) => !isOfOtherCanvas('canvas_workflow_runs', '?', project, id)),
      steps: steps.filter(
        ({ id, runId, idempotencyKey }) =>
          !isOfOtherCanvas('canvas_workflow_runs', runOfStep, project, runId, id, idempotencyKey),
      ),
    };
  }

  /** Both computers may have gone on with the same run: of each node's steps the one that has got further stays. */
  function takeStep(step: CanvasRunStep): void {
    const own = store
      .rows('SELECT * FROM canvas_run_steps WHERE id = ? OR idempotency_key = ? OR (run_id = ? AND node_id = ?)', [
        step.id,
        step.idempotencyKey,
        step.runId,
        step.nodeId,
      ])
      .map(mapCanvasRunStepRow);
    if (own.some((known) => compareSteps(known, step) > 0)) return;
    for (const { id } of own) if (id !== step.id) store.run('DELETE FROM canvas_run_steps WHERE id = ?', [id]);
    writeCanvasRunStep(store, step);
  }

  /** The caller writes the file. */
  function writeCloudCanvasExtensions(snapshot: CloudCanvasSnapshot): void {
    const { userId, id } = snapshot.project;
    extensions.saveCloudCanvasExtensions(userId, id, {
      ...extensions.getCloudCanvasExtensions(userId, id),
      hydrated: true,
      ...(snapshot.versions && { versionsPresent: true, versionIds: snapshot.versions.map((version) => version.id) }),
      ...(snapshot.aiTasks && { aiTasks: snapshot.aiTasks }),
    });
    for (const version of snapshot.versions ?? []) {
      upsertRow(store, 'canvas_project_versions', toVersionRow(version), {
        key: ['id'],
        fixed: ['project_id', 'user_id'],
      });
    }
  }

  return {
    getCloudSyncCanvasSnapshot,
    writeCloudCanvasExtensions,

    validateCloudCanvasExtensions: (snapshot: CloudCanvasSnapshot): void =>
      validateCloudCanvasExtensions(store, snapshot),

    /** Those created since the user's sync began, and those that are linked already. */
    listCloudSyncCanvasSnapshots(userId: string, startedAt: string): CloudCanvasSnapshot[] {
      const linked = new Set(
        syncRecords
          .listCloudSyncEntities(userId)
          .flatMap(({ kind, localId }) => (kind === 'canvas_project' ? localId : [])),
      );
      return projects
        .listCanvasProjects(userId)
        .filter(({ id, createdAt }) => createdAt >= startedAt || linked.has(id))
        .flatMap(({ id }) => getCloudSyncCanvasSnapshot(userId, id) ?? []);
    },

    /** After an upload: this computer holds all that the cloud item does. */
    async markCloudCanvasExtensionsHydrated(userId: string, projectId: string, hasVersions: boolean): Promise<void> {
      const held = extensions.getCloudCanvasExtensions(userId, projectId);
      const versionIds = held.versionIds ?? versions.listCanvasProjectVersions(userId, projectId).map(({ id }) => id);
      extensions.saveCloudCanvasExtensions(userId, projectId, {
        ...held,
        hydrated: true,
        ...(hasVersions && { versionsPresent: true, versionIds }),
      });
      await store.persist();
    },

    /** Adds the cloud's versions and tasks to a project whose graph stays as it is here. */
    async hydrateCloudCanvasExtensions(snapshot: CloudCanvasSnapshot): Promise<void> {
      const { userId, id } = snapshot.project;
      if (!projects.getCanvasProject(userId, id)) {
        throw new Error('Local canvas is unavailable for metadata hydration.');
      }
      validateCloudCanvasExtensions(store, snapshot);
      const { versionIds: own = [] } = extensions.getCloudCanvasExtensions(userId, id);
      writeCloudCanvasExtensions(snapshot);
      if (own.length > 0 && snapshot.versions) {
        const received = snapshot.versions.map((version) => version.id);
        const versionIds = [...own.filter((ownId) => !received.includes(ownId)), ...received];
        const held = extensions.getCloudCanvasExtensions(userId, id);
        extensions.saveCloudCanvasExtensions(userId, id, { ...held, versionIds });
      }
      await store.persist();
    },

    /** Of a workflow that is at work here: what was stopped elsewhere meanwhile isn't begun any more. */
    leaveStoppedItems(userId: string, queue: readonly CanvasQueueItem[]): void {
      for (const item of queue) {
        const own = workflows.getCanvasQueueItem(userId, item.id);
        const isStopped = own?.status === 'pending' && compareProgress(own, item) < 0 && isDecidedThere(own, item);
        if (!isStopped) continue;
        writeCanvasQueueItem(store, { ...own, updatedAt: item.updatedAt }); // heard once: it may be started here again
        workflows.writeAgreedPoints([own.id], {});
      }
    },

    /**
     * Takes a canvas over from the cloud; one that was deleted here stays deleted. The replaced lists are exactly those of
     * the cloud afterwards, all others only grow.
     */
    async upsertCloudCanvasSnapshot(
      snapshot: CloudCanvasSnapshot,
      replacedLists: (keyof typeof listTables)[] = [],
    ): Promise<void> {
      const { userId, id } = snapshot.project;
      if (projects.isCanvasProjectTombstoned(userId, id)) return;
      const own = projects.getCanvasProject(userId, id)?.workflowSettings;
      const project = completeCanvasProject(snapshot.project);
      store.transaction(() => {
        for (const list of replacedLists) removeOthers(list, snapshot);
        validateCloudCanvasExtensions(store, snapshot);
        const workflowSettings = adoptWorkflowSettings(project.workflowSettings, own);
        writeCanvasProject(store, { ...project, workflowSettings });
        writeCloudCanvasExtensions(snapshot);
        const { queue, runs, steps } = withoutOthers(snapshot);
        const progress = compareRuns(queue);
        queue.forEach(takeQueueItem);
        const products = new Map(queue.map((item) => [item.id, item]));
        for (const run of runs) takeRun(shrinkRun(run, products.get(run.queueItemId)), progress.get(run.id));
        steps.forEach(takeStep);
      });
      await store.persist();
    },
  };
}
