import { resetCropAspect } from '../engine/geometry/cropRatios.ts';
import { peekRedo, peekUndo } from '../engine/history/PersonalCanvasEditorState.ts';
import { sameRect } from '../engine/geometry/rects.ts';
import type { HistoryCommand } from '../engine/history/HistoryCommand.ts';
import type { createView } from './createView.ts';
import type { EditorContext } from './EditorContext.ts';
import { readHistoryStep } from './readHistoryStep.ts';

type Direction = 'undo' | 'redo';

export function createHistoryCommands(
  { store, dispatch, showEditorToast }: EditorContext,
  view: ReturnType<typeof createView>,
) {
  let reading: Promise<HistoryCommand | null> | null = null;

  function findNext(direction: Direction): HistoryCommand | null {
    const state = store.get();
    // A fill under way still writes into the layer: a step in between would be painted over and lost.
    if (!state.rasterEngine || state.rasterEngine.isProcessingStroke()) return null;
    return direction === 'undo' ? peekUndo(state) : peekRedo(state);
  }

  /** Takes effect at once, unless the step's pixels have to be read first. */
  async function step(direction: Direction): Promise<void> {
    if (reading) {
      await reading;
      return step(direction);
    }
    const command = findNext(direction);
    if (!command) return;
    const read = readHistoryStep(store.get(), command, direction);
    if (!read) return apply(command, direction);
    reading = read.catch(() => null);
    const readable = await reading;
    reading = null;
    if (!readable) showEditorToast('这一步的图片暂时无法读取，请稍后重试。', 'error');
    // The user may have gone on editing meanwhile.
    else if (findNext(direction) === command) apply(readable, direction);
  }

  function apply(command: HistoryCommand, direction: Direction): void {
    store.get().rasterEngine?.applyHistoryCommand(command, direction);
    if (command.kind === 'document' && !sameRect(command.before.cropRect, command.after.cropRect)) {
      store.set({ cropAspect: resetCropAspect() });
      view.fitSoon(); // another part of the picture is shown
    }
    dispatch({ type: `history/${direction}` });
    const next = findNext(direction);
    if (next && (isMadeFor(next, command) || isMadeFor(command, next))) void step(direction);
  }

  return { undoEditor: () => void step('undo'), redoEditor: () => void step('redo') };
}

/** A layer that was made for a stroke comes and goes with it. */
const isMadeFor = (step: HistoryCommand, stroke: HistoryCommand): boolean =>
  step.kind === 'document' && stroke.kind === 'raster-patch' && step.mergeKey === stroke.patch.layerId;
