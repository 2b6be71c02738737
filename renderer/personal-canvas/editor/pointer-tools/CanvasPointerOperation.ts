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

export type CropOperation = PointerPath & {
  cropOrigin: CanvasRect;
  /** Null for a free crop. */
  cropAspectRatio: number | null;
} & ({ mode: 'crop-create' | 'crop-move' } | { mode: 'crop-resize'; cropHandle: CropHandle });

interface LayerDrag extends PointerPath {
  layerId: string;
  layerKind: 'text' | 'image';
  /** The layer's box when the drag began, and a text's font size. */
  transformOrigin: LayerBox & { fontSize?: number };
  /** Makes one undo step of the whole drag. */
  mergeKey: string;
}

interface LayerMove extends LayerDrag {
  mode: 'layer-move';
}

export interface LayerResize extends LayerDrag {
  mode: 'layer-resize';
  resizeHandle: LayerCorner;
}

interface PerspectiveMove extends LayerDrag {
  mode: 'perspective-move';
  perspectiveOrigin: PerspectiveCorners;
}

interface PerspectiveCornerDrag extends LayerDrag {
  mode: 'perspective-corner';
  perspectiveOrigin: PerspectiveCorners;
  perspectiveCorner: PerspectiveCornerKey;
}

export type LayerOperation = LayerMove | LayerResize;
export type PerspectiveOperation = PerspectiveMove | PerspectiveCornerDrag;
