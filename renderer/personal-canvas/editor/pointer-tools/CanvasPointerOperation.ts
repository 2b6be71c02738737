import type { CoverageMask } from '../../engine/CoverageMask.ts';
import type { CropHandle } from '../../engine/cropGeometry.ts';
import type { LayerCorner } from '../../engine/layerGeometry.ts';
import type { PerspectiveCornerKey } from '../../engine/perspective.ts';
import type { CanvasPoint, CanvasRect, LayerBox, PerspectiveCorners } from '../../engine/PersonalCanvasDocument.ts';

/** What one press of the pointer does until it is released. */
export type CanvasPointerOperation =
  | PlainOperation
  | SelectionBrushOperation
  | CropOperation
  | LayerOperation
  | PerspectiveOperation;

export interface PointerPath {
  pointerId: number;
  /** In proxy pixels, as all points of the path. */
  start: CanvasPoint;
  points: CanvasPoint[];
  /** The pointer's last place in the window, for panning. */
  previousClient: CanvasPoint;
}

interface PlainOperation extends PointerPath {
  mode: 'pan' | 'stroke' | 'rectangle' | 'ellipse' | 'lasso';
}

export interface SelectionBrushOperation extends PointerPath {
  mode: 'selection-brush';
  /** The selection before the drag, and what the drag has painted. */
  selectionMask: CoverageMask;
  selectionStrokeMask: CoverageMask;
  selectionBrushMode: 'add' | 'subtract';
}

export interface CropOperation extends PointerPath {
  mode: 'crop-create' | 'crop-move' | 'crop-resize';
  cropHandle: CropHandle | null;
  cropOrigin: CanvasRect;
  cropAspectRatio: number | null;
}

interface LayerDrag extends PointerPath {
  layerId: string;
  transformOrigin: LayerBox;
  /** Makes one undo step of the whole drag. */
  mergeKey: string;
}

export interface LayerOperation extends LayerDrag {
  mode: 'layer-move' | 'layer-resize';
  layerKind: 'text' | 'image';
  transformOrigin: LayerBox & { fontSize?: number };
  resizeHandle?: LayerCorner;
}

export interface PerspectiveOperation extends LayerDrag {
  mode: 'perspective-corner' | 'perspective-move';
  perspectiveOrigin: PerspectiveCorners;
  perspectiveCorner?: PerspectiveCornerKey;
}
