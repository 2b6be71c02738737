import { createProductionBoard } from '../board/createProductionBoard.ts';
import type { CanvasCore } from '../createCanvasWorkspace.ts';
import { createNodeRuns } from './createNodeRuns.ts';
import { createQueueNodes } from './createQueueNodes.ts';
import { createRangeRuns } from './createRangeRuns.ts';
import { createRunnerQueue } from './createRunnerQueue.ts';
import { createWorkflowRun } from './createWorkflowRun.ts';

export type CanvasRuns = ReturnType<typeof createCanvasRuns>;

/** Runs single nodes in the page and the whole workflow in the main process, and fills the queues that feed them. */
export function createCanvasRuns(core: CanvasCore) {
  const nodeRuns = createNodeRuns(core);
  const queue = createRunnerQueue(core);
  const queueNodes = createQueueNodes(core, queue);
  const board = createProductionBoard(core);

  function start(): () => void {
    const stops = [nodeRuns, queueNodes, board].map((part) => part.start());
    return () => {
      for (const stop of stops) stop();
    };
  }

  return {
    ...nodeRuns,
    ...createRangeRuns(core, nodeRuns),
    ...queue,
    ...queueNodes,
    ...createWorkflowRun(core, queue),
    board,
    start,
  };
}
