/*
 * Tints what the eraser and the clone stamp cover while they paint, then turns the finished stroke
 * into a history command. The raster engine holds the active stroke; on release it is taken out,
 * given its layer and put into unfinishedStrokes. Computation runs one stroke after another,
 * chained through the promise in pendingStroke, while the user can go on painting. A watcher set
 * up by start redraws the tints whenever the list of unfinished strokes changes.
 */
import { combineStops } from '../../../utils/combineStops.ts';
import { errorMessage } from '../../../utils/errorMessage.ts';
import { brushSizeToProxy } from '../../engine/geometry/editorView.ts';
import type { ActiveStroke } from '../../engine/brushes/ActiveStroke.ts';
import { cloneSourcePoint } from '../../engine/brushes/cloneStamp.ts';
import { listPatches, type RasterPatchCommand, withPatches } from '../../engine/history/HistoryCommand.ts';
import { keepTouchedPixels } from '../../engine/history/keepTouchedPixels.ts';
import { isOriginalLayer } from '../../engine/document/layerEdits.ts';
import { isSurroundedByNothing } from '../../engine/brushes/maskSurroundings.ts';
import type { CanvasPoint, CanvasRect, PersonalCanvasDocument } from '../../engine/document/PersonalCanvasDocument.ts';
import type { PersonalCanvasRasterEngine } from '../../engine/PersonalCanvasRasterEngine.ts';
import type { CoverageMask } from '../../engine/pixels/CoverageMask.ts';
import { PersonalCanvasOperationCancelledError } from '../../engine/pixels/PixelOperationHooks.ts';
import type { RasterImage } from '../../engine/pixels/RasterImage.ts';
import type { EditorCore } from '../createEditor.ts';
import { solidAlpha } from '../findTopLayers.ts';
import { selectionToProxyMask } from '../selectionToProxyMask.ts';
import type { BrushTool } from './CanvasPointerOperation.ts';
import { faintAlpha, splitAtEdge } from './splitAtEdge.ts';
import { type Tint, tintCoverage } from './tintCoverage.ts';

const tints: Record<BrushTool, Tint> = {
  'smart-eraser': { colour: [255, 110, 120], maxAlpha: 105 },
  clone: { colour: [141, 119, 255], maxAlpha: 105 },
};

/** What the smart eraser and the clone stamp paint. */
export function createBrushStrokes({ store, dispatch, elements, artboard, layers, showEditorToast }: EditorCore) {
  /** Begins to paint; false when the press did something else. */
  function startBrushStroke(tool: BrushTool, point: CanvasPoint, isSampling: boolean): boolean {
    const { rasterEngine, document, cloneSampleAnchor, cloneSamplingArmed, brushOptions, smartFillOptions } =
      store.get();
    if (!rasterEngine) return false;
    // A clone press samples when the caller asks for it, when sampling is armed, or as long as
    // there is no anchor. It returns false, so no pointer operation begins and the next press can
    // paint.
    if (tool === 'clone' && (isSampling || cloneSamplingArmed || !cloneSampleAnchor)) {
      store.set({ cloneSampleAnchor: point, cloneSourcePoint: point, cloneSamplingArmed: false });
      showEditorToast('已取样。现在在需要覆盖的位置涂抹。', 'success');
      return false;
    }
    // The options are fixed at the press. The brush size is converted to proxy pixels and kept at
    // 1 or more, and the fill mode 'auto' reaches the engine as 'heal'. If the engine throws, the
    // catch cancels the stroke, so that no half-begun one stays active.
    try {
      const original = document.layers.find(isOriginalLayer);
      if (!original) return false;
      // Which layer takes it is known once it ends.
      rasterEngine.beginStroke(original.id, point, {
        tool,
        size: Math.max(1, brushSizeToProxy(brushOptions.size, document.width, document.proxyWidth)),
        hardness: brushOptions.hardness,
        opacity: brushOptions.opacity,
        selectionMask: selectionToProxyMask(document.selection, document),
        ...(cloneSampleAnchor && { sampleAnchor: cloneSampleAnchor }),
        ...(tool === 'smart-eraser' && {
          smartFillMode: smartFillOptions.mode === 'auto' ? 'heal' : smartFillOptions.mode,
          patchRadius: smartFillOptions.patchRadius,
        }),
        canWait: true,
      });
      // Shows what the press itself has covered, before the pointer moves.
      redrawStrokes();
      return true;
    } catch (error) {
      rasterEngine.cancelStroke();
      showEditorToast(errorMessage(error, '无法开始本次修复。'), 'error');
      return false;
    }
  }

  // The rectangle limits the work: a move passes just what it has painted, a full redraw passes
  // the stroke's whole dirtyRect. Null draws nothing.
  function drawStroke({ mask, options }: ActiveStroke, rect: CanvasRect | null): void {
    const tint = options.tool === 'clone' ? tints.clone : tints['smart-eraser'];
    if (rect) tintCoverage(elements.interaction, mask, rect, tint);
  }

  function continueBrushStroke(point: CanvasPoint): void {
    const { rasterEngine } = store.get();
    const painted = rasterEngine?.continueStroke(point);
    if (painted && rasterEngine?.activeStroke) drawStroke(rasterEngine.activeStroke, painted);
  }

  // Drops the active stroke alone. Strokes that wait for their computation are still in
  // unfinishedStrokes, and the redraw brings their tints back.
  function cancelBrushStroke(): void {
    store.get().rasterEngine?.cancelStroke();
    redrawStrokes();
  }

  // Clearing wipes the tints of the waiting strokes too, so these are drawn again first and the
  // active one after them.
  function redrawStrokes(): void {
    artboard.clearStrokePreview();
    const { rasterEngine, unfinishedStrokes } = store.get();
    for (const stroke of unfinishedStrokes) drawStroke(stroke, stroke.dirtyRect);
    const active = rasterEngine?.activeStroke;
    if (active) drawStroke(active, active.dirtyRect);
  }

  /** Puts the stroke into its layer, at once or after those that were painted before it. */
  async function finishBrushStroke(): Promise<void> {
    const { rasterEngine: engine, document, pendingStroke: earlier } = store.get();
    const stroke = engine?.takeStroke();
    if (!engine || !stroke) return;
    if (!stroke.dirtyRect) {
      // It may lie out of sight.
      if (stroke.options.selectionMask)
        showEditorToast('涂抹处在选区之外，没有变化；按 Ctrl+D 可取消选择。', 'warning');
      return;
    }
    // The brush may run over the edge of a picture beside what is retouched.
    const reach = (stroke.options.size * document.width) / document.proxyWidth / 4;
    // The stroke's size is in proxy pixels and reach in document pixels: size 40 on a document
    // 4000 wide with a proxy of 1000 is 160 wide, and a quarter of that gives a reach of 40.
    const layer = layers.currentEditableRaster(listUsedPoints(stroke).map(artboard.proxyToDocumentPoint), reach);
    if (!layer) return;
    stroke.layerId = layer.id;
    const { unfinishedStrokes } = store.get();
    // A stroke runs at once if none is waiting and the engine is idle; otherwise it has to wait
    // for the earlier promise, since it builds on the pixels that the earlier strokes leave.
    const isNext = unfinishedStrokes.length === 0 && !engine.isProcessingStroke();
    store.set({ unfinishedStrokes: [...unfinishedStrokes, stroke] });
    // The selection is the one at release. Changing it while the stroke waits has no effect on
    // this stroke.
    const compute = (): Promise<void> => computeStroke(engine, stroke, document.selection);
    // computeStroke catches its own failures, so a stroke that fails doesn't keep those chained
    // behind it from running.
    const pendingStroke = isNext || !earlier ? compute() : earlier.then(compute);
    store.set({ pendingStroke });
    await pendingStroke;
    // Another stroke may have joined the chain meanwhile. If B was painted while A ran, the field
    // holds B's promise when A ends, and A must leave it there.
    if (store.get().pendingStroke === pendingStroke) store.set({ pendingStroke: null });
  }

  /** The smart eraser's fill may take a while, and can be cancelled. */
  async function computeStroke(
    engine: PersonalCanvasRasterEngine,
    stroke: ActiveStroke,
    selection: PersonalCanvasDocument['selection'],
  ): Promise<void> {
    const isOpen = (): boolean => store.get().rasterEngine === engine; // or another picture was opened meanwhile
    try {
      // The stroke may have waited long: another picture may be open, the list may have been
      // emptied when the editor ended, or the layer may be gone. Then it is dropped without a
      // message, and the finally block still takes it off the list.
      if (!isOpen() || !store.get().unfinishedStrokes.includes(stroke) || !layers.findLayer(stroke.layerId)) return;
      // The layers are read now, so that the results of earlier strokes are included, but with the
      // selection from the release.
      const document = { ...store.get().document, selection };
      // Null for the clone stamp, which decides the rest of the way: it ends synchronously and
      // without a message of success. The eraser keeps this picture to compare it with the result.
      const seen = stroke.options.tool === 'clone' ? null : engine.renderComposite(document);
      if (seen && isSurroundedByNothing(seen, stroke.mask)) {
        showEditorToast('涂抹处四周是透明的，没有可用来填充的画面。', 'warning');
        return;
      }
      const command = seen ? await fillStroke(engine, document, stroke) : engine.endStroke(document, stroke);
      if (!command || !isOpen()) return;
      // The fill was awaited, so the check made before it no longer holds. The command isn't
      // committed, and its pixels are taken back directly in the engine.
      if (!layers.findLayer(command.patch.layerId)) {
        engine.applyHistoryCommand(command, 'undo'); // its layer was deleted meanwhile
        return;
      }
      // leaveBeside may spread the patches over several layers, yet they are committed as one
      // command.
      dispatch({ type: 'history/commit', command: leaveBeside(keepTouchedPixels(command), engine) });
      if (!seen) return;
      // Both conditions are needed: an unchanged picture alone still counts as success. looksAlike
      // accepts a difference below 20 in a colour channel, so 100 against 119 is alike and 100
      // against 120 is not.
      const isInVain =
        looksAlike(seen, engine.renderComposite(store.get().document), stroke.mask) &&
        isBelowTrace(stroke, document, engine);
      if (!isInVain) showEditorToast('智能填充已完成。', 'success');
      else showEditorToast('上层图片留下的淡痕擦不掉；可“加入个人图库”，打开新图片再擦。', 'warning');
    } catch (error) {
      // A cancelled fill stays silent here, because cancelSmartFill has shown its own message.
      if (!(error instanceof PersonalCanvasOperationCancelledError)) {
        showEditorToast(describeStrokeFailure(error), 'error');
      }
    } finally {
      // Runs after the early returns as well. The new list makes the watcher redraw, and this is
      // how the stroke's tint disappears.
      store.set(({ unfinishedStrokes }) => ({
        unfinishedStrokes: unfinishedStrokes.filter((other) => other !== stroke),
      }));
    }
  }

  /** Only what lies on a picture goes with it; what is left may lie on the next one. */
  function leaveBeside(stroke: RasterPatchCommand, engine: PersonalCanvasRasterEngine): RasterPatchCommand {
    const { document } = store.get();
    const { layerId } = stroke.patch;
    const below = document.layers.slice(
      0,
      document.layers.findIndex(({ id }) => id === layerId),
    );
    // Raster layers in between are passed over; the nearest other layer beneath decides. If that
    // isn't a visible picture, the command stays whole, and this also ends the recursion.
    const picture = below.findLast(({ kind }) => kind !== 'raster');
    if (picture?.kind !== 'image' || !picture.visible) return stroke;
    const patches = splitAtEdge(stroke, picture, document, engine, () => layers.findLayerBelow(picture));
    const own = patches.filter((patch) => patch.layerId === layerId);
    const beside = patches.filter((patch) => patch.layerId !== layerId);
    if (beside.length === 0) return stroke;
    // What lies beside this picture is treated as a command of its own and may be split again at
    // the next picture down. listPatches flattens the result, so that one command comes back.
    return withPatches(stroke, [...own, ...listPatches(leaveBeside(withPatches(stroke, beside), engine))]);
  }

  async function fillStroke(
    engine: PersonalCanvasRasterEngine,
    document: PersonalCanvasDocument,
    stroke: ActiveStroke,
  ) {
    const isSmooth = stroke.options.smartFillMode === 'smooth';
    const showProgress = (label: string, progress: number): void =>
      store.set({ processingState: { label: isSmooth ? '正在平滑扩散背景…' : label, progress } });
    // A cancellation leaves this flag set. Without the reset, the next fill in the chain would
    // count as cancelled from its start.
    store.set({ smartFillCancelRequested: false });
    showProgress('正在分析并匹配周围纹理…', 0);
    try {
      return await engine.endStrokeAsync(document, {
        stroke,
        worker: store.get().pixelWorker,
        isCancelled: () => store.get().smartFillCancelRequested,
        // done is a fraction: 0.2 shows 20 with the label for analysing, 0.5 shows 50 with the one
        // for matching. In smooth mode showProgress replaces both labels.
        onProgress: (done) =>
          showProgress(done < 0.35 ? '正在分析周围纹理…' : '正在匹配并补全纹理…', Math.round(done * 100)),
      });
    } finally {
      // Also after a failure or a cancellation, so that the progress display doesn't stay.
      store.set({ processingState: null });
    }
  }

  /** Only the fill under way; what was painted after it is still filled. */
  function cancelSmartFill(): void {
    // The flag is what isCancelled reads during the fill. The progress goes away at once, without
    // waiting for the fill to settle.
    store.set({ smartFillCancelRequested: true, processingState: null });
    store.get().rasterEngine?.cancelPendingStroke();
    showEditorToast('已取消智能填充。');
  }

  return {
    startBrushStroke,
    continueBrushStroke,
    cancelBrushStroke,
    finishBrushStroke,
    cancelSmartFill,
    /** Ends with the editor. */
    start: () =>
      combineStops(
        store.watch(({ unfinishedStrokes }) => [unfinishedStrokes], redrawStrokes),
        () => store.set({ unfinishedStrokes: [] }),
      ),
  };
}

/** Also a picture that is sampled has to lie below the stroke. */
function listUsedPoints({ points, options: { tool, sampleAnchor } }: ActiveStroke): CanvasPoint[] {
  // A clone stroke yields its painted points and, for each, the point it copies from, reckoned
  // from the anchor and the first point: 10 points become 20. An empty list stays empty, so
  // points[0] is read just when it exists.
  if (tool !== 'clone' || !sampleAnchor) return points;
  return [...points, ...points.map((point) => cloneSourcePoint(sampleAnchor, points[0]!, point))];
}

/** What was left over when a picture was cut out may be too faint to take the stroke over it, and still be seen. */
const isBelowTrace = (
  { layerId, mask }: ActiveStroke,
  document: PersonalCanvasDocument,
  engine: PersonalCanvasRasterEngine,
): boolean =>
  document.layers.slice(document.layers.findIndex(({ id }) => id === layerId)).some((layer) => {
    // Looks at the stroke's own layer and those above it, but considers visible pictures alone.
    const picture = layer.kind === 'image' && layer.visible && engine.renderLayer(document, layer);
    if (!picture || !isSurroundedByNothing(picture, mask)) return false;
    // Finds the highest alpha under the mask; with four bytes to a pixel, alpha is the one at
    // offset 3.
    const strongest = mask.reduce(
      (most, covered, at) => (covered ? Math.max(most, picture.data[at * 4 + 3]!) : most),
      0,
    );
    // From faintAlpha up to, but not including, solidAlpha: strong enough to be seen, too weak to
    // count as solid.
    return strongest >= faintAlpha && strongest < solidAlpha;
  });

/** But for the grain of what was filled in. */
const looksAlike = (before: RasterImage, after: RasterImage, mask: CoverageMask): boolean =>
  mask.every(
    (covered, pixel) =>
      !covered ||
      [0, 1, 2].every((channel) => Math.abs(before.data[pixel * 4 + channel]! - after.data[pixel * 4 + channel]!) < 20),
  );

/**
 * A message that contains "limit" or "pixels" is replaced by advice to work in smaller parts;
 * other messages are shown as they are.
 */
function describeStrokeFailure(error: unknown): string {
  const message = errorMessage(error, '本次修复失败。');
  return /limit|pixels/.test(message)
    ? '区域过大。智能橡皮单次最多处理 100 万像素且不超过全图 25%，请拆分处理。'
    : message;
}
