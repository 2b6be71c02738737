/*
 * Asks the app for what a workflow node shows at this moment and copies the paths and the graph
 * revision onto a repair source. A source that names a run and a step is looked up among the steps
 * of that run, another one in the node itself. Where a lookup finds nothing, the same source
 * object comes back, while a rejected request passes on to the caller.
 */
import {
  getCanvasRunStepDisplayPaths,
  getInfiniteCanvasNodeDisplayPaths,
} from '../../../shared/infiniteCanvas/canvasOutputs.ts';
import type { CanvasRepairSource } from '../../../shared/records/canvas.ts';

/** The source as the infinite canvas shows it now; only then its picture can be replaced. */
export async function refreshInfiniteCanvasSource(source: CanvasRepairSource): Promise<CanvasRepairSource> {
  const { kind, projectId, nodeId, runId, stepId, outputIndex = 0 } = source;
  if (kind !== 'infiniteCanvas' || !projectId || !nodeId) return source;
  const project = await window.lensmora.getCanvasProject(projectId);
  const node = project?.workflowNodes.find(({ id }) => id === nodeId);
  if (!project || !node) return source;
  const refresh = (outputs: readonly string[], shown: readonly string[]): CanvasRepairSource => ({
    ...source,
    graphRevision: project.graphRevision,
    originalPath: outputs[outputIndex] || source.originalPath,
    imagePath: shown[outputIndex] || source.imagePath,
  });
  if (runId && stepId) {
    const steps = await window.lensmora.listCanvasRunSteps(runId);
    const step = steps.find((candidate) => candidate.id === stepId && candidate.nodeId === nodeId);
    return step ? refresh(step.outputPaths, getCanvasRunStepDisplayPaths(step)) : source;
  }
  // An empty resultPaths counts as none. A node with only resultPath "b.png" gives ["b.png"], and
  // one without paths gives [], for which refresh keeps the former originalPath.
  const single = node.resultPath || node.sourcePath;
  const outputs = node.resultPaths?.length ? node.resultPaths : single ? [single] : [];
  return refresh(outputs, getInfiniteCanvasNodeDisplayPaths(node));
}
