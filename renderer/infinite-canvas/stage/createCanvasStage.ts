import type { CanvasCore } from '../createCanvasWorkspace.ts';

export type CanvasStage = ReturnType<typeof createCanvasStage>;

/** Moves the view, the selection and the nodes with the pointer and the keyboard. */
export function createCanvasStage(_core: CanvasCore) {
  const start = (): (() => void) => () => {};
  return { start };
}
