import {
  getCanvasRunStepDisplayPaths,
  getInfiniteCanvasNodeDisplayPaths,
} from '../../../shared/infiniteCanvas/canvasOutputs.ts';
import type { CanvasRunStep, WorkflowNode } from '../../../shared/records/workflow.ts';

/** The results of a node that the user can choose among. */
export interface CanvasCandidateSet {
  selectedOutputIndex?: number;
  selectedOutputIndices?: number[];
  /** In the order in which they were made. */
  candidates: CanvasOutputCandidate[];
}

export interface CanvasOutputCandidate {
  outputIndex: number;
  originalPath: string;
  /** The retouched picture in place of the original, unless it is switched off. */
  displayPath: string;
  /** Goes on to the nodes behind. */
  selected: boolean;
  manuallyRevised: boolean;
  manualRevisionEnabled: boolean;
}

/** A node's own results, or those of its step in the run that is shown. */
export function buildCanvasCandidateSet(node: WorkflowNode, step?: CanvasRunStep): CanvasCandidateSet {
  const displayPaths = step ? getCanvasRunStepDisplayPaths(step) : getInfiniteCanvasNodeDisplayPaths(node);
  const dismissed = new Set(step?.dismissedOutputIndices ?? node.dismissedOutputIndices);
  const overrides = step?.manualOverrides ?? node.manualOverrides ?? [];
  const selectedOutputIndex = step?.selectedOutputIndex ?? node.selectedOutputIndex;
  const selectedOutputIndices = step?.selectedOutputIndices ?? node.selectedOutputIndices;
  const visible = [...listRawOutputs(node, step).entries()].filter(([index]) => !dismissed.has(index));

  const isSelected = (index: number): boolean => {
    if (selectedOutputIndices) return selectedOutputIndices.includes(index);
    return selectedOutputIndex === undefined ? visible.length === 1 : selectedOutputIndex === index;
  };
  const candidates = visible.flatMap(([outputIndex, originalPath]): CanvasOutputCandidate[] => {
    const displayPath = displayPaths[outputIndex];
    if (!displayPath) return [];
    const override = overrides.find((entry) => entry.outputIndex === outputIndex);
    return [
      {
        outputIndex,
        originalPath,
        displayPath,
        selected: isSelected(outputIndex),
        manuallyRevised: override !== undefined,
        manualRevisionEnabled: override?.enabled ?? true,
      },
    ];
  });
  return { selectedOutputIndex, selectedOutputIndices, candidates };
}

/** As they were made, before any retouching. */
function listRawOutputs({ resultPaths, resultPath, sourcePath }: WorkflowNode, step?: CanvasRunStep): string[] {
  if (step) return step.outputPaths;
  if (resultPaths?.length) return resultPaths;
  const path = resultPath || sourcePath;
  return path ? [path] : [];
}
