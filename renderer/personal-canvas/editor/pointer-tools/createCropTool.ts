/*
 * Lets the pointer draw, move and resize a draft frame, which is kept in cropDraft. As long as
 * there is no draft, the crop stored in the document takes its place. A drag remembers the frame
 * it began with, and its moves are worked out from that frame and the current point. Confirming
 * writes the draft to the document and changes to the move tool.
 */
import {
  effectiveCropRect,
  hitTestCropHandle,
  isWholeImageCrop,
  minimumCropSize,
} from '../../engine/geometry/cropGeometry.ts';
import { cropRatioValue } from '../../engine/geometry/cropRatios.ts';
import type { CanvasPoint, CanvasRect } from '../../engine/document/PersonalCanvasDocument.ts';
import { normalizeRect } from '../../engine/geometry/rects.ts';
import type { EditorCore } from '../createEditor.ts';
import type { CropOperation, PointerPath } from './CanvasPointerOperation.ts';
import { applyCropDrag } from './dragGeometry.ts';

/** Moves the crop frame; the document is cropped only when the user confirms it. */
export function createCropTool({ store, dispatch, layers, tools, showEditorToast }: EditorCore) {
  function findStoredCrop(): CanvasRect {
    const { cropRect, width, height } = store.get().document;
    return effectiveCropRect(cropRect, width, height);
  }

  const findCropFrame = (): CanvasRect => store.get().cropDraft ?? findStoredCrop();

  /** The handle under a document point. A frame around the whole picture can't be moved, so a drag draws a new one. */
  function findCropHandle(point: CanvasPoint) {
    const { width, height } = store.get().document;
    const frame = findCropFrame();
    const handle = hitTestCropHandle(point, frame, layers.findTolerance());
    // Just 'move' is suppressed: the corners and sides of a full frame can still be dragged
    // inwards.
    return handle === 'move' && isWholeImageCrop(frame, width, height) ? null : handle;
  }

  function startCropDrag(path: PointerPath): CropOperation {
    const { document, cropAspect } = store.get();
    // Worked out once at the press, so the ratio stays the same for the whole drag.
    const cropAspectRatio = cropRatioValue(cropAspect, document.width, document.height);
    const drag = { ...path, cropOrigin: findCropFrame(), cropAspectRatio };
    const cropHandle = findCropHandle(path.documentStart);
    if (!cropHandle) return { ...drag, mode: 'crop-create' };
    return cropHandle === 'move' ? { ...drag, mode: 'crop-move' } : { ...drag, mode: 'crop-resize', cropHandle };
  }

  function dragCropFrame(operation: CropOperation, point: CanvasPoint): void {
    store.set({ cropDraft: applyCropDrag(store.get().document, operation, point) });
  }

  /** A mere click leaves the frame where it was. */
  function finishCropDrag(operation: CropOperation, point: CanvasPoint, proxyPoint: CanvasPoint): void {
    const { start, cropOrigin } = operation;
    // Measured in proxy pixels: a shift of 2 and 2 is about 2.8 and still a click, 3 and 0 is a
    // drag. Restoring cropOrigin takes back what such small moves did to the frame.
    const isClick = Math.hypot(proxyPoint.x - start.x, proxyPoint.y - start.y) < 3;
    if (isClick) store.set({ cropDraft: cropOrigin });
    else dragCropFrame(operation, point);
  }

  // Goes back to the stored crop, not to cropOrigin, so earlier drags that weren't confirmed are
  // lost too.
  const cancelCropDrag = (): void => store.set({ cropDraft: findStoredCrop() });

  function confirmCrop(): void {
    const { width, height } = store.get().document;
    // Normalized first, so that the test for the whole picture, the stored crop and the size in
    // the message agree.
    const cropRect = normalizeRect(findCropFrame(), width, height, minimumCropSize);
    dispatch(isWholeImageCrop(cropRect, width, height) ? { type: 'crop/clear' } : { type: 'crop/set', cropRect });
    tools.selectEditorTool('move', false);
    showEditorToast(`已确认裁剪为 ${cropRect.width} × ${cropRect.height}px。`, 'success');
  }

  return { findCropHandle, startCropDrag, dragCropFrame, finishCropDrag, cancelCropDrag, confirmCrop };
}
