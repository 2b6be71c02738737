import {
  findProductWorkflow,
  type QueuedProduct,
  withoutProducts,
} from '../../shared/infiniteCanvas/findProductWorkflow.ts';
import type { CanvasWorkflowRun, WorkflowNode } from '../../shared/records/workflow.ts';

const listsProducts = ({ kind, queueImagePaths = [] }: WorkflowNode): boolean =>
  kind === 'imageQueue' && queueImagePaths.length > 0;

/**
 * Other apps keep the lists of all products with the run of each: 500 products would make a library of 100 MB. The product
 * may have left the queue since.
 */
export function shrinkRun(run: CanvasWorkflowRun, product?: QueuedProduct): CanvasWorkflowRun {
  const { workflowSnapshot } = run;
  const { nodes } = workflowSnapshot;
  if (!nodes.some(listsProducts)) return run;
  const own = product ? findProductWorkflow(workflowSnapshot, product) : { nodes: nodes.map(withoutProducts) };
  return { ...run, workflowSnapshot: { ...workflowSnapshot, ...own } };
}
