import type { AgreedPoints, CanvasQueueItem } from '../../shared/records/workflow.ts';
import { continueRun } from './continueRun.ts';
import type { ItemExecutionDependencies } from './ItemExecution.ts';

/**
 * Lets pictures go through the workflow as it is now. What has been made and paid is not ordered again while it would
 * come out alike. Answers those that are not at work already.
 */
export async function reopenQueueItems(
  userId: string,
  projectId: string,
  itemIds: readonly string[],
  agreedPoints: AgreedPoints | undefined,
  { runner, records, stops }: ItemExecutionDependencies,
): Promise<CanvasQueueItem[]> {
  const { database } = runner;
  const findItem = (itemId: string): CanvasQueueItem => {
    const item = records.findItem(userId, projectId, itemId);
    if (!item) throw new Error('找不到队列图片。');
    return item;
  };
  itemIds.forEach(findItem);
  if (itemIds.some((id) => stops.canceledItems.has(id))) {
    throw new Error('任务正在取消收尾，请等待云端确认后再重试。');
  }
  const resting = itemIds.filter((id) => !stops.executingItems.has(id));
  if (resting.length === 0) return [];
  // Nothing may wait until all is decided and changed: a job that ended in between would be paid again.
  const recovery = database.recoverInterruptedCanvasWork(userId, stops.executingItems);
  const items = resting.map(findItem);
  const runs = items.map(({ activeRunId }) =>
    activeRunId ? database.getCanvasWorkflowRun(userId, activeRunId) : null,
  );
  const steps = runs.map((run) => (run ? database.listCanvasRunSteps(run.id) : []));
  const keys = new Set(steps.flat().map(({ idempotencyKey }) => idempotencyKey));
  if (database.hasUnsettledJobForIdempotencyKeys(userId, keys)) {
    await recovery;
    throw new Error('远端任务仍在运行或取消确认中；为避免重复生成，请等待任务进入终态后再重试。');
  }
  const project = records.requireProject(userId, projectId);
  const writes: Promise<unknown>[] = [recovery];
  const earlier = database.listAgreedPoints(userId, projectId);
  for (const item of items) {
    records.agreeTo(project, [item], agreedPoints && { ...earlier.get(item.id), ...agreedPoints });
  }
  const reopened = items.map((item, index) => {
    const next = { ...item, status: 'pending' as const, attempt: item.attempt + 1, error: undefined };
    const run = runs[index];
    const continued = run && continueRun({ item, run, steps: steps[index]! }, next, project);
    if (continued) {
      writes.push(records.storeRun(continued.run));
      writes.push(...continued.steps.map((step) => database.upsertCanvasRunStep(step)));
    }
    if (run?.status === 'running' && run.id !== continued?.run.id) {
      writes.push(records.storeRun({ ...run, status: 'canceled', finishedAt: new Date().toISOString() }));
    }
    return records.storeItem({ ...next, activeRunId: continued?.run.id });
  });
  const [stored] = await Promise.all([Promise.all(reopened), ...writes]);
  return stored;
}
