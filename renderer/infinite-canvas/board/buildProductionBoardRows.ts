import {
  getCanvasRunStepDisplayPaths,
  getCanvasRunStepSelectedPaths,
} from '../../../shared/infiniteCanvas/canvasOutputs.ts';
import type {
  CanvasQueueItem,
  CanvasQueueStatus,
  CanvasRunStep,
  WorkflowNode,
  WorkflowNodeKind,
} from '../../../shared/records/workflow.ts';

/** "waiting": not part of the run yet; "stale": made before something that it builds on was changed. */
export type ProductionCellStatus = CanvasQueueStatus | 'waiting' | 'stale';

/** What one node made of one product. */
export interface ProductionBoardCell {
  nodeId: string;
  nodeTitle: string;
  nodeKind: WorkflowNodeKind;
  status: ProductionCellStatus;
  resultCount: number;
  selectedPath?: string;
  previewPaths: string[];
  textOutput?: string;
  error?: string;
  estimatedPoints?: number;
  chargedPoints?: number;
}

export interface ProductionBoardRow {
  queueItem: CanvasQueueItem;
  cells: ProductionBoardCell[];
}

export interface ProductionBoardFacts {
  queueItems: readonly CanvasQueueItem[];
  nodes: readonly WorkflowNode[];
  stepsByRunId: Readonly<Record<string, readonly CanvasRunStep[]>>;
  estimatedPointsByNodeId: Readonly<Record<string, number | undefined>>;
  selectedRunIdByQueueItemId: Readonly<Record<string, string>>;
}

export function buildProductionBoardRows({
  queueItems,
  nodes,
  stepsByRunId,
  estimatedPointsByNodeId,
  selectedRunIdByQueueItemId,
}: ProductionBoardFacts): ProductionBoardRow[] {
  return queueItems.map((queueItem) => {
    const runId = selectedRunIdByQueueItemId[queueItem.id] ?? queueItem.activeRunId;
    const steps = new Map((runId ? stepsByRunId[runId] : undefined)?.map((step) => [step.nodeId, step]));
    return {
      queueItem,
      cells: nodes.map((node) => buildCell(node, steps.get(node.id), estimatedPointsByNodeId[node.id])),
    };
  });
}

function buildCell(node: WorkflowNode, step?: CanvasRunStep, estimatedPoints?: number): ProductionBoardCell {
  const subject = { nodeId: node.id, nodeTitle: node.title, nodeKind: node.kind };
  if (!step) return { ...subject, status: 'waiting', resultCount: 0, previewPaths: [], estimatedPoints };
  const results = getCanvasRunStepDisplayPaths(step).filter(
    (_path, index) => !step.dismissedOutputIndices?.includes(index),
  );
  const selected = getCanvasRunStepSelectedPaths(step);
  const previewPaths = selected.length > 0 ? selected : results;
  return {
    ...subject,
    status: step.stale ? 'stale' : step.status,
    resultCount: results.length,
    selectedPath: previewPaths[0],
    previewPaths,
    textOutput: node.kind === 'promptExtract' ? step.prompt : undefined,
    error: step.error,
    estimatedPoints: step.estimatedPoints ?? estimatedPoints,
    chargedPoints: step.chargedPoints,
  };
}

export function productionBoardProgress({ cells }: ProductionBoardRow): { completed: number; total: number } {
  const completed = cells.filter(({ status }) => status === 'completed' || status === 'partial').length;
  return { completed, total: cells.length };
}
