/*
 * Stores whole projects as JSON snapshots, numbered upwards within each project, and keeps a list
 * of their ids in the project's cloud extensions. Inserting and pruning update rows and list
 * together, so a change to one has to consider the other. Restoring writes a snapshot back as a
 * new revision of the project. A workflow keeps its state from before as a version, while a
 * retouch project is reduced to a single one. Methods that leave the file to their caller can take
 * part in a larger transaction.
 */
import { randomUUID } from 'node:crypto';
import type {
  CanvasProject,
  CanvasProjectVersion,
  CanvasVersionReason,
  CanvasVersionRestoreResult,
} from '../../shared/records/canvas.ts';
import { completeCanvasProject, persistRevision, writeCanvasProject } from './canvasProjectRows.ts';
import { optionalText, withoutAbsentFields } from './columnValues.ts';
import { createCanvasProjects } from './createCanvasProjects.ts';
import { createCloudCanvasExtensions } from './createCloudCanvasExtensions.ts';
import type { LibraryStore } from './LibraryStore.ts';
import { insertRow } from './rowWrites.ts';
import type { Row } from '../../shared/node/sqliteEngine.ts';
import { adoptWorkflowSettings } from './workflowActivity.ts';

/**
 * Also the run-time check for reasons: a stored row whose reason is missing here can't be read any
 * more.
 */
const reasons: CanvasVersionReason[] = ['initial', 'manualSave', 'export', 'newResult', 'replace', 'beforeRestore'];
/** A retouch project keeps its own history; its newest version is enough. */
const keptVersions = { personal: 1, infinite: 20 };
/** What an action stores just before it commits serves the commit, too. */
const reusePeriod = 30_000;

/** Numbered snapshots of projects, which users can go back to. */
export function createCanvasVersions(store: LibraryStore) {
  const { getCanvasProject } = createCanvasProjects(store);
  const cloud = createCloudCanvasExtensions(store);
  // Holds the first two placeholders, so user and project lead the parameters wherever it is used.
  const ofProject = 'FROM canvas_project_versions WHERE user_id = ? AND project_id = ?';

  const countKept = (userId: string, projectId: string): number => {
    const [row] = store.rows('SELECT canvas_kind FROM canvas_projects WHERE id = ? AND user_id = ?', [
      projectId,
      userId,
    ]);
    // Without a project row the larger limit applies; a stored project of any kind but infinite
    // keeps one version.
    return row && row.canvas_kind !== 'infinite' ? keptVersions.personal : keptVersions.infinite;
  };

  /** Newest first. */
  function listCanvasProjectVersions(userId: string, projectId: string): CanvasProjectVersion[] {
    // In SQLite a limit of -1 means no limit. A workflow can therefore list more than 20 versions
    // until the next pruning, while a retouch project shows only its newest, whatever rows it has.
    const limit = countKept(userId, projectId) === 1 ? 1 : -1;
    return store
      .rows(`SELECT * ${ofProject} ORDER BY version DESC LIMIT ?`, [userId, projectId, limit])
      .map(mapCanvasProjectVersionRow);
  }

  function getCanvasProjectVersion(userId: string, projectId: string, versionId: string): CanvasProjectVersion | null {
    const [row] = store.rows(`SELECT * ${ofProject} AND id = ?`, [userId, projectId, versionId]);
    return row ? mapCanvasProjectVersionRow(row) : null;
  }

  /** The caller writes the file. */
  function insertCanvasProjectVersion(
    userId: string,
    project: CanvasProject,
    reason: CanvasVersionReason,
    thumbnailPath?: string,
  ): CanvasProjectVersion {
    // Without versions the maximum is NULL, which leads to number 1. Pruning removes the lowest
    // numbers, so counting goes on from the highest: after 25 comes 26, even if only 20 are left.
    const [newest] = store.rows(`SELECT max(version) AS version ${ofProject}`, [userId, project.id]);
    const version = withoutAbsentFields<CanvasProjectVersion>({
      id: randomUUID(),
      projectId: project.id,
      userId,
      version: Number(newest?.version ?? 0) + 1,
      reason,
      snapshot: project,
      thumbnailPath,
      createdAt: new Date().toISOString(),
    });
    insertRow(store, 'canvas_project_versions', toVersionRow(version));
    const extensions = cloud.getCloudCanvasExtensions(userId, project.id);
    // An existing list gets the new id in front, which keeps it newest first. Without one it is
    // built from the rows, which include the new version only because the insert came before.
    const versionIds = extensions.versionIds
      ? [version.id, ...extensions.versionIds]
      : listCanvasProjectVersions(userId, project.id).map(({ id }) => id);
    cloud.saveCloudCanvasExtensions(userId, project.id, { ...extensions, versionsPresent: true, versionIds });
    return version;
  }

  /** Lets the oldest versions go. The caller writes the file. */
  function pruneCanvasProjectVersions(userId: string, projectId: string): void {
    // Skips the newest rows and deletes the rest: of 23 workflow versions the three with the
    // lowest numbers go.
    store.run(
      `DELETE FROM canvas_project_versions
       WHERE id IN (SELECT id ${ofProject} ORDER BY version DESC LIMIT -1 OFFSET ?)`,
      [userId, projectId, countKept(userId, projectId)],
    );
    const extensions = cloud.getCloudCanvasExtensions(userId, projectId);
    // Without a list there is nothing to trim; insertCanvasProjectVersion builds it when needed.
    if (!extensions.versionIds) return;
    // Read after the deletion, so that only ids which still have a row stay in the list.
    const kept = new Set(store.rows(`SELECT id ${ofProject}`, [userId, projectId]).map(({ id }) => id));
    const versionIds = extensions.versionIds.filter((id) => kept.has(id));
    cloud.saveCloudCanvasExtensions(userId, projectId, { ...extensions, versionIds });
  }

  /** The only version of a retouch project becomes its state of now. */
  function keepOnlyVersion(userId: string, { id, projectId, thumbnailPath }: CanvasProjectVersion): void {
    // Has to run after the restored state was written, since what it reads here becomes the
    // snapshot.
    const project = getCanvasProject(userId, projectId);
    if (!project) throw new Error('Canvas version restore failed.');
    store.run('DELETE FROM canvas_project_versions WHERE user_id = ? AND project_id = ? AND id <> ?', [
      userId,
      projectId,
      id,
    ]);
    // The row keeps its id, so references to this version still find it. Number, reason, snapshot
    // and date are rewritten, and the date is that of the project's last change.
    store.run(
      `UPDATE canvas_project_versions
       SET version = 1, reason = 'manualSave', snapshot_json = ?, thumbnail_path = ?, created_at = ? WHERE id = ?`,
      [JSON.stringify(project), project.thumbnailPath ?? thumbnailPath, project.updatedAt, id],
    );
    const extensions = cloud.getCloudCanvasExtensions(userId, projectId);
    cloud.saveCloudCanvasExtensions(userId, projectId, { ...extensions, versionsPresent: true, versionIds: [id] });
  }

  return {
    listCanvasProjectVersions,
    getCanvasProjectVersion,
    insertCanvasProjectVersion,
    pruneCanvasProjectVersions,

    async createCanvasProjectVersion(
      userId: string,
      projectId: string,
      reason: CanvasVersionReason,
      thumbnailPath?: string,
    ): Promise<CanvasProjectVersion> {
      const project = getCanvasProject(userId, projectId);
      if (!project) throw new Error('Canvas project not found.');
      // Refused before it is stored, because a single row with an unknown reason would make every
      // later listing of it fail.
      if (!isCanvasProjectVersionReason(reason)) throw new Error('Invalid canvas version reason.');
      // A project's initial version is made once: if the list has one, it is answered and nothing
      // is written. For other reasons the list isn't read, which saves parsing the snapshots.
      const versions = reason === 'initial' ? listCanvasProjectVersions(userId, projectId) : [];
      const first = versions.find((version) => version.reason === 'initial');
      if (first) return first;
      const version = insertCanvasProjectVersion(userId, project, reason, thumbnailPath ?? project.thumbnailPath);
      // Comes after the insert, so the new version counts among those that are kept.
      pruneCanvasProjectVersions(userId, projectId);
      await store.persist();
      return version;
    },

    /** The version that this very action has just made, else a new one. The caller writes the file. */
    ensureCanvasActionVersion(
      userId: string,
      project: CanvasProject,
      reason: CanvasVersionReason,
    ): CanvasProjectVersion {
      // Reason, date of change and revision must all agree, and the version must be less than 30
      // seconds old. At 29 seconds it is used again, at 30 a new one is made. This method doesn't
      // prune, so callers do that themselves.
      const [newest] = listCanvasProjectVersions(userId, project.id);
      const isOfThisAction =
        newest?.reason === reason &&
        newest.snapshot.updatedAt === project.updatedAt &&
        newest.snapshot.graphRevision === project.graphRevision &&
        Date.now() - Date.parse(newest.createdAt) < reusePeriod;
      return isOfThisAction ? newest : insertCanvasProjectVersion(userId, project, reason, project.thumbnailPath);
    },

    /** A workflow's present state becomes a version of its own first. */
    async restoreCanvasProjectVersion(
      userId: string,
      projectId: string,
      versionId: string,
    ): Promise<CanvasVersionRestoreResult> {
      // Both are in memory before anything changes. With 20 versions, restoring the oldest inserts
      // a 21st and prunes that very row, yet the restore goes on from the copy held here.
      const current = getCanvasProject(userId, projectId);
      const restoredVersion = getCanvasProjectVersion(userId, projectId, versionId);
      if (!current || !restoredVersion) throw new Error('Canvas version not found.');
      const { snapshot } = restoredVersion;
      const beforeVersion = store.transaction(() => {
        const before =
          current.canvasKind === 'personal'
            ? undefined
            : insertCanvasProjectVersion(userId, current, 'beforeRestore', current.thumbnailPath);
        if (before) pruneCanvasProjectVersions(userId, projectId);
        const restored = completeCanvasProject(snapshot);
        // The fields after the spread override the snapshot's. The revision goes on from the
        // present one: restoring a snapshot of revision 4 over revision 12 gives 13, so an editor
        // that still names 12 is refused. The creation date stays the project's own.
        writeCanvasProject(store, {
          ...restored,
          workflowSettings: adoptWorkflowSettings(restored.workflowSettings, current.workflowSettings),
          id: projectId,
          userId,
          graphRevision: current.graphRevision + 1,
          thumbnailPath: snapshot.thumbnailPath ?? restoredVersion.thumbnailPath,
          createdAt: current.createdAt,
          updatedAt: new Date().toISOString(),
        });
        // Only a retouch project has no version from before, and only now does its row hold the
        // restored state.
        if (!before) keepOnlyVersion(userId, restoredVersion);
        return before;
      });
      const project = getCanvasProject(userId, projectId);
      if (!project) throw new Error('Canvas version restore failed.');
      await persistRevision(store, project);
      return withoutAbsentFields({ project, restoredVersion, beforeVersion });
    },
  };
}

export function isCanvasProjectVersionReason(reason: unknown): reason is CanvasVersionReason {
  return reasons.some((known) => known === reason);
}

/**
 * Counterpart of mapCanvasProjectVersionRow, with column names as keys: a field added to one must
 * be added to the other.
 */
export function toVersionRow(version: CanvasProjectVersion) {
  return {
    id: version.id,
    project_id: version.projectId,
    user_id: version.userId,
    version: version.version,
    reason: version.reason,
    snapshot_json: JSON.stringify(version.snapshot),
    thumbnail_path: version.thumbnailPath,
    created_at: version.createdAt,
  };
}

export function mapCanvasProjectVersionRow(row: Row): CanvasProjectVersion {
  // One such row makes a whole listing fail instead of being left out.
  if (!isCanvasProjectVersionReason(row.reason)) throw new Error('Stored canvas version has an invalid reason.');
  // The snapshot is parsed just as it was stored; restoring passes it through
  // completeCanvasProject before it is written.
  return withoutAbsentFields({
    id: String(row.id),
    projectId: String(row.project_id),
    userId: String(row.user_id),
    version: Number(row.version),
    reason: row.reason,
    snapshot: JSON.parse(String(row.snapshot_json)) as CanvasProject,
    thumbnailPath: optionalText(row.thumbnail_path),
    createdAt: String(row.created_at),
  });
}
