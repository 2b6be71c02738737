/*
 * Reads and writes three tables of the local store: the queue items of a canvas, the runs made
 * from them and the steps of each run. Rows become records through the mappers of
 * canvasWorkflowRows, and records go back through its writers. The async methods change the store
 * first and then await `store.persist()`, so a caller that awaits them knows the file was written
 * too. `writeAgreedPoints` leaves that last step to its caller, which lets several changes share
 * one write.
 */
import type {
  AgreedPoints,
  CanvasQueueItem,
  CanvasQueueStatus,
  CanvasRunStep,
  CanvasWorkflowRun,
} from '../../shared/records/workflow.ts';
import {
  mapCanvasQueueItemRow,
  mapCanvasRunStepRow,
  mapCanvasWorkflowRunRow,
  mapReadableRows,
  writeCanvasQueueItem,
  writeCanvasRunStep,
  writeCanvasWorkflowRun,
} from './canvasWorkflowRows.ts';
import type { LibraryStore } from './LibraryStore.ts';

/**
 * Also stands in for a limit of 0 or NaN, since the listing uses `limit || listedRuns`; a negative
 * limit becomes 1.
 */
const listedRuns = 50;

/** The queued pictures of each workflow, their runs, and each run's steps. */
export function createCanvasWorkflowRecords(store: LibraryStore) {
  // Shared by SELECT and DELETE statements. Its two placeholders come before any others, so each
  // parameter list must begin with the user id and the project id.
  const ofProject = 'FROM canvas_queue_items WHERE user_id = ? AND project_id = ?';

  // Stands outside the returned object because reordering calls it too. Items with an equal
  // sort_order fall back to their creation time.
  const listCanvasQueue = (userId: string, projectId: string): CanvasQueueItem[] =>
    store.rows(`SELECT * ${ofProject} ORDER BY sort_order, created_at`, [userId, projectId]).map(mapCanvasQueueItemRow);

  return {
    listCanvasQueue,

    getCanvasQueueItem(userId: string, itemId: string): CanvasQueueItem | null {
      const [row] = store.rows('SELECT * FROM canvas_queue_items WHERE user_id = ? AND id = ?', [userId, itemId]);
      return row ? mapCanvasQueueItemRow(row) : null;
    },

    // Finds the same picture under another id, which is how a cloud snapshot recognizes an item
    // that both computers have queued.
    findCanvasQueueItemByHash(userId: string, projectId: string, contentHash: string): CanvasQueueItem | null {
      const [row] = store.rows(`SELECT * ${ofProject} AND content_hash = ?`, [userId, projectId, contentHash]);
      return row ? mapCanvasQueueItemRow(row) : null;
    },

    getNextCanvasQueueSortOrder(userId: string, projectId: string): number {
      // `max` over no rows still yields one row, holding NULL: an empty queue gives -1 + 1 = 0,
      // and a last place of 4 gives 5. Gaps left by removed items aren't filled.
      const [row] = store.rows(`SELECT max(sort_order) AS last ${ofProject}`, [userId, projectId]);
      return Number(row?.last ?? -1) + 1;
    },

    async upsertCanvasQueueItem(item: CanvasQueueItem): Promise<CanvasQueueItem> {
      writeCanvasQueueItem(store, item);
      await store.persist();
      // no
      return item;
    },

    /** The named items first, in that order; the others follow in theirs. */
    async reorderCanvasQueue(userId: string, projectId: string, itemIds: string[]): Promise<CanvasQueueItem[]> {
      const ids = listCanvasQueue(userId, projectId).map(({ id }) => id);
      // A Set keeps the first place of each id, so duplicates and items named already drop out: a
      // queue of a, b, c with the request c, x, c becomes c, a, b. Filtering against `ids` also
      // keeps foreign ids out of the UPDATE below, which matches by id alone.
      const order = new Set([...itemIds.filter((id) => ids.includes(id)), ...ids]);
      const now = new Date().toISOString();
      // Places are numbered anew from 0, and each item gets the same new updated_at, even one
      // whose place didn't change.
      for (const [position, id] of [...order].entries()) {
        store.run('UPDATE canvas_queue_items SET sort_order = ?, updated_at = ? WHERE id = ?', [position, now, id]);
      }
      await store.persist();
      return listCanvasQueue(userId, projectId);
    },

    /** An item that runs stays. */
    async removeCanvasQueueItem(userId: string, projectId: string, itemId: string): Promise<void> {
      // The status is tested inside the DELETE, so no separate read can go stale before it. A
      // running or unknown item matches no row, and the call still resolves without an error.
      store.run(`DELETE ${ofProject} AND id = ? AND status <> 'running'`, [userId, projectId, itemId]);
      await store.persist();
    },

    /**
     * What was agreed to on this computer, by item; it never travels. Where nobody was asked the workflow's switch decides,
     * and an item without any node isn't made here.
     */
    listAgreedPoints: (userId: string, projectId: string): Map<string, AgreedPoints> =>
      new Map(
        store
          .rows(`SELECT id, agreed_points_json AS points ${ofProject} AND agreed_points_json IS NOT NULL`, [
            userId,
            projectId,
          ])
          .map(({ id, points }) => [String(id), JSON.parse(String(points)) as AgreedPoints]),
      ),

    /** The caller writes the file. */
    writeAgreedPoints: (itemIds: readonly string[], points: AgreedPoints | undefined): void =>
      void store.run(
        'UPDATE canvas_queue_items SET agreed_points_json = ? WHERE id IN (SELECT value FROM json_each(?))',
        [points ? JSON.stringify(points) : null, JSON.stringify(itemIds)],
      ),

    /** Newest first, with those of items that have left the queue. */
    listCanvasWorkflowRuns: (userId: string, projectId: string, limit = listedRuns): CanvasWorkflowRun[] =>
      mapReadableRows(
        store.rows(
          `SELECT * FROM canvas_workflow_runs WHERE user_id = ? AND project_id = ?
           ORDER BY created_at DESC, id DESC LIMIT ?`,
          [userId, projectId, Math.max(1, Math.floor(limit || listedRuns))],
        ),
        mapCanvasWorkflowRunRow,
      ),

    getCanvasWorkflowRun(userId: string, runId: string): CanvasWorkflowRun | null {
      // The user id is part of the condition, so a run of another user gives null just as an
      // unknown id does.
      const rows = store.rows('SELECT * FROM canvas_workflow_runs WHERE user_id = ? AND id = ?', [userId, runId]);
      return mapReadableRows(rows, mapCanvasWorkflowRunRow)[0] ?? null;
    },

    async upsertCanvasWorkflowRun(run: CanvasWorkflowRun): Promise<CanvasWorkflowRun> {
      writeCanvasWorkflowRun(store, run);
      await store.persist();
      return run;
    },

    /** Oldest first. The caller knows whose run it is. */
    listCanvasRunSteps: (runId: string): CanvasRunStep[] =>
      store
        .rows('SELECT * FROM canvas_run_steps WHERE run_id = ? ORDER BY created_at', [runId])
        .map(mapCanvasRunStepRow),

    async upsertCanvasRunStep(step: CanvasRunStep): Promise<CanvasRunStep> {
      writeCanvasRunStep(store, step);
      await store.persist();
      return step;
    },

    /** Settles what is still open in a run. */
    async transitionCanvasRunSteps(
      runId: string,
      status: CanvasQueueStatus,
      time = new Date().toISOString(),
    ): Promise<void> {
      // Steps that are neither pending nor running keep their status, error and times. For the
      // open ones the error is cleared, and finished_at gets the time for 'canceled' but NULL for
      // another status.
      store.run(
        `UPDATE canvas_run_steps SET status = ?, error = NULL, finished_at = ?, updated_at = ?
         WHERE run_id = ? AND status IN ('pending', 'running')`,
        [status, status === 'canceled' ? time : null, time, runId],
      );
      await store.persist();
    },
  };
}
