import type { CoverageMask } from '../../engine/pixels/CoverageMask.ts';
import type { CropHandle } from '../../engine/geometry/cropGeometry.ts';
import type { LayerCorner } from '../../engine/geometry/layerGeometry.ts';
import type { PerspectiveCornerKey } from '../../engine/geometry/perspective.ts';
import type {
  CanvasPoint,
  CanvasRect,
  LayerBox,
  PerspectiveCorners,
} from '../../engine/document/PersonalCanvasDocument.ts';
import type { StrokeTool } from '../../engine/brushes/strokeEffects.ts';

/** What one press of the pointer does until it is released. */
export type CanvasPointerOperation =
  | PanOperation
  | StrokeOperation
  | ShapeOperation
  | SelectionBrushOperation
  | CropOperation
  | LayerOperation
  | PerspectiveOperation;

export interface PointerPath {
  pointerId: number;
  /** In proxy pixels. */
  start: CanvasPoint;
  points: CanvasPoint[];
  /** Where the drag began, in document pixels. */
  documentStart: CanvasPoint;
  /** The pointer's last place in the window, for panning. */
  previousClient: CanvasPoint;
}

interface PanOperation extends PointerPath {
  mode: 'pan';
}

export type BrushTool = Extract<StrokeTool, 'smart-eraser' | 'clone'>;

interface StrokeOperation extends PointerPath {
  mode: 'stroke';
}

export type ShapeOperation = PointerPath &
  ({ mode: 'rectangle' | 'ellipse' } | { mode: 'lasso'; /** In document pixels. */ outline: CanvasPoint[] });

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
  /** Painted layers that go with the layer. */
  strokeIds: readonly string[];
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

/** Drags that change geometry; at most one change a frame. */
export type TransformOperation = CropOperation | LayerOperation | PerspectiveOperation;
