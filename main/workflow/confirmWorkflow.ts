import { findProductWorkflow, type ProductWorkflow } from '../../shared/infiniteCanvas/findProductWorkflow.ts';
import type { CanvasProject } from '../../shared/records/canvas.ts';
import type { CanvasQueueItem } from '../../shared/records/workflow.ts';
import { readWorkflow } from './createRun.ts';
import type { RunnerLibrary } from './RunnerLibrary.ts';
import { nowIso } from './RunnerRecords.ts';

/**
 * Lets pictures go through the workflow as it is now, however it is edited until their turn comes. The caller stores it
 * with the change that makes them wait.
 */
export function confirmWorkflow(
  database: RunnerLibrary,
  project: CanvasProject,
  items: readonly CanvasQueueItem[],
): void {
  const workflow = readWorkflow(project);
  const itemIdsByPart = new Map<ProductWorkflow, string[]>();
  for (const item of items) {
    const part = findProductWorkflow(workflow, item);
    itemIdsByPart.set(part, [...(itemIdsByPart.get(part) ?? []), item.id]);
  }
  if (itemIdsByPart.size === 0) return;
  const confirmedAt = nowIso();
  const confirmed = Array.from(itemIdsByPart, ([part, itemIds]) => ({
    itemIds,
    workflow: { ...workflow, ...part },
    confirmedAt,
  }));
  database.writeConfirmedWorkflows?.(project.userId, project.id, confirmed);
}
