import type {
  CanvasPoint,
  CanvasRect,
  CarriedPlace,
  ImageAdjustments,
  PersonalCanvasBlendMode,
  PerspectiveCorners,
  RasterLayerRole,
  StoredLayerTile,
  TextLayerStyle,
} from '../engine/document/PersonalCanvasDocument.ts';
import type { SelectionRun } from '../engine/selections/PersonalCanvasSelection.ts';

/** One layer as a retouch project stores it. */
export type PersonalCanvasNode = RasterNode | TextNode | ImageNode | AdjustmentNode;

/** What all nodes store. Layers without a place of their own cover the document. */
export interface CommonNodeFields extends CanvasRect {
  id: string;
  name: string;
  rotation: number;
  opacity: number;
  blendMode?: PersonalCanvasBlendMode;
  locked: boolean;
  visible: boolean;
  mask?: PersistedSelection;
  maskEnabled?: boolean;
}

export interface RasterNode extends CommonNodeFields {
  type: 'rasterLayer';
  role: RasterLayerRole;
  sourcePath?: string;
  naturalWidth: number;
  naturalHeight: number;
  tileSize: number;
  tiles?: RepairTile[];
  carried?: CarriedPlace;
}

/** A piece of a raster layer in full size; its hash is empty when it isn't known. */
export type RepairTile = StoredLayerTile;

export interface TextNode extends CommonNodeFields, TextLayerStyle {
  type: 'text';
}

export interface ImageNode extends CommonNodeFields {
  type: 'image';
  sourcePath: string;
  naturalWidth: number;
  naturalHeight: number;
  flipX?: boolean;
  flipY?: boolean;
  perspective?: PerspectiveCorners;
}

export interface AdjustmentNode extends CommonNodeFields {
  type: 'adjustmentLayer';
  adjustments?: Partial<ImageAdjustments>;
  /** None: the whole picture is adjusted. */
  selection?: PersistedSelection;
}

/** Rectangles and ellipses are stored as two opposite corners. */
export interface PersistedSelection {
  kind: 'rectangle' | 'ellipse' | 'lasso' | 'pixels';
  points?: CanvasPoint[];
  runs?: SelectionRun[];
  feather: number;
  inverted?: boolean;
}
