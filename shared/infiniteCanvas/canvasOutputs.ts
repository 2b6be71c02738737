import type { CanvasManualOverride } from '../records/canvas.ts';
import type { CanvasRunStep, WorkflowNode } from '../records/workflow.ts';
import { uniqueValues } from '../uniqueValues.ts';

// Which outputs of a node or of a run step are shown, and which pass on to the nodes behind it. Positions always count
// in the list of outputs as it was made: a revision takes the place of its output.

/** Stored revisions may lack the flag; they count as enabled. */
type OutputOverride = Pick<CanvasManualOverride, 'outputIndex' | 'imagePath'> & { enabled?: boolean };

type OutputSelection = Pick<
  WorkflowNode,
  'selectedOutputIndex' | 'dismissedOutputIndices' | 'selectedOutputIndices' | 'manualOverrides'
>;

/** The outputs with each revised one in place of its original. */
export function applyCanvasOutputOverrides(paths: string[], overrides?: readonly OutputOverride[]): string[] {
  if (!overrides?.length) return paths;
  const shown = [...paths];
  for (const { outputIndex, imagePath, enabled } of overrides) {
    if (enabled !== false && isPosition(outputIndex, paths)) shown[outputIndex] = imagePath;
  }
  return shown;
}

/** An explicit choice decides, also an empty one; without any, everything passes that was not dismissed. */
export function selectCanvasOutputPaths(
  paths: string[],
  selectedOutputIndex?: number | null,
  dismissedOutputIndices?: readonly number[] | null,
  selectedOutputIndices?: readonly number[] | null,
): string[] {
  const dismissed = new Set(dismissedOutputIndices);
  const canPass = (index: number): boolean => isPosition(index, paths) && !dismissed.has(index);
  if (selectedOutputIndices)
    return uniqueValues(selectedOutputIndices)
      .filter(canPass)
      .map((index) => paths[index]!);
  if (typeof selectedOutputIndex === 'number' && canPass(selectedOutputIndex)) return [paths[selectedOutputIndex]!];
  return paths.filter((_, index) => !dismissed.has(index));
}

export function getCanvasRunStepDisplayPaths(step: CanvasRunStep): string[] {
  return applyCanvasOutputOverrides(step.outputPaths, step.manualOverrides);
}

export function getCanvasRunStepSelectedPaths(step: CanvasRunStep): string[] {
  return selectPaths(getCanvasRunStepDisplayPaths(step), step);
}

export function getInfiniteCanvasNodeDisplayPaths(node: WorkflowNode): string[] {
  const singlePath = node.resultPath || node.sourcePath;
  const singlePaths = singlePath ? [singlePath] : [];
  return applyCanvasOutputOverrides(node.resultPaths?.length ? node.resultPaths : singlePaths, node.manualOverrides);
}

export function getInfiniteCanvasNodeSelectedPaths(node: WorkflowNode): string[] {
  return selectPaths(getInfiniteCanvasNodeDisplayPaths(node), node);
}

function selectPaths(paths: string[], selection: OutputSelection): string[] {
  const { selectedOutputIndex, dismissedOutputIndices, selectedOutputIndices } = selection;
  return selectCanvasOutputPaths(paths, selectedOutputIndex, dismissedOutputIndices, selectedOutputIndices);
}

function isPosition(index: number, paths: readonly string[]): boolean {
  return Number.isInteger(index) && index >= 0 && index < paths.length;
}
