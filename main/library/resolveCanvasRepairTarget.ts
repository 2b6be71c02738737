/*
 * Looks up one output of a canvas workflow as it is stored now, and throws as soon as a detail in
 * the source no longer fits. The checks go from the outside in: project, graph revision, node,
 * index, original path, displayed path. With a run or step id, outputs and overrides come from the
 * run's step, otherwise from the node.
 */
import type { CanvasManualOverride, CanvasProject, CanvasRepairSource } from '../../shared/records/canvas.ts';
import type { CanvasRunStep, WorkflowNode } from '../../shared/records/workflow.ts';
import { resolveComparablePath } from '../../shared/node/resolveComparablePath.ts';
import { createCanvasProjects } from './createCanvasProjects.ts';
import { createCanvasWorkflowRecords } from './createCanvasWorkflowRecords.ts';
import type { LibraryStore } from './LibraryStore.ts';

/** One output of a workflow, as it is stored now. */
export interface CanvasRepairTarget {
  project: CanvasProject;
  /**
   * Taken from the project's present graph, also for an output of a run.
   */
  node: WorkflowNode;
  /** Set for outputs of a run; the node's own lists don't count then. */
  step?: CanvasRunStep;
  outputIndex: number;
  /**
   * The path before any override, as stored, not as the source spells it.
   */
  originalPath: string;
  /**
   * Also set when it is switched off; absent when this output has none.
   */
  override?: CanvasManualOverride;
}

/** Finds the output that a source names. Fails when anything about it has changed since the user saw it. */
export function resolveCanvasRepairTarget(
  store: LibraryStore,
  userId: string,
  source: CanvasRepairSource,
): CanvasRepairTarget {
  const { projectId, nodeId, outputIndex = 0 } = source;
  if (!projectId || !nodeId) throw new Error('Canvas repair source is incomplete.');
  const project = createCanvasProjects(store).getCanvasProject(userId, projectId);
  if (project?.canvasKind !== 'infinite') throw new Error('Source canvas project not found.');
  // Equality, not order: a source from revision 7 fails at 8 and at 6 alike.
  if (source.graphRevision !== project.graphRevision) {
    throw new Error('The source workflow changed. Reopen the current image before applying this repair.');
  }
  const node = project.workflowNodes.find(({ id }) => id === nodeId);
  if (!node) throw new Error('Source workflow node not found.');
  // Only the shape is checked here; an index past the end finds no path below and fails there.
  if (!Number.isInteger(outputIndex) || outputIndex < 0) throw new Error('Invalid workflow output index.');

  // One id alone is enough to get here, so that half a reference fails instead of falling back to
  // the node's outputs.
  const step = source.runId || source.stepId ? findStep(store, project, source) : undefined;
  // A step with an empty list doesn't fall back to the node.
  const originalPath = (step?.outputPaths ?? listNodeOutputs(node))[outputIndex];
  if (!originalPath || !source.originalPath || !pathsEqual(source.originalPath, originalPath)) {
    throw new Error('The generated source image changed and cannot be overwritten safely.');
  }
  const override = (step ?? node).manualOverrides?.find((entry) => entry.outputIndex === outputIndex);
  // Without `enabled` an override counts as on. With a.png replaced by b.png, b.png is expected;
  // with `enabled: false`, a.png.
  const displayedPath = override && (override.enabled ?? true) ? override.imagePath : originalPath;
  if (!source.imagePath || !pathsEqual(source.imagePath, displayedPath)) {
    throw new Error('The displayed source image changed. Reopen it before applying this repair.');
  }
  return { project, node, step, outputIndex, originalPath, override };
}

function findStep(
  store: LibraryStore,
  project: CanvasProject,
  { nodeId, runId, stepId }: CanvasRepairSource,
): CanvasRunStep {
  if (!runId || !stepId) throw new Error('Run and step identifiers must be provided together.');
  const workflows = createCanvasWorkflowRecords(store);
  const run = workflows.getCanvasWorkflowRun(project.userId, runId);
  // A missing run fails here too. A run of revision 3 passes in a project at 5; one of revision 6
  // doesn't.
  if (run?.projectId !== project.id || run.graphRevision > project.graphRevision) {
    throw new Error('Source workflow run is no longer valid.');
  }
  // The node has to stand in the graph that the run kept, besides the present one.
  if (!run.workflowSnapshot.nodes.some(({ id }) => id === nodeId)) {
    throw new Error('Source node does not belong to the selected workflow run.');
  }
  const step = workflows
    .listCanvasRunSteps(runId)
    .find((candidate) => candidate.id === stepId && candidate.nodeId === nodeId);
  if (!step) throw new Error('Source workflow step not found.');
  return step;
}

/**
 * A filled list wins over the single result, and that over the source; empty texts are skipped.
 */
function listNodeOutputs({ resultPaths, resultPath, sourcePath }: WorkflowNode): string[] {
  if (resultPaths?.length) return resultPaths;
  const path = resultPath || sourcePath;
  return path ? [path] : [];
}

/** Whether two paths name the same file; letter case counts everywhere but on Windows. */
export function pathsEqual(a: string, b: string): boolean {
  return resolveComparablePath(a) === resolveComparablePath(b);
}
