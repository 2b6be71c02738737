import { resetCropAspect } from '../engine/geometry/cropRatios.ts';
import { peekRedo, peekUndo } from '../engine/history/PersonalCanvasEditorState.ts';
import { sameRect } from '../engine/geometry/rects.ts';
import type { createView } from './createView.ts';
import type { EditorContext } from './EditorContext.ts';

export function createHistoryCommands({ store, dispatch }: EditorContext, view: ReturnType<typeof createView>) {
  function step(direction: 'undo' | 'redo'): void {
    const state = store.get();
    const command = direction === 'undo' ? peekUndo(state) : peekRedo(state);
    // A fill under way still writes into the layer: a step in between would be painted over and lost.
    if (!command || !state.rasterEngine || state.rasterEngine.isProcessingStroke()) return;
    state.rasterEngine.applyHistoryCommand(command, direction);
    if (command.kind === 'document' && !sameRect(command.before.cropRect, command.after.cropRect)) {
      store.set({ cropAspect: resetCropAspect() });
      view.fitSoon(); // another part of the picture is shown
    }
    dispatch({ type: `history/${direction}` });
  }

  return { undoEditor: () => step('undo'), redoEditor: () => step('redo') };
}
