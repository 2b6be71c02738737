import type { CanvasCore } from '../createCanvasWorkspace.ts';
import { createNodeRuns } from './createNodeRuns.ts';
import { createQueueNodes } from './createQueueNodes.ts';
import { createRangeRuns } from './createRangeRuns.ts';
import { createRunnerQueue } from './createRunnerQueue.ts';
import { createWorkflowRun } from './createWorkflowRun.ts';

/** Runs single nodes in the page and the whole workflow in the main process, and fills the queues that feed them. */
export function createCanvasRuns(core: CanvasCore) {
  const nodeRuns = createNodeRuns(core);
  const queue = createRunnerQueue(core);
  const queueNodes = createQueueNodes(core, queue);

  function start(): () => void {
    const stops = [nodeRuns, queueNodes].map((part) => part.start());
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
    start,
  };
}
