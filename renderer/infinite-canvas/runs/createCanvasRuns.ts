/*
 * Builds the parts that run nodes and workflows around one shared core and merges their methods
 * into a single object. Its start sets the listeners going and returns one function that stops
 * them.
 */
import { combineStops } from '../../utils/combineStops.ts';
import type { CanvasCore } from '../createCanvasWorkspace.ts';
import { createNodeCancels } from './createNodeCancels.ts';
import { createNodeRuns } from './createNodeRuns.ts';
import { createQueueNodes } from './createQueueNodes.ts';
import { createRangeRuns } from './createRangeRuns.ts';
import { createRunnerQueue } from './createRunnerQueue.ts';
import { createWorkflowRun } from './createWorkflowRun.ts';
import { migrateLegacyQueues } from './migrateLegacyQueues.ts';
import { tellRunnerNews } from './tellRunnerNews.ts';

/** Runs single nodes in the page and the whole workflow in the main process, and fills the queues that feed them. */
export function createCanvasRuns(core: CanvasCore) {
  const cancels = createNodeCancels(core);
  // The run button also cancels, so node runs need the cancels made first.
  const nodeRuns = createNodeRuns(core, cancels);
  const queue = createRunnerQueue(core);

  const start = (): (() => void) =>
    combineStops(cancels.start(), nodeRuns.start(), migrateLegacyQueues(core), tellRunnerNews(core));

  // Keep start last: cancels and nodeRuns bring their own, which would otherwise replace the
  // combined one.
  return {
    ...cancels,
    ...nodeRuns,
    ...createRangeRuns(core, nodeRuns),
    ...queue,
    ...createQueueNodes(core, queue),
    ...createWorkflowRun(core, queue),
    start,
  };
}
