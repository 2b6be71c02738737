/*
 * Turns pointer events into operations and passes them to the tool that they belong to. A press
 * builds an operation with a mode and stores it as pointerOperation; moves and the release count
 * if their pointerId matches, and are routed by that mode. Strokes, selections and pans react at
 * once, while crop and layer drags wait for the next animation frame. Tools work with proxy points
 * or document points, so both conversions are made here.
 */
import { combineStops } from '../../../utils/combineStops.ts';
import type { CanvasPoint } from '../../engine/document/PersonalCanvasDocument.ts';
import type { createRegionAnnotations } from '../ai-edit/createRegionAnnotations.ts';
import type { EditorCore } from '../createEditor.ts';
import type { createTextLayers } from '../layers/createTextLayers.ts';
import type {
  CanvasPointerOperation,
  CropOperation,
  PointerPath,
  ShapeOperation,
  TransformOperation,
} from './CanvasPointerOperation.ts';
import { createBrushCursor } from './createBrushCursor.ts';
import { createBrushStrokes } from './createBrushStrokes.ts';
import { createCropTool } from './createCropTool.ts';
import { createLayerDrags } from './createLayerDrags.ts';
import { createSelectionBrush } from './createSelectionBrush.ts';
import { createSelectionRefinement } from './createSelectionRefinement.ts';
import { spanSelection } from './dragGeometry.ts';

/**
 * The few fields that are read, so a plain object will do as well. getCoalescedEvents is optional,
 * and callers have to cope without it.
 */
type CanvasPointerEvent = Pick<PointerEvent, 'type' | 'pointerId' | 'button' | 'clientX' | 'clientY' | 'altKey'> &
  Partial<Pick<PointerEvent, 'getCoalescedEvents'>>;

/** Everything that the pointer does on the picture. One press is one operation, up to its release. */
export function createPointerTools(
  core: EditorCore,
  textLayers: ReturnType<typeof createTextLayers>,
  annotations: ReturnType<typeof createRegionAnnotations>,
) {
  const { store, dispatch, elements, artboard, selectionTrail } = core;
  const strokes = createBrushStrokes(core);
  const selectionBrush = createSelectionBrush(core);
  const crop = createCropTool(core);
  const layerDrags = createLayerDrags(core, textLayers);
  const cursor = createBrushCursor(core, crop, layerDrags);
  // The newest move that waits for its frame, and the id of that frame; 0 means that none is
  // requested.
  let transform: { operation: TransformOperation; point: CanvasPoint } | null = null;
  let transformFrame = 0;

  /** Also outside the picture, so that a drag reaches its very edge and may go beyond. */
  function toDocumentPoint({ clientX, clientY }: CanvasPointerEvent): CanvasPoint {
    const { width, height } = store.get().document;
    const box = elements.interaction?.getBoundingClientRect();
    // Without an element, or with one that has no size, the division below would give no usable
    // number.
    if (!box?.width || !box.height) return { x: 0, y: 0 };
    // With the box at 100 and 500 wide, and a document 2000 wide, clientX 225 gives 500, and
    // clientX 50 gives -200, outside the picture.
    return { x: ((clientX - box.left) / box.width) * width, y: ((clientY - box.top) / box.height) * height };
  }

  const updateBrushCursor = (event: CanvasPointerEvent): void =>
    cursor.updateBrushCursor(event, toDocumentPoint(event));

  function handleCanvasPointerDown(event: CanvasPointerEvent): void {
    const { loadState, pointerOperation: running } = store.get();
    if (loadState !== 'ready') return;
    store.set({ layerContextMenu: null });
    if (running && running.pointerId !== event.pointerId) return; // a second finger
    // The same pointer presses again, so the old operation is cancelled rather than finished at
    // the new place.
    if (running) endOperation(running, event, true); // its release was never heard of
    const operation = startOperation(event);
    // The tool may have done its work with the press, such as taking a clone sample. Then nothing
    // is captured, and moves just update the cursor.
    if (!operation) return;
    // With the capture, moves and the release still arrive after the pointer has left the element.
    elements.interaction?.setPointerCapture(event.pointerId);
    store.set({ pointerOperation: operation });
  }

  function startOperation(event: CanvasPointerEvent): CanvasPointerOperation | null {
    const { activeTool: tool, spacePanHeld } = store.get();
    const start = artboard.toProxyPoint(event);
    // Holds the start in three systems: proxy, document and client. The points list and
    // previousClient are changed during the drag.
    const path: PointerPath = {
      pointerId: event.pointerId,
      start,
      points: [start],
      documentStart: toDocumentPoint(event),
      previousClient: { x: event.clientX, y: event.clientY },
    };
    // Comes before the switch, so the middle button or the held space bar pans with whatever tool
    // is active.
    if (event.button === 1 || spacePanHeld) return { ...path, mode: 'pan' };
    if (event.button !== 0) return null;
    switch (tool) {
      case 'selection-brush':
        return selectionBrush.startSelectionBrush(path, event.altKey);
      case 'crop':
        return crop.startCropDrag(path);
      case 'rectangle-select':
      case 'annotation':
        return { ...path, mode: 'rectangle' };
      case 'ellipse-select':
        return { ...path, mode: 'ellipse' };
      case 'lasso-select':
        // The outline begins with the press; dragShape replaces it as the pointer moves.
        return { ...path, mode: 'lasso', outline: [path.documentStart] };
      case 'move':
      case 'text':
      case 'image':
      case 'perspective':
        return layerDrags.startLayerDrag(path);
      case 'smart-eraser':
      case 'clone':
        return strokes.startBrushStroke(tool, start, event.altKey) ? { ...path, mode: 'stroke' } : null;
      case 'adjust':
      case 'repair':
      case 'blur':
      case 'sharpen':
      case 'magic-wand':
        return null;
    }
  }

  function handleCanvasPointerMove(event: CanvasPointerEvent): void {
    updateBrushCursor(event);
    const { pointerOperation: operation } = store.get();
    // Also leaves when no operation runs, since undefined doesn't equal a pointerId.
    if (operation?.pointerId !== event.pointerId) return;
    // The browser reports once a frame. A quick curve would be a few straight lines without the places between.
    const passed = isDrawn(operation) ? (event.getCoalescedEvents?.() ?? []) : [];
    // Without coalesced events, or for a mode that isn't drawn freehand, the event itself is the
    // one place to follow.
    for (const place of passed.length > 0 ? passed : [event]) followPointer(operation, place);
  }

  function followPointer(operation: CanvasPointerOperation, event: CanvasPointerEvent): void {
    const point = artboard.toProxyPoint(event);
    // Up to 3 client pixels a layer stays put and no point is added, so finishOperation can still
    // tell a click. Once a second point is there, coming back to the start no longer counts as
    // one.
    if (isLayerMove(operation) && isClick(operation, event)) return;
    // Has to come before the modes are handled: the selection brush gets just the operation, not
    // the point.
    operation.points.push(point);
    if (isTransform(operation)) {
      scheduleTransformFrame(operation, toDocumentPoint(event));
      return;
    }
    switch (operation.mode) {
      case 'pan':
        pan(operation, event);
        break;
      case 'stroke':
        strokes.continueBrushStroke(point);
        break;
      case 'selection-brush':
        selectionBrush.continueSelectionBrush(operation);
        break;
      case 'rectangle':
      case 'ellipse':
      case 'lasso':
        dragShape(operation, toDocumentPoint(event));
        break;
    }
  }

  function pan({ previousClient }: PointerPath, { clientX, clientY }: CanvasPointerEvent): void {
    const { viewPan } = store.get();
    // Adds the distance since the last event: from 300 to 310 moves the view by 10. previousClient
    // must then be brought up to date, or the next move would count these 10 again.
    store.set({ viewPan: { x: viewPan.x + clientX - previousClient.x, y: viewPan.y + clientY - previousClient.y } });
    Object.assign(previousClient, { x: clientX, y: clientY });
  }

  function dragShape(operation: ShapeOperation, point: CanvasPoint): void {
    const selectionDraft = spanShape(operation, point);
    // The points that come back are the outline for the next move, and this is how the lasso
    // grows.
    if (operation.mode === 'lasso' && selectionDraft.type === 'lasso') operation.outline = selectionDraft.points;
    store.set({ selectionDraft });
  }

  function spanShape(operation: ShapeOperation, point: CanvasPoint) {
    const { document } = store.get();
    // A new shape takes over the feather of the present selection, or 0 when there is none.
    return spanSelection(document, operation, point, document.selection?.feather ?? 0);
  }

  /** Changes the geometry once a frame, however often the pointer reports. */
  function scheduleTransformFrame(operation: TransformOperation, point: CanvasPoint): void {
    // Later moves overwrite the point, but ||= requests no second frame. Three moves within a
    // frame thus change the geometry once, with the last point.
    transform = { operation, point };
    transformFrame ||= requestAnimationFrame(() => {
      // Taken before dropTransformFrame, which sets transform to null and makes room for the next
      // request.
      const latest = transform;
      dropTransformFrame();
      if (latest && store.get().pointerOperation === latest.operation) applyTransform(latest.operation, latest.point);
    });
  }

  function dropTransformFrame(): void {
    // Cancelling an id of 0 has no effect, so this can be called when no frame is waiting.
    cancelAnimationFrame(transformFrame);
    transformFrame = 0;
    transform = null;
  }

  function applyTransform(operation: TransformOperation, point: CanvasPoint): void {
    if (isCropDrag(operation)) crop.dragCropFrame(operation, point);
    else layerDrags.dragLayer(operation, point);
  }

  /** Takes both the release and the cancellation of the pointer. */
  function handleCanvasPointerUp(event: CanvasPointerEvent): void {
    const { pointerOperation: operation } = store.get();
    if (operation?.pointerId === event.pointerId) endOperation(operation, event, event.type === 'pointercancel');
  }

  function endOperation(operation: CanvasPointerOperation, event: CanvasPointerEvent, isCancelled: boolean): void {
    // Must come first: a frame still waiting would otherwise act after the final step. The store
    // is cleared next, so the tools finish with no operation running, and get it as an argument
    // instead.
    dropTransformFrame();
    store.set({ pointerOperation: null, selectionDraft: null });
    if (isCancelled) cancelOperation(operation);
    else finishOperation(operation, event);
  }

  // Pans and layer drags have no branch: the steps they have already taken stay. A shape was just
  // a draft, which endOperation has cleared.
  function cancelOperation(operation: CanvasPointerOperation): void {
    if (operation.mode === 'stroke') strokes.cancelBrushStroke();
    else if (operation.mode === 'selection-brush') artboard.clearStrokePreview();
    else if (isCropDrag(operation)) crop.cancelCropDrag();
  }

  function finishOperation(operation: CanvasPointerOperation, event: CanvasPointerEvent): void {
    // The release gives the final point itself, as the last waiting frame was dropped.
    const point = toDocumentPoint(event);
    // Has to be asked before isTransform, which is true for crop drags too.
    if (isCropDrag(operation)) {
      crop.finishCropDrag(operation, point, artboard.toProxyPoint(event));
      return;
    }
    // With a single point nothing was dragged: a layer move becomes a click, while a resize handle
    // or a perspective corner does nothing.
    if (isTransform(operation)) {
      // A mere click on a handle must not move it to the pointer.
      if (operation.points.length > 1) layerDrags.dragLayer(operation, point);
      else if (isLayerMove(operation)) layerDrags.clickLayer(operation);
      return;
    }
    switch (operation.mode) {
      case 'pan':
        break;
      case 'stroke':
        // Not awaited, so the next stroke can begin while this one is computed.
        void strokes.finishBrushStroke();
        break;
      case 'selection-brush':
        selectionBrush.finishSelectionBrush(operation);
        break;
      case 'rectangle':
      case 'ellipse':
      case 'lasso':
        finishShape(operation, point);
        break;
    }
  }

  function finishShape(operation: ShapeOperation, point: CanvasPoint): void {
    // Worked out again from the release point, since the draft is already gone.
    const selection = spanShape(operation, point);
    // A lasso needs three points to enclose an area, the other shapes at least one document pixel
    // each way. Anything smaller leaves the present selection alone.
    const isDrawn =
      selection.type === 'lasso' ? selection.points.length >= 3 : selection.width >= 1 && selection.height >= 1;
    if (!isDrawn) return;
    const change = { type: 'selection/set', selection } as const;
    // An annotation's rectangle is dispatched directly and then opened as a draft; other
    // selections go through selectionTrail.
    if (store.get().activeTool === 'annotation' && selection.type === 'rectangle') {
      dispatch(change);
      annotations.openAnnotationDraft(selection);
    } else {
      selectionTrail.changeSelection(change);
    }
  }

  /** A drag goes on outside the picture. */
  function handleCanvasPointerLeave(event: CanvasPointerEvent): void {
    // During an operation, leaving counts as one more move, and the ring stays visible for the
    // brush.
    if (store.get().pointerOperation) handleCanvasPointerMove(event);
    else cursor.hideBrushCursor();
  }

  // The spread adds the methods of the selection refinement. On start, dropTransformFrame is
  // handed over as one of the stops, so that no frame fires once the editor has ended.
  return {
    handleCanvasPointerDown,
    handleCanvasPointerMove,
    handleCanvasPointerUp,
    handleCanvasPointerLeave,
    updateBrushCursor,
    cancelSmartFill: strokes.cancelSmartFill,
    confirmCrop: crop.confirmCrop,
    ...createSelectionRefinement(core),
    /** Ends with the editor. */
    start: () => combineStops(dropTransformFrame, strokes.start()),
  };
}

/**
 * Goes by the prefix, so a new crop mode has to begin with 'crop-' to be routed here.
 */
const isCropDrag = (operation: CanvasPointerOperation): operation is CropOperation =>
  operation.mode.startsWith('crop-');

const isLayerMove = ({ mode }: CanvasPointerOperation): boolean => mode === 'layer-move' || mode === 'perspective-move';

/** The hand trembles while it clicks. */
const isClick = ({ points, previousClient }: PointerPath, { clientX, clientY }: CanvasPointerEvent): boolean =>
  points.length === 1 && Math.hypot(clientX - previousClient.x, clientY - previousClient.y) < 3;

/**
 * The modes in which the path itself matters. For the others the latest position is enough.
 */
const isDrawn = ({ mode }: CanvasPointerOperation): boolean => ['stroke', 'selection-brush', 'lasso'].includes(mode);

/**
 * transformOrigin is set by grabLayer, so its presence marks the layer and perspective drags; crop
 * drags lack it and are recognized by their mode.
 */
const isTransform = (operation: CanvasPointerOperation): operation is TransformOperation =>
  'transformOrigin' in operation || isCropDrag(operation);
