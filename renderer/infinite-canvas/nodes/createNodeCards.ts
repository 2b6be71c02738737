import type { CanvasCore } from '../createCanvasWorkspace.ts';
import type { CanvasStage } from '../stage/createCanvasStage.ts';

export type NodeCards = ReturnType<typeof createNodeCards>;

/** What the cards do: connect, take in pictures, choose among results. */
export function createNodeCards(_core: CanvasCore, _stage: CanvasStage) {
  return {};
}
