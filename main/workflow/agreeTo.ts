import { findProductWorkflow } from '../../shared/infiniteCanvas/findProductWorkflow.ts';
import type { CanvasProject } from '../../shared/records/canvas.ts';
import type { AgreedPoints, CanvasQueueItem } from '../../shared/records/workflow.ts';
import { readWorkflow } from './createRun.ts';
import type { RunnerLibrary } from './RunnerLibrary.ts';

/** Notes what may be made of pictures: of each only what it goes through now, however the nodes are connected later. */
export function agreeTo(
  database: RunnerLibrary,
  project: CanvasProject,
  items: readonly CanvasQueueItem[],
  points: AgreedPoints = {},
): void {
  for (const item of items) {
    const { nodes } = findProductWorkflow(readWorkflow(project), item);
    const own = nodes.flatMap(({ id }) => (Object.hasOwn(points, id) ? [[id, points[id]!] as const] : []));
    database.writeAgreedPoints([item.id], own.length > 0 ? Object.fromEntries(own) : undefined);
  }
}
