/*
 * Works out the layer action, crop rect or selection that belongs to the present point of a drag.
 * The functions return their result and leave it to the caller to apply it. They reckon from the
 * origin that the operation kept when the drag began, not from the result of the last move, so
 * rounding and limits do not add up along the way.
 */
import { clamp } from '../../../../shared/clamp.ts';
import { createCropFromDrag, moveCropRect, resizeCropRect } from '../../engine/geometry/cropGeometry.ts';
import { resizeRotatedLayerFromCorner } from '../../engine/geometry/layerGeometry.ts';
import type { PersonalCanvasAction } from '../../engine/history/PersonalCanvasAction.ts';
import type { CanvasPoint, CanvasRect, PersonalCanvasDocument } from '../../engine/document/PersonalCanvasDocument.ts';
import { offsetPerspective } from '../../engine/geometry/perspective.ts';
import type { PersonalCanvasSelection } from '../../engine/selections/PersonalCanvasSelection.ts';
import type {
  CropOperation,
  LayerOperation,
  LayerResize,
  PerspectiveOperation,
  PointerPath,
  ShapeOperation,
} from './CanvasPointerOperation.ts';

// What a drag makes of the document when the pointer has come to a point, all in document pixels.

const measureDrag = ({ documentStart }: PointerPath, point: CanvasPoint): CanvasPoint => ({
  x: point.x - documentStart.x,
  y: point.y - documentStart.y,
});

/**
 * A layer that began at x 100 lies at 115 once the pointer has gone from 40 to 55, however many
 * moves that took. A resize takes the point itself instead of the distance, as the dragged corner
 * is worked out from where the pointer is.
 */
export function applyLayerTransform(
  document: PersonalCanvasDocument,
  operation: LayerOperation,
  point: CanvasPoint,
): PersonalCanvasAction {
  const { layerId, layerKind, mergeKey, transformOrigin, strokeIds } = operation;
  const type = layerKind === 'text' ? 'layer/update-text' : 'layer/update-image';
  const drag = measureDrag(operation, point);
  const updates =
    operation.mode === 'layer-resize'
      ? resizeLayer(document, operation, point)
      : { x: transformOrigin.x + drag.x, y: transformOrigin.y + drag.y };
  return { type, layerId, updates, mergeKey, strokeIds };
}

/** Keeps the layer large enough to be caught again, and a text legible. */
function resizeLayer(
  document: PersonalCanvasDocument,
  { transformOrigin, resizeHandle }: LayerResize,
  point: CanvasPoint,
) {
  const { fontSize } = transformOrigin;
  // At least 1, as both sizes are divided by below.
  const width = Math.max(1, transformOrigin.width);
  const height = Math.max(1, transformOrigin.height);
  // The strictest limit wins: a text of 200 by 100 at font size 48 gives 0.12, 0.24 and 0.25, so
  // it shrinks to a quarter at most. Without a font size, 0.02 takes the place of the last one.
  const smallest = Math.max(24 / width, 24 / height, fontSize ? 12 / fontSize : 0.02);
  // At most 8 times the size at the start, and no side beyond 8 times the document's: a layer 2000
  // wide in a document 1000 wide stops at 4.
  const largest = Math.min(8, (document.width * 8) / width, (document.height * 8) / height);
  const { scale, ...box } = resizeRotatedLayerFromCorner(transformOrigin, resizeHandle, point, smallest, largest);
  // The font grows with the box, from 40 to 60 at a scale of 1.5. The scale itself stays out of
  // the updates.
  return fontSize ? { ...box, fontSize: fontSize * scale } : box;
}

export function applyPerspectiveDrag(
  document: PersonalCanvasDocument,
  operation: PerspectiveOperation,
  point: CanvasPoint,
): PersonalCanvasAction {
  const { layerId, mergeKey, transformOrigin, perspectiveOrigin, strokeIds } = operation;
  const drag = measureDrag(operation, point);
  // A dragged corner takes the place of the point, and the other corners stay. When the whole
  // layer is dragged, its position and its corners must shift by the same distance, since the
  // corners are document points too and would otherwise stay behind.
  const updates =
    operation.mode === 'perspective-corner'
      ? { perspective: { ...perspectiveOrigin, [operation.perspectiveCorner]: keepInReach(document, point) } }
      : {
          x: transformOrigin.x + drag.x,
          y: transformOrigin.y + drag.y,
          perspective: offsetPerspective(perspectiveOrigin, drag.x, drag.y),
        };
  return { type: 'layer/update-image', layerId, updates, mergeKey, strokeIds };
}

/** At most one picture's width or height outside. */
const keepInReach = ({ width, height }: PersonalCanvasDocument, { x, y }: CanvasPoint): CanvasPoint => ({
  x: clamp(x, -width, 2 * width),
  y: clamp(y, -height, 2 * height),
});

export function applyCropDrag(
  document: PersonalCanvasDocument,
  operation: CropOperation,
  point: CanvasPoint,
): CanvasRect {
  const { width, height } = document;
  const { cropOrigin, cropAspectRatio } = operation;
  if (operation.mode === 'crop-create') {
    return createCropFromDrag(operation.documentStart, point, width, height, cropAspectRatio);
  }
  if (operation.mode === 'crop-resize') {
    return resizeCropRect(cropOrigin, operation.cropHandle, point, width, height, cropAspectRatio);
  }
  // What is neither drawn nor resized is moved, which needs no aspect ratio.
  const drag = measureDrag(operation, point);
  return moveCropRect(cropOrigin, drag.x, drag.y, width, height);
}

/** What one of the selection tools frames between the start of its drag and the point. */
export function spanSelection(
  { width, height }: PersonalCanvasDocument,
  operation: ShapeOperation,
  point: CanvasPoint,
  feather: number,
): Exclude<PersonalCanvasSelection, { type: 'pixels' }> {
  const end = { x: clamp(point.x, 0, width), y: clamp(point.y, 0, height) };
  // The end goes into a new list, so the operation's outline does not collect the passing points
  // of a preview.
  if (operation.mode === 'lasso') return { type: 'lasso', points: [...operation.outline, end], feather };
  const { documentStart: start } = operation;
  // The drag may run in either direction: from (300, 200) to (100, 250) gives x 100, y 200, width
  // 200 and height 50.
  return {
    type: operation.mode,
    x: Math.min(start.x, end.x),
    y: Math.min(start.y, end.y),
    width: Math.abs(end.x - start.x),
    height: Math.abs(end.y - start.y),
    feather,
  };
}
