/*
 * Checks a canvas from the cloud against the library and against itself, and throws at the first
 * thing that doesn't fit: the owner of the canvas, then each version, then each task. It only
 * reads from the store, so a failure at the last task leaves no half-written canvas behind.
 */
import { isPlainObject } from '../../shared/isPlainObject.ts';
import { isCanvasProjectVersionReason } from './createCanvasVersions.ts';
import type { CloudCanvasSnapshot } from './createCloudCanvasSnapshots.ts';
import type { LibraryStore } from './LibraryStore.ts';

type Fields = Record<string, unknown>;

/** Fails before anything is written when a canvas from the cloud would harm what is here. */
export function validateCloudCanvasExtensions(store: LibraryStore, snapshot: CloudCanvasSnapshot): void {
  const { id, userId } = snapshot.project;
  const [row] = store.rows('SELECT user_id FROM canvas_projects WHERE id = ?', [id]);
  // No row means that the canvas is new here, which is fine.
  if (row && row.user_id !== userId) throw new Error('Cloud canvas belongs to a different local account.');

  const isOwn = (record: Fields): boolean => record.userId === userId && record.projectId === id;
  // Kept across all versions, so that two with the same id or number fail even when the library
  // has neither.
  const ids = new Set<unknown>();
  const numbers = new Set<unknown>();
  for (const version of snapshot.versions ?? []) {
    // Seen as unknown, because the declared type proves nothing about data from elsewhere.
    const fields: unknown = version;
    const isValid =
      isPlainObject(fields) &&
      isNewText(fields.id, ids) &&
      Number.isSafeInteger(fields.version) &&
      Number(fields.version) >= 1 &&
      !numbers.has(fields.version) &&
      isOwn(fields) &&
      isPlainObject(fields.snapshot) &&
      fields.snapshot.id === id &&
      fields.snapshot.userId === userId &&
      Array.isArray(fields.snapshot.nodes) &&
      isCanvasProjectVersionReason(fields.reason) &&
      !Number.isNaN(Date.parse(String(fields.createdAt)));
    if (!isValid) throw new Error('Cloud canvas version metadata is invalid.');
    numbers.add(fields.version);
    // Looks for another row that holds this id, or this number in this canvas. If number 3 is
    // stored under id a, an incoming b with 3 conflicts, while a itself may come again.
    const others = store.rows(
      `SELECT id FROM canvas_project_versions
       WHERE (id = ?1 OR (project_id = ?2 AND version = ?3)) AND NOT (id = ?1 AND project_id = ?2 AND user_id = ?4)`,
      [version.id, id, version.version, userId],
    );
    if (others.length > 0) {
      throw new Error('Cloud canvas version conflicts with a retained local version; neither version was changed.');
    }
  }

  // A set of its own: a task may share its id with a version.
  const requestIds = new Set<unknown>();
  for (const task of snapshot.aiTasks ?? []) {
    // A result may be absent, but one that is there has to name this canvas.
    const isValid =
      isPlainObject(task) &&
      isNewText(task.requestId, requestIds) &&
      isOwn(task) &&
      (task.result === undefined || (isPlainObject(task.result) && task.result.projectId === id));
    if (!isValid) throw new Error('Cloud canvas task metadata is invalid.');
  }
}

/** Each id stands once; a repeated one would overwrite the first. */
function isNewText(value: unknown, seen: Set<unknown>): boolean {
  // Tests and claims in one step, so asking twice about the same id fails the second time.
  if (typeof value !== 'string' || !value || seen.has(value)) return false;
  seen.add(value);
  return true;
}
