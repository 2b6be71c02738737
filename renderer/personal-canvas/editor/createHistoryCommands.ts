import { resetCropAspect } from '../engine/geometry/cropRatios.ts';
import { peekRedo, peekUndo } from '../engine/history/PersonalCanvasEditorState.ts';
import { sameRect } from '../engine/geometry/rects.ts';
import { type HistoryCommand, listPatches } from '../engine/history/HistoryCommand.ts';
import type { createSelectionTrail } from './createSelectionTrail.ts';
import type { createView } from './createView.ts';
import type { EditorContext } from './EditorContext.ts';
import { readHistoryStep } from './readHistoryStep.ts';

type Direction = 'undo' | 'redo';

export function createHistoryCommands(
  { store, dispatch, showEditorToast }: EditorContext,
  view: ReturnType<typeof createView>,
  { stepOnTrail }: ReturnType<typeof createSelectionTrail>,
) {
  let reading: Promise<HistoryCommand | null> | null = null;

  function findNext(direction: Direction): HistoryCommand | null {
    const state = store.get();
    // A fill under way still writes into the layer: a step in between would be painted over and lost.
    if (!state.rasterEngine || state.rasterEngine.isProcessingStroke()) return null;
    return direction === 'undo' ? peekUndo(state) : peekRedo(state);
  }

  /** A stroke that is still being computed is the latest one, and is given up. */
  function undoEditor(): void {
    if (stepOnTrail('undo')) return;
    const { unfinishedStrokes, rasterEngine } = store.get();
    const latest = unfinishedStrokes.at(-1);
    if (!latest) return void step('undo');
    const others = unfinishedStrokes.slice(0, -1);
    store.set({ unfinishedStrokes: others });
    if (others.length === 0) rasterEngine?.cancelPendingStroke();
    const top = peekUndo(store.get());
    const isShared = others.some(({ layerId }) => layerId === latest.layerId);
    if (top && !isShared && isMadeFor(top, latest.layerId)) apply(top, 'undo');
  }

  function redoEditor(): void {
    if (!stepOnTrail('redo')) void step('redo');
  }

  /** Takes effect at once, unless the step's pixels have to be read first, or a fill is still ending. */
  async function step(direction: Direction): Promise<void> {
    const { rasterEngine, pendingStroke } = store.get();
    const earlier = reading ?? (rasterEngine?.isProcessingStroke() ? pendingStroke : null);
    if (earlier) {
      await earlier;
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
    if (next && (isMadeForStroke(next, command) || isMadeForStroke(command, next))) void step(direction);
  }

  return { undoEditor, redoEditor };
}

/** A layer that was made for a stroke comes and goes with it. */
const isMadeForStroke = (step: HistoryCommand, stroke: HistoryCommand): boolean =>
  stroke.kind === 'raster-patch' && listPatches(stroke).some(({ layerId }) => isMadeFor(step, layerId));

const isMadeFor = (step: HistoryCommand, layerId: string): boolean =>
  step.kind === 'document' && step.mergeKey === layerId;
