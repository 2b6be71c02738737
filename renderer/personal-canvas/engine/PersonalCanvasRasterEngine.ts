/*
 * Turns pointer strokes on one layer into pixel changes and into patch commands that can be
 * undone. Beginning a stroke opens a coverage mask of the proxy's size, continuing extends it, and
 * ending takes the stroke away, prepares it and finishes it. A document of another size than the
 * proxy is painted in a full-size context, written to tiles and sampled back into the proxy;
 * otherwise the proxy raster is painted directly. For a smart eraser the asynchronous end puts a
 * fill between preparing and finishing, and one shared slot holds that pending operation. Undo and
 * redo write through the same two paths.
 */
import type { ActiveStroke, StrokeOptions } from './brushes/ActiveStroke.ts';
import type { CoverageMask } from './pixels/CoverageMask.ts';
import { createPersonalCanvasId } from './document/createPersonalCanvasId.ts';
import { DocumentRenderer } from './DocumentRenderer.ts';
import { fillInWorker } from './smart-fill/fillInWorker.ts';
import {
  type HistoryCommand,
  isStored,
  listPatches,
  type PatchPixels,
  type RasterPatch,
  type RasterPatchCommand,
} from './history/HistoryCommand.ts';
import type { CanvasPoint, CanvasRect, PersonalCanvasDocument } from './document/PersonalCanvasDocument.ts';
import { PersonalCanvasOperationCancelledError, type PixelOperationHooks } from './pixels/PixelOperationHooks.ts';
import { planFullResolutionStroke } from './brushes/planFullResolutionStroke.ts';
import { createRaster, type RasterImage } from './pixels/RasterImage.ts';
import { readRasterRect, wholeRect, writeRasterRect } from './pixels/rasterRegions.ts';
import { clampRect, unionRects } from './geometry/rects.ts';
import { rasterizeSelectionRegion } from './selections/selectionRegions.ts';
import { isFilledAtOnce, smartFill, type SmartFillMethod } from './smart-fill/smartFill.ts';
import type { FillLimits } from './smart-fill/SmartFillState.ts';
import { keepOutline, paintStrokeEffect, strokeLabels, type StrokeEffect } from './brushes/strokeEffects.ts';
import { createStrokeMask, paintStrokeSegment } from './brushes/strokeMask.ts';

/** A smart fill that is under way. */
interface PendingFill {
  id: string;
  worker: Worker | null;
  /**
   * Only a flag that the running fill polls; setting it stops nothing at once.
   */
  cancelled: boolean;
}

interface StrokeEndOptions {
  /** One that was taken before, instead of the active one. */
  stroke?: ActiveStroke;
  /**
   * Without one, the fill is computed on the calling thread.
   */
  worker?: Worker | null;
  isCancelled?: () => boolean;
  /** Gets a fraction of the work done. */
  onProgress?: (progress: number) => void;
}

/** A finished stroke at full size, ready for its effect; all places but the two rects count from its context. */
interface FullResolutionStroke extends Omit<StrokeEffect, 'fill' | 'fillLimits'> {
  stroke: ActiveStroke;
  /** The layer's pixels of the context as they are when asked for: they may change while a fill is computed. */
  readonly target: RasterImage;
  /**
   * In document pixels, like the context's rect. It is where the result is written and what the
   * history patch covers.
   */
  targetRect: CanvasRect;
  contextRect: CanvasRect;
  /**
   * The target rect counted from the context's corner: with a context at x 420 and a target at x
   * 500, this one has x 80.
   */
  localTargetRect: CanvasRect;
  patchRadius?: number;
}

/**
 * The pixels of one open retouch document. While the pointer moves, a stroke only paints its coverage of the proxy;
 * its effect is computed when it ends, at full size where the document is larger than the proxy.
 */
export class PersonalCanvasRasterEngine extends DocumentRenderer {
  activeStroke: ActiveStroke | null = null;
  pendingAsyncOperation: PendingFill | null = null;

  beginStroke(layerId: string, point: CanvasPoint, options: StrokeOptions): void {
    // With `canWait` a new stroke may begin while an earlier one is still being filled; two active
    // strokes are refused in any case.
    if (this.activeStroke || (this.pendingAsyncOperation && !options.canWait)) {
      throw new Error('A personal-canvas stroke is already active or being processed.');
    }
    const { width, height } = this.requireRaster(layerId);
    const { source } = options;
    if (source && (source.width !== width || source.height !== height)) {
      throw new RangeError('Stroke source dimensions must match the target layer.');
    }
    // The mask starts with the first point alone, so a click without a movement already has its
    // coverage.
    const painted = createStrokeMask(width, height, [point], options, options.selectionMask);
    this.activeStroke = { layerId, points: [{ ...point }], options, ...painted };
  }

  /** Returns the part of the proxy that the stroke has newly covered. */
  continueStroke(point: CanvasPoint): CanvasRect | null {
    const stroke = this.activeStroke;
    if (!stroke) return null;
    const { width, height } = this.proxy;
    stroke.points.push({ ...point });
    // The previous point and the new one. The stroke began with a point, so there are two by now,
    // and the segment joins what was painted before.
    const segment = stroke.points.slice(-2);
    const painted = paintStrokeSegment(
      stroke.mask,
      width,
      height,
      segment,
      stroke.options,
      stroke.options.selectionMask,
    );
    // The stroke keeps the union of its segments, because finishing reads, paints and records just
    // this rect; the caller gets only the newest part.
    stroke.dirtyRect = unionRects(stroke.dirtyRect, painted);
    return painted && { ...painted };
  }

  getActiveStrokeMask(): CoverageMask | null {
    return this.activeStroke?.mask ?? null;
  }

  getActiveStrokeDirtyRect(): CanvasRect | null {
    const rect = this.activeStroke?.dirtyRect;
    return rect ? { ...rect } : null;
  }

  cancelStroke(): void {
    this.activeStroke = null;
  }

  /** Takes the active stroke away, to be ended later. */
  takeStroke(): ActiveStroke | null {
    const stroke = this.activeStroke;
    this.activeStroke = null;
    return stroke;
  }

  /**
   * Leaving the stroke out takes the active one; passing null ends nothing and leaves the active
   * one in place.
   */
  endStroke(document?: PersonalCanvasDocument, stroke = this.takeStroke()): RasterPatchCommand | null {
    return stroke && this.#finish(this.#prepare(stroke, document));
  }

  /** Like `endStroke`, but a smart eraser's fill leaves the page responsive and can be cancelled. */
  async endStrokeAsync(
    documentOrOptions: PersonalCanvasDocument | StrokeEndOptions = {},
    optionsOfDocument: StrokeEndOptions = {},
  ): Promise<RasterPatchCommand | null> {
    // Only a document has `layers`, which tells the two call forms apart.
    const [document, options] =
      'layers' in documentOrOptions ? [documentOrOptions, optionsOfDocument] : [undefined, documentOrOptions];
    // Taken before anything is awaited, so that the next stroke can begin while this one is
    // filled.
    const { stroke = this.takeStroke() } = options;
    if (!stroke?.dirtyRect) return null;
    if (stroke.options.tool !== 'smart-eraser') return this.#finish(this.#prepare(stroke, document));
    if (this.pendingAsyncOperation) throw new Error('A personal-canvas stroke is already being processed.');

    const operation: PendingFill = {
      id: createPersonalCanvasId('smart-fill'),
      worker: options.worker ?? null,
      cancelled: false,
    };
    const isCancelled = (): boolean => operation.cancelled || Boolean(options.isCancelled?.());
    const stopIfCancelled = (): void => {
      // Also stops when the slot no longer holds this very operation, not just when someone
      // cancelled it.
      if (this.pendingAsyncOperation !== operation || isCancelled()) throw new PersonalCanvasOperationCancelledError();
    };
    this.pendingAsyncOperation = operation;
    try {
      // The caller may have cancelled already, which spares the preparation.
      stopIfCancelled();
      const prepared = this.#prepare(stroke, document);
      const { smartFillMode = 'auto' } = stroke.options;
      const hooks = { isCancelled, onProgress: options.onProgress };
      const fill = prepared && (await this.#fill(prepared, smartFillMode, operation, hooks));
      // A cancellation may arrive while the fill is awaited. No pixel of the layer has been
      // written so far, so throwing here leaves the layer as it was.
      stopIfCancelled();
      return this.#finish(prepared, fill ?? undefined);
    } finally {
      // Cleared after success, failure and cancellation alike, or no later fill could start; the
      // comparison keeps another operation's entry.
      if (this.pendingAsyncOperation === operation) this.pendingAsyncOperation = null;
    }
  }

  cancelPendingStroke(): void {
    // The slot stays taken until the awaiting call reaches its `finally`, so the stroke still
    // counts as being processed for a while.
    if (this.pendingAsyncOperation) this.pendingAsyncOperation.cancelled = true;
  }

  isProcessingStroke(): boolean {
    return this.pendingAsyncOperation !== null;
  }

  #prepare(stroke: ActiveStroke, document?: PersonalCanvasDocument): ActiveStroke | FullResolutionStroke | null {
    // Without a document the proxy is painted. A stroke that covered nothing passes through too,
    // and finishing it then gives null.
    if (!document || !stroke.dirtyRect) return stroke;
    if (document.width !== this.proxy.width || document.height !== this.proxy.height) {
      return this.prepareFullResolutionStroke(stroke, document);
    }
    if (stroke.options.source) return stroke;
    // Only what lies below the stroke: what lies above it will be laid over its pixels again.
    const source = this.renderFullResolutionRegion(document, wholeRect(document), stroke.layerId);
    // A copy with the source added; the options that the stroke began with stay unchanged.
    return { ...stroke, options: { ...stroke.options, source } };
  }

  async #fill(
    prepared: ActiveStroke | FullResolutionStroke,
    method: SmartFillMethod,
    operation: PendingFill,
    hooks: PixelOperationHooks,
  ): Promise<RasterImage> {
    const { mask } = prepared;
    // In a full-size context the size counts document pixels, in a plain stroke those of the
    // proxy; each fits the source and mask it comes with.
    const { source = this.proxy, size, patchRadius } = 'contextRect' in prepared ? prepared : prepared.options;
    // Only healing limits the sampling by distance: a brush of size 40 samples within 30.
    const options = { ...hooks, sampleRadius: method === 'heal' ? size * 0.75 : undefined };
    const fill = await (operation.worker && !isFilledAtOnce(method, mask)
      ? this.runSmartFillWorkerRaster(source, mask, method, patchRadius, operation, options)
      : smartFill(source, mask, method, { ...this.#fillLimits, ...options, patchRadius }));
    return keepOutline(fill, source);
  }

  /** A fill may cover a quarter of the picture, however small the region is that it is computed from. */
  get #fillLimits(): Required<FillLimits> {
    const { width, height } = this.fullResolution;
    // A picture of 1000 x 800 allows 200,000 pixels; one of 4000 x 3000 would allow 3,000,000 and
    // is held to 1,000,000. The fraction of 1 keeps the small context from setting a limit of its
    // own.
    return { maxPixels: Math.min(1_000_000, Math.floor(width * height * 0.25)), maxImageFraction: 1 };
  }

  async runSmartFillWorkerRaster(
    source: RasterImage,
    mask: CoverageMask,
    mode: SmartFillMethod,
    patchRadius: number | undefined,
    operation: PendingFill,
    { isCancelled, onProgress, sampleRadius }: PixelOperationHooks & { sampleRadius?: number } = {},
  ): Promise<RasterImage> {
    if (!operation.worker) throw new Error('Smart-fill worker is unavailable.');
    const request = {
      id: operation.id,
      source,
      mask,
      mode,
      patchRadius,
      options: { ...this.#fillLimits, sampleRadius },
    };
    // Once the hook has reported a cancellation, the operation keeps it: the hook isn't asked
    // again, and the check after the fill throws too.
    const checkCancelled = (): boolean => {
      operation.cancelled ||= isCancelled?.() ?? false;
      return operation.cancelled;
    };
    return fillInWorker(operation.worker, request, checkCancelled, onProgress);
  }

  #finish(prepared: ActiveStroke | FullResolutionStroke | null, fill?: RasterImage): RasterPatchCommand | null {
    if (!prepared) return null;
    return 'contextRect' in prepared
      ? this.finishFullResolutionStroke(prepared, fill)
      : this.finishStroke(prepared, fill);
  }

  prepareFullResolutionStroke(stroke: ActiveStroke, document: PersonalCanvasDocument): FullResolutionStroke | null {
    const plan = planFullResolutionStroke(stroke, document, this.proxy);
    // No plan means that there is nothing to paint, and the stroke ends without a command.
    if (!plan) return null;
    const { contextRect, sourceRect, targetRect, size } = plan;
    const { tool, hardness, opacity, strength } = stroke.options;
    const { width, height, selection } = document;
    const points = plan.points.map((point) => moveInto(contextRect, point));
    // The coverage is drawn anew from the points instead of enlarging the proxy's mask, which
    // would blur its edge. Dabs lie 18 units apart at size 100; at size 4 the spacing of 0.72 is
    // raised to 1.
    const { mask } = createStrokeMask(
      contextRect.width,
      contextRect.height,
      points,
      { size, hardness, opacity, spacing: Math.max(1, size * 0.18) },
      selection && rasterizeSelectionRegion(selection, contextRect, width, height),
    );
    // Each call composes a new raster from tiles and proxy, so changes to one are not seen in the
    // next.
    const readTarget = (): RasterImage => this.getFullResolutionLayerRegion(stroke.layerId, contextRect);
    return {
      stroke,
      get target() {
        return readTarget();
      },
      tool,
      targetRect,
      contextRect,
      localTargetRect: { ...targetRect, ...moveInto(contextRect, targetRect) },
      source: this.renderFullResolutionRegion(document, sourceRect, stroke.layerId),
      mask,
      size,
      radius: plan.radius,
      strength,
      patchRadius: plan.patchRadius,
      sampleAnchor: plan.sampleAnchor && moveInto(sourceRect, plan.sampleAnchor),
      targetAnchor: points[0]!,
    };
  }

  finishFullResolutionStroke(context: FullResolutionStroke, fill?: RasterImage): RasterPatchCommand {
    // Reads the getter exactly once. The pixels before, the painting and the pixels after must all
    // come from the same raster, and this late read includes what other strokes changed during the
    // fill.
    const { target, ...effect } = context;
    const { stroke, targetRect, localTargetRect } = effect;
    // Has to precede the painting, which changes the target in place.
    const before = readRasterRect(target, localTargetRect);
    paintStrokeEffect(target, { ...effect, fill, fillLimits: this.#fillLimits }, localTargetRect);
    const after = readRasterRect(target, localTargetRect);
    // The target is a detached raster, so the layer changes only here.
    this.#writeFullResolution(stroke.layerId, targetRect, after);
    return createPatchCommand(stroke, { resolution: 'document', rect: targetRect, before, after });
  }

  finishStroke(stroke: ActiveStroke, fill?: RasterImage): RasterPatchCommand | null {
    const { layerId, mask, options, points } = stroke;
    const raster = this.getRaster(layerId);
    if (!raster || !stroke.dirtyRect) return null;
    const rect = clampRect(stroke.dirtyRect, raster.width, raster.height);
    const before = readRasterRect(raster, rect);
    const { source = this.proxy } = options;
    // The first point serves as the anchor on the target's side; a stroke without a source of its
    // own reads from the untouched proxy.
    const effect = { ...options, source, mask, fill, fillLimits: this.#fillLimits, targetAnchor: points[0]! };
    paintStrokeEffect(raster, effect, rect);
    // The tiles lie over the proxy at full size and would go on showing the old pixels without
    // this.
    this.proxyRectChanged(layerId, rect);
    // Carries no resolution, which sends undo and redo to the proxy branch.
    return createPatchCommand(stroke, { rect, before, after: readRasterRect(raster, rect) });
  }

  applyHistoryCommand(command: HistoryCommand, direction: 'undo' | 'redo'): void {
    if (command.kind === 'raster-patch') this.applyRasterPatch(command, direction);
  }

  applyRasterPatch(command: RasterPatchCommand<PatchPixels>, direction: 'undo' | 'redo'): void {
    const parts = listPatches(command).map((patch) => ({
      ...patch,
      bytes: direction === 'undo' ? patch.before : patch.after,
    }));
    for (const { layerId, resolution, rect, bytes } of parts) {
      // Pixels that were moved to storage must be read back into the command before it is applied.
      if (isStored(bytes)) throw new Error('The pixels of this step have not been read.');
      if (resolution === 'document') {
        this.#writeFullResolution(layerId, rect, bytes);
      } else {
        writeRasterRect(this.requireRaster(layerId), rect, bytes);
        this.proxyRectChanged(layerId, rect);
      }
    }
  }

  #writeFullResolution(layerId: string, rect: CanvasRect, bytes: Uint8ClampedArray): void {
    this.writeFullResolutionLayerRegion(layerId, rect, createRaster(rect.width, rect.height, bytes));
    // Must follow the tiles' writing, because the proxy is sampled from them; in the other order
    // it would show the old pixels.
    this.syncProxyFromFullResolutionRegion(layerId, rect);
  }
}

/**
 * Shifts without clamping, so a point left of or above the rect gets negative coordinates.
 */
const moveInto = (rect: CanvasRect, { x, y }: CanvasPoint): CanvasPoint => ({ x: x - rect.x, y: y - rect.y });

const createPatchCommand = (
  { layerId, options }: ActiveStroke,
  patch: Omit<RasterPatch, 'layerId'>,
): RasterPatchCommand => ({
  id: createPersonalCanvasId('stroke'),
  kind: 'raster-patch',
  label: strokeLabels[options.tool],
  createdAt: Date.now(),
  patch: { layerId, ...patch },
});
