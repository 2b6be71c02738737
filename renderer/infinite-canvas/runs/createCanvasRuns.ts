import type { CanvasCore } from '../createCanvasWorkspace.ts';

export type CanvasRuns = ReturnType<typeof createCanvasRuns>;

/** Runs single nodes in the page and the whole workflow in the main process, and fills the queues that feed them. */
export function createCanvasRuns(_core: CanvasCore) {
  const start = (): (() => void) => () => {};
  return { start };
}
