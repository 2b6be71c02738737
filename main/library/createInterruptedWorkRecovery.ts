import type { GenerationJob } from '../../shared/records/generation.ts';
import type {
  CanvasQueueItem,
  CanvasQueueStatus,
  CanvasRunStep,
  CanvasWorkflowRun,
} from '../../shared/records/workflow.ts';
import {
  mapCanvasQueueItemRow,
  writeCanvasQueueItem,
  writeCanvasRunStep,
  writeCanvasWorkflowRun,
} from './canvasWorkflowRows.ts';
import { createCanvasProjects } from './createCanvasProjects.ts';
import { createCanvasWorkflowRecords } from './createCanvasWorkflowRecords.ts';
import { createJobRecords } from './createJobRecords.ts';
import type { LibraryStore } from './LibraryStore.ts';

const isEnded = (status: CanvasQueueStatus): boolean => status !== 'pending' && status !== 'running';

/** Makes queues, runs and steps agree again after the app has ended in the middle of a workflow. */
export function createInterruptedWorkRecovery(store: LibraryStore) {
  const projects = createCanvasProjects(store);
  const workflows = createCanvasWorkflowRecords(store);
  const jobs = createJobRecords(store);

  /** The run that works on the item. */
  function findRun({ id, userId, projectId, activeRunId }: CanvasQueueItem): CanvasWorkflowRun | null {
    const run = activeRunId ? workflows.getCanvasWorkflowRun(userId, activeRunId) : null;
    return run?.projectId === projectId && run.queueItemId === id ? run : null;
  }

  function recoverItem(item: CanvasQueueItem, findJob: (key: string) => GenerationJob | undefined, now: string): void {
    const run = findRun(item);
    if (!run) {
      if (!item.activeRunId || isEnded(item.status)) return;
      const error = '运行记录缺失，为避免重复生成已暂停；请人工核对后重试。';
      return writeCanvasQueueItem(store, { ...item, status: 'blocked', error, updatedAt: now });
    }
    for (const step of workflows.listCanvasRunSteps(run.id)) {
      const settled = settleStep(step, findJob(step.idempotencyKey), item.status, now);
      // Nothing is written for steps that are as they should be.
      const hasChanged = settled.status !== step.status || settled.error !== step.error;
      if (hasChanged) writeCanvasRunStep(store, { ...settled, updatedAt: now });
    }
    if (isEnded(item.status)) {
      // A blocked item waits for the user and goes on in its run.
      if (isEnded(run.status) || item.status === 'blocked') return;
      const { status, error } = item;
      return writeCanvasWorkflowRun(store, { ...run, status, error, finishedAt: now, updatedAt: now });
    }
    if (isEnded(run.status)) {
      return writeCanvasQueueItem(store, { ...item, status: run.status, error: run.error, updatedAt: now });
    }
    if (item.status === 'running') {
      writeCanvasQueueItem(store, { ...item, status: 'pending', error: undefined, updatedAt: now });
    }
  }

  /** Those of which something is still open. All others are as they should be, and there may be thousands. */
  const listOpenItems = (userId: string): CanvasQueueItem[] =>
    store
      .rows(
        `SELECT item.* FROM canvas_queue_items AS item LEFT JOIN canvas_workflow_runs AS run ON run.id = active_run_id
         WHERE item.user_id = ? AND active_run_id IS NOT NULL AND (
           item.status IN ('pending', 'running') OR run.status IN ('pending', 'running') OR EXISTS (
             SELECT 1 FROM canvas_run_steps AS step WHERE run_id = active_run_id AND step.status <> 'completed'))`,
        [userId],
      )
      .map(mapCanvasQueueItemRow);

  const listOpenKeys = ({ activeRunId = '' }: CanvasQueueItem): string[] =>
    store
      .rows("SELECT idempotency_key FROM canvas_run_steps WHERE run_id = ? AND status <> 'completed'", [activeRunId])
      .map((row) => String(row.idempotency_key));

  function recoverOpenWork(userId: string, activeItems: ReadonlySet<string>): void {
    const now = new Date().toISOString();
    const infinite = projects.listCanvasProjects(userId).filter(({ canvasKind }) => canvasKind === 'infinite');
    const projectIds = new Set(infinite.map(({ id }) => id));
    const items = listOpenItems(userId).filter(
      ({ id, projectId }) => projectIds.has(projectId) && !activeItems.has(id),
    );
    if (items.length === 0) return;
    const keys = items.flatMap(listOpenKeys);
    // Of several jobs under one key the oldest counts: it was the one that was paid.
    const jobsByKey = new Map(
      (keys.length > 0 ? jobs.listJobsByIdempotencyKeys(userId, keys) : []).map((job) => [
        job.request.idempotencyKey?.trim() ?? '',
        job,
      ]),
    );
    const findJob = (key: string): GenerationJob | undefined => (key ? jobsByKey.get(key) : undefined);
    store.transaction(() => items.forEach((item) => recoverItem(item, findJob, now)));
  }

  const recoveredStates = new Map<string, string>();
  const describeState = (activeItems: ReadonlySet<string>): string =>
    [store.recordChanges.count, ...activeItems].join(' ');

  return {
    /** Leaves the items alone that are being worked on. Often asked for: it looks only when something has changed. */
    async recoverInterruptedCanvasWork(userId: string, activeItems: ReadonlySet<string> = new Set()): Promise<void> {
      if (recoveredStates.get(userId) === describeState(activeItems)) return;
      recoverOpenWork(userId, activeItems);
      recoveredStates.set(userId, describeState(activeItems));
      await store.persist();
    },
  };
}

/** What a job has made, also until it was stopped, has been paid: it wins over whatever was noted about the step. */
function settleStep(
  step: CanvasRunStep,
  job: GenerationJob | undefined,
  itemStatus: CanvasQueueStatus,
  now: string,
): CanvasRunStep {
  const endedAt = job?.updatedAt || now;
  const outputPaths = job ? listOutputs(job) : [];
  const isMade = ['completed', 'partial', 'canceled'].includes(job?.status ?? '') && outputPaths.length > 0;
  if (isMade && step.status !== 'completed') {
    const { chargedPoints } = job ?? {};
    const choice = { selectedOutputIndex: 0, selectedOutputIndices: [0] }; // as if nothing had cut it off
    return {
      ...step,
      ...choice,
      status: 'completed',
      outputPaths,
      chargedPoints,
      error: undefined,
      finishedAt: endedAt,
    };
  }
  if (isEnded(step.status)) return step;
  if (itemStatus === 'canceled' || job?.status === 'canceled') {
    return { ...step, status: 'canceled', error: undefined, finishedAt: endedAt };
  }
  if (job?.status === 'failed') {
    const error = step.error ?? job.errors?.[0]?.message ?? '任务已中断，可重试。';
    return { ...step, status: 'failed', error, finishedAt: endedAt };
  }
  // Under its old key it reaches the job that exists already, instead of a second one.
  return { ...step, status: 'pending', error: undefined, finishedAt: undefined };
}

function listOutputs(job: GenerationJob): string[] {
  return job.mediaType === 'video'
    ? job.results.map(({ videoPath }) => videoPath)
    : job.results.map(({ imagePath }) => imagePath);
}
