/*
 * Maps the queue items, runs and steps of canvas workflows to their rows and back. The three write
 * functions build a row and upsert it by id, each with a list of columns that an existing row
 * keeps; the change stays in memory until the caller persists the store. The read functions drop
 * absent fields, and they throw on JSON that cannot be parsed. `mapReadableRows` can wrap any of
 * them, so that one broken row does not cost the caller the whole list.
 */
import type {
  CanvasQueueItem,
  CanvasQueueStatus,
  CanvasRunStep,
  CanvasWorkflowRun,
} from '../../shared/records/workflow.ts';
import { nowAfter } from '../../shared/nowAfter.ts';
import { optionalText, parseJsonColumn, withoutAbsentFields } from './columnValues.ts';
import type { LibraryStore } from './LibraryStore.ts';
import { upsertRow } from './rowWrites.ts';
import type { Row, SqlValue } from '../../shared/node/sqliteEngine.ts';

/**
 * Undefined belongs to the type because it is the fallback for an empty column: no choice stored
 * is not the same as an empty choice.
 */
type Indices = number[] | undefined;

// Rows of queue items, runs and steps. What says where a record belongs never changes; the caller writes the file.

export function writeCanvasQueueItem(store: LibraryStore, item: CanvasQueueItem): void {
  const row = {
    id: item.id,
    project_id: item.projectId,
    user_id: item.userId,
    source_path: item.sourcePath,
    original_path: item.originalPath,
    display_name: item.displayName,
    content_hash: item.contentHash,
    status: item.status,
    sort_order: item.sortOrder,
    attempt: item.attempt,
    active_run_id: item.activeRunId,
    error: item.error,
    created_at: item.createdAt,
    updated_at: item.updatedAt,
  };
  // A later write with the same id can't move the item to another project or owner, nor give it
  // another content hash. Its paths, name, order and state do follow the record.
  const fixed = ['project_id', 'user_id', 'content_hash', 'created_at'];
  upsertRow(store, 'canvas_queue_items', row, { key: ['id'], fixed });
}

export function writeCanvasWorkflowRun(store: LibraryStore, run: CanvasWorkflowRun): void {
  // The snapshot is stored whole as JSON, so that the run carries its own copy of the workflow,
  // independent of later edits to the project.
  const row = {
    id: run.id,
    project_id: run.projectId,
    queue_item_id: run.queueItemId,
    user_id: run.userId,
    graph_revision: run.graphRevision,
    status: run.status,
    workflow_snapshot_json: JSON.stringify(run.workflowSnapshot),
    error: run.error,
    created_at: run.createdAt,
    started_at: run.startedAt,
    finished_at: run.finishedAt,
    updated_at: run.updatedAt,
  };
  // The graph revision is fixed, so a run stays tied to the one it was first written with. The
  // snapshot is not in the list: a write replaces it with that of the record.
  const fixed = ['project_id', 'queue_item_id', 'user_id', 'graph_revision', 'created_at'];
  upsertRow(store, 'canvas_workflow_runs', row, { key: ['id'], fixed });
}

export function writeCanvasRunStep(store: LibraryStore, step: CanvasRunStep): void {
  const { selectedOutputIndices, dismissedOutputIndices, manualOverrides } = step;
  // The two index lists treat emptiness differently. An empty selection is stored as `[]` and
  // reads back as an empty list, while an empty dismissal becomes NULL and reads back as absent.
  // Code that compares a step before and after storing must allow for that.
  const row = {
    id: step.id,
    run_id: step.runId,
    node_id: step.nodeId,
    node_title: step.nodeTitle,
    status: step.status,
    attempt: step.attempt,
    idempotency_key: step.idempotencyKey,
    remote_job_id: step.remoteJobId,
    output_paths_json: JSON.stringify(step.outputPaths),
    selected_output_index: step.selectedOutputIndex,
    selected_output_indices_json: selectedOutputIndices && JSON.stringify(selectedOutputIndices),
    dismissed_output_indices_json: dismissedOutputIndices?.length ? JSON.stringify(dismissedOutputIndices) : null,
    estimated_points: step.estimatedPoints,
    charged_points: step.chargedPoints,
    stale: Number(step.stale),
    manual_overrides_json: manualOverrides && JSON.stringify(manualOverrides),
    prompt: step.prompt,
    error: step.error,
    created_at: step.createdAt,
    started_at: step.startedAt,
    finished_at: step.finishedAt,
    updated_at: step.updatedAt,
  };
  // The title is fixed along with the node, so a step keeps the name its node had when the step
  // was first written, even if the node is renamed later.
  const fixed = ['run_id', 'node_id', 'node_title', 'created_at'];
  upsertRow(store, 'canvas_run_steps', row, { key: ['id'], fixed });
}

/** For what the user changes about the steps of a run. */
export function dateStepChange(store: LibraryStore, runId: string): string {
  // Asks for the newest date among all steps of the run, not just the changed one. `compareSteps`
  // decides by `updatedAt` when all else is equal, so a change dated before the state it was made
  // on would lose to it.
  const [row] = store.rows('SELECT max(updated_at) AS last FROM canvas_run_steps WHERE run_id = ?', [runId]);
  return nowAfter(String(row?.last));
}

/**
 * NULL and an empty text both read as absent for the active run and the error. The status is taken
 * over unchecked, so a new status needs no change here but does need a rank in `statusRanks`.
 */
export function mapCanvasQueueItemRow(row: Row): CanvasQueueItem {
  return withoutAbsentFields({
    id: String(row.id),
    projectId: String(row.project_id),
    userId: String(row.user_id),
    sourcePath: String(row.source_path),
    originalPath: String(row.original_path),
    displayName: String(row.display_name),
    contentHash: String(row.content_hash),
    status: row.status as CanvasQueueStatus,
    sortOrder: Number(row.sort_order),
    attempt: Number(row.attempt),
    activeRunId: optionalText(row.active_run_id),
    error: optionalText(row.error),
    createdAt: String(row.created_at),
    updatedAt: String(row.updated_at),
  });
}

/**
 * The snapshot has no fallback, unlike the JSON columns of a step: a text that cannot be parsed
 * makes the whole run unreadable instead of giving it an empty workflow.
 */
export function mapCanvasWorkflowRunRow(row: Row): CanvasWorkflowRun {
  return withoutAbsentFields({
    id: String(row.id),
    projectId: String(row.project_id),
    queueItemId: String(row.queue_item_id),
    userId: String(row.user_id),
    graphRevision: Number(row.graph_revision),
    status: row.status as CanvasQueueStatus,
    workflowSnapshot: JSON.parse(String(row.workflow_snapshot_json)) as CanvasWorkflowRun['workflowSnapshot'],
    error: optionalText(row.error),
    createdAt: String(row.created_at),
    startedAt: optionalText(row.started_at),
    finishedAt: optionalText(row.finished_at),
    updatedAt: String(row.updated_at),
  });
}

export function mapCanvasRunStepRow(row: Row): CanvasRunStep {
  // Missing output paths become an empty list, while missing indices and overrides stay absent.
  // The selected index and the points go through `optionalNumber`, because 0 is a valid value for
  // them. A step is stale only at a stored 1, so NULL reads as not stale.
  return withoutAbsentFields({
    id: String(row.id),
    runId: String(row.run_id),
    nodeId: String(row.node_id),
    nodeTitle: String(row.node_title),
    status: row.status as CanvasQueueStatus,
    attempt: Number(row.attempt),
    idempotencyKey: String(row.idempotency_key),
    remoteJobId: optionalText(row.remote_job_id),
    outputPaths: parseJsonColumn<string[]>(row.output_paths_json, []),
    selectedOutputIndex: optionalNumber(row.selected_output_index),
    selectedOutputIndices: parseJsonColumn<Indices>(row.selected_output_indices_json, undefined),
    dismissedOutputIndices: parseJsonColumn<Indices>(row.dismissed_output_indices_json, undefined),
    manualOverrides: parseJsonColumn<CanvasRunStep['manualOverrides']>(row.manual_overrides_json, undefined),
    estimatedPoints: optionalNumber(row.estimated_points),
    chargedPoints: optionalNumber(row.charged_points),
    stale: row.stale === 1,
    prompt: optionalText(row.prompt),
    error: optionalText(row.error),
    createdAt: String(row.created_at),
    startedAt: optionalText(row.started_at),
    finishedAt: optionalText(row.finished_at),
    updatedAt: String(row.updated_at),
  });
}

/** A damaged record hides only itself. */
export function mapReadableRows<Mapped>(rows: Row[], map: (row: Row) => Mapped): Mapped[] {
  // The result can be shorter than `rows`, so positions in the two don't correspond: three rows
  // with a broken second one give two records, and the third row's record stands at index 1.
  return rows.flatMap((row) => {
    try {
      // `flatMap` removes one level of arrays, so the wrapping keeps a mapped value whole even if
      // it is an array itself.
      return [map(row)];
    } catch {
      // The error goes no further. A caller that has to know about unreadable rows must compare
      // the lengths.
      return [];
    }
  });
}

/**
 * Tested against null and undefined, not for truth: index 0 is the first output and must survive.
 * `Number(null)` would be 0, which would turn an empty column into a choice of that output or a
 * price of zero.
 */
function optionalNumber(value: SqlValue | undefined): number | undefined {
  return value === null || value === undefined ? undefined : Number(value);
}
