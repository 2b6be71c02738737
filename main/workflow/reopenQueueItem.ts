import type {
  CanvasQueueItem,
  CanvasRunStep,
  CanvasWorkflowRun,
  WorkflowSnapshot,
} from '../../shared/records/workflow.ts';
import type { AppDatabase } from '../library/AppDatabase.ts';
import type { RunnerRecords } from './RunnerRecords.ts';
import type { RunnerStops } from './RunnerStops.ts';
import { retryStep } from './runSteps.ts';
import { isSameWorkflow } from './workflowIdentity.ts';

interface RunnerParts {
  database: AppDatabase;
  records: RunnerRecords;
  stops: RunnerStops;
}

/**
 * Lets a picture go on where it stopped: what has been made and paid is not ordered again. Answers nothing when it is at
 * work already.
 */
export async function reopenQueueItem(
  userId: string,
  projectId: string,
  itemId: string,
  parts: RunnerParts,
): Promise<CanvasQueueItem | undefined> {
  const { database, records, stops } = parts;
  const findItem = (): CanvasQueueItem | null => records.findItem(userId, projectId, itemId);
  if (!findItem()) throw new Error('找不到队列图片。');
  if (stops.canceledItems.has(itemId)) throw new Error('任务正在取消收尾，请等待云端确认后再重试。');
  if (stops.executingItems.has(itemId)) return undefined;
  // Nothing may wait until all is decided and changed: a job that ended in between would be paid again.
  const recovery = database.recoverInterruptedCanvasWork(userId, stops.executingItems);
  const item = findItem()!;
  const run = item.activeRunId ? database.getCanvasWorkflowRun(userId, item.activeRunId) : null;
  const steps = run ? database.listCanvasRunSteps(run.id) : [];
  const keys = new Set(steps.map(({ idempotencyKey }) => idempotencyKey));
  if (database.hasUnsettledJobForIdempotencyKeys(userId, keys)) {
    await recovery;
    throw new Error('远端任务仍在运行或取消确认中；为避免重复生成，请等待任务进入终态后再重试。');
  }
  const resumable = run && isResumable(run, steps, item, records) ? run : null;
  const [reopened] = await Promise.all([
    records.storeItem({
      ...item,
      status: 'pending',
      attempt: item.attempt + 1,
      error: undefined,
      activeRunId: resumable?.id,
    }),
    resumable && reopenRun(resumable, steps, parts),
    recovery,
  ]);
  return reopened;
}

/** A run that has ended goes on only if it holds paid work and the workflow is still the same. */
function isResumable(
  { status, userId, projectId, workflowSnapshot }: CanvasWorkflowRun,
  steps: CanvasRunStep[],
  item: CanvasQueueItem,
  records: RunnerRecords,
): boolean {
  if (status === 'running' || status === 'partial') return true;
  // A stop may have come when all was made already.
  const isCutShort = item.status !== 'completed' && steps.some((step) => step.status === 'completed');
  const { workflowNodes: nodes, workflowEdges: edges } = records.requireProject(userId, projectId);
  return isCutShort && isSameWorkflow(workflowSnapshot, { nodes, edges }, item);
}

/** Orders those of its steps anew that have ended without a result. */
async function reopenRun(
  run: CanvasWorkflowRun,
  steps: CanvasRunStep[],
  { database, records }: RunnerParts,
): Promise<void> {
  const ended = steps.filter(({ status }) => ['failed', 'blocked', 'canceled'].includes(status));
  const workflowSnapshot = noteRunsOfNodes(run, steps, records);
  await Promise.all([
    ...ended.map((step) => database.upsertCanvasRunStep(retryStep(step))),
    records.storeRun({ ...run, workflowSnapshot, status: 'running', error: undefined, finishedAt: undefined }),
  ]);
}

/** What the run is still to make comes later than what its nodes have been run for by themselves until now. */
function noteRunsOfNodes(
  { userId, projectId, workflowSnapshot }: CanvasWorkflowRun,
  steps: CanvasRunStep[],
  records: RunnerRecords,
): WorkflowSnapshot {
  const made = new Set(steps.filter(({ status }) => status === 'completed').map(({ nodeId }) => nodeId));
  const { workflowNodes } = records.requireProject(userId, projectId);
  const nodes = workflowSnapshot.nodes.map((node) => {
    const now = made.has(node.id) ? undefined : workflowNodes.find(({ id }) => id === node.id);
    return now?.runId ? { ...node, runId: now.runId } : node;
  });
  return { ...workflowSnapshot, nodes };
}
