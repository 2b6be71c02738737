/*
 * Turns queue items, nodes and run steps into the rows of the production board, without side
 * effects. For each queue item it picks one run, looks up that run's step for each node and builds
 * a cell from the two. Nodes that the product doesn't pass through still get a cell, so all rows
 * have the same columns. Progress is counted from the finished cells, not from the queue item.
 */
import {
  getCanvasRunStepDisplayPaths,
  getCanvasRunStepSelectedPaths,
} from '../../../shared/infiniteCanvas/canvasOutputs.ts';
import { findProductWorkflow } from '../../../shared/infiniteCanvas/findProductWorkflow.ts';
import type {
  CanvasQueueItem,
  CanvasQueueStatus,
  CanvasRunStep,
  WorkflowGraph,
  WorkflowNode,
  WorkflowNodeKind,
} from '../../../shared/records/workflow.ts';

/**
 * "waiting": not part of the run yet; "stale": made before something that it builds on was changed; "apart": the product
 * does not go through the node.
 */
export type ProductionCellStatus = CanvasQueueStatus | 'waiting' | 'stale' | 'apart';

/** What one node made of one product. */
export interface ProductionBoardCell {
  nodeId: string;
  nodeTitle: string;
  nodeKind: WorkflowNodeKind;
  status: ProductionCellStatus;
  /**
   * Without dismissed results; it can be larger than the number of previews.
   */
  resultCount: number;
  /**
   * The first of previewPaths, missing if there are none.
   */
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
  /** Without it every product goes through all nodes. */
  workflow?: WorkflowGraph;
  stepsByRunId: Readonly<Record<string, readonly CanvasRunStep[]>>;
  /** Of the cards as they are now; what was confirmed for a product comes first. */
  estimatedPointsByNodeId: Readonly<Record<string, number | undefined>>;
  selectedRunIdByQueueItemId: Readonly<Record<string, string>>;
}

export function buildProductionBoardRows({
  queueItems,
  nodes,
  workflow,
  stepsByRunId,
  estimatedPointsByNodeId,
  selectedRunIdByQueueItemId,
}: ProductionBoardFacts): ProductionBoardRow[] {
  return queueItems.map((queueItem) => {
    // The run chosen on the board comes before the active one. With neither, or with steps not
    // loaded yet, the map below is empty and the product's cells are waiting.
    const runId = selectedRunIdByQueueItemId[queueItem.id] ?? queueItem.activeRunId;
    const steps = new Map((runId ? stepsByRunId[runId] : undefined)?.map((step) => [step.nodeId, step]));
    const own = new Set((workflow ? findProductWorkflow(workflow, queueItem).nodes : nodes).map(({ id }) => id));
    return {
      queueItem,
      cells: nodes.map((node) => {
        const step = steps.get(node.id);
        // What was made before the queues were changed is still there.
        const isPart = own.has(node.id) || step?.outputPaths.length;
        // Points agreed for this product come before the current estimate; buildCell puts the
        // step's own estimate before both.
        return isPart
          ? buildCell(node, step, queueItem.agreedPoints?.[node.id] ?? estimatedPointsByNodeId[node.id])
          : { ...describe(node), status: 'apart' };
      }),
    };
  });
}

const describe = ({ id: nodeId, title: nodeTitle, kind: nodeKind }: WorkflowNode) => ({
  nodeId,
  nodeTitle,
  nodeKind,
  resultCount: 0,
  previewPaths: [],
});

function buildCell(node: WorkflowNode, step?: CanvasRunStep, estimatedPoints?: number): ProductionBoardCell {
  if (!step) return { ...describe(node), status: 'waiting', estimatedPoints };
  // The dismissed indices refer to the full list of display paths, so they must be applied before
  // anything else shortens it. Three paths with index 1 dismissed leave 2 results.
  const results = getCanvasRunStepDisplayPaths(step).filter(
    (_path, index) => !step.dismissedOutputIndices?.includes(index),
  );
  const selected = getCanvasRunStepSelectedPaths(step);
  // Selected paths replace the other results in the preview, but not in the count: with 1 of 4
  // selected, the cell previews 1 and counts 4.
  const previewPaths = selected.length > 0 ? selected : results;
  // Being stale hides the step's own status, so a completed step that is stale no longer counts as
  // progress.
  return {
    ...describe(node),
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

/**
 * A partial result counts as completed, and apart cells don't count at all: completed, partial,
 * stale, waiting and apart give 2 of 4.
 */
export function productionBoardProgress({ cells }: ProductionBoardRow): { completed: number; total: number } {
  const completed = cells.filter(({ status }) => status === 'completed' || status === 'partial').length;
  return { completed, total: cells.filter(({ status }) => status !== 'apart').length };
}
