import {
  findProductWorkflow,
  type QueuedProduct,
  withoutProducts,
} from '../../shared/infiniteCanvas/findProductWorkflow.ts';
import type { CanvasWorkflowRun, WorkflowNode } from '../../shared/records/workflow.ts';
import { mapCanvasWorkflowRunRow, mapReadableRows, writeCanvasWorkflowRun } from './canvasWorkflowRows.ts';
import type { LibraryStore } from './LibraryStore.ts';

const listsProducts = ({ kind, queueImagePaths = [] }: WorkflowNode): boolean =>
  kind === 'imageQueue' && queueImagePaths.length > 0;

/**
 * Earlier versions kept the lists of all products with the run of each: 500 products made a library of 100 MB. The product
 * may have left the queue since.
 */
export function shrinkRun(run: CanvasWorkflowRun, product?: QueuedProduct): CanvasWorkflowRun {
  const { workflowSnapshot } = run;
  const { nodes } = workflowSnapshot;
  if (!nodes.some(listsProducts)) return run;
  const own = product ? findProductWorkflow(workflowSnapshot, product) : { nodes: nodes.map(withoutProducts) };
  return { ...run, workflowSnapshot: { ...workflowSnapshot, ...own } };
}

export function shrinkStoredRuns(store: LibraryStore): void {
  const large = store.rows(
    `SELECT run.id, source_path AS sourcePath, original_path AS originalPath FROM canvas_workflow_runs AS run
     LEFT JOIN canvas_queue_items AS item ON item.id = queue_item_id
     WHERE instr(workflow_snapshot_json, '"queueImagePaths":["')`,
  );
  store.transaction(() => {
    for (const { id, sourcePath, originalPath } of large) {
      const product = sourcePath ? { sourcePath: String(sourcePath), originalPath: String(originalPath) } : undefined;
      // One after the other: together they would fill the memory.
      const rows = store.rows('SELECT * FROM canvas_workflow_runs WHERE id = ?', [id!]);
      for (const run of mapReadableRows(rows, mapCanvasWorkflowRunRow)) {
        const small = shrinkRun(run, product);
        if (small !== run) writeCanvasWorkflowRun(store, small);
      }
    }
  });
}
