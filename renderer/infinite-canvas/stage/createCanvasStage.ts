/*
 * Builds the parts of the stage from one shared `core` and merges their methods into a single flat
 * object. The view comes first because the selection converts pointer positions with it, and the
 * copies and keys in turn build on the selection.
 */
import type { CanvasCore } from '../createCanvasWorkspace.ts';
import { createCanvasSelection } from './createCanvasSelection.ts';
import { createCanvasView } from './createCanvasView.ts';
import { createConnections } from './createConnections.ts';
import { createNodeAdditions } from './createNodeAdditions.ts';
import { createNodeCopies } from './createNodeCopies.ts';
import { createNodeDrag } from './createNodeDrag.ts';
import { createStageGestures } from './createStageGestures.ts';
import { createStageKeys } from './createStageKeys.ts';

/** Moves the view, the selection and the nodes with the pointer and the keyboard, and connects the nodes. */
export function createCanvasStage(core: CanvasCore) {
  const view = createCanvasView(core);
  const selection = createCanvasSelection(core, view);
  const copies = createNodeCopies(core, selection);
  // As the parts are spread into one object, a method name used twice would silently replace the
  // earlier one.
  return {
    ...view,
    ...selection,
    ...copies,
    ...createStageGestures(core, view, selection),
    ...createNodeDrag(core),
    ...createNodeAdditions(core, selection),
    ...createConnections(core, selection),
    start: createStageKeys(core, selection, copies).start,
  };
}
