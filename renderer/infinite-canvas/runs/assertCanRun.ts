import { validateInfiniteCanvasGraph } from '../../../shared/infiniteCanvas/validateInfiniteCanvasGraph.ts';
import type { CanvasProject } from '../../../shared/records/canvas.ts';

/** Nobody is to pay for a part of a workflow that can't come to its end. */
export function assertCanRun({ workflowNodes, workflowEdges }: CanvasProject): void {
  const { valid, errors } = validateInfiniteCanvasGraph(workflowNodes, workflowEdges);
  if (!valid) throw new Error(errors[0] ?? '工作流配置无效。');
}
