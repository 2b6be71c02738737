import type { PersonalCanvasSelection } from '../selections/PersonalCanvasSelection.ts';

/** What the retouch editor edits: a stack of layers over one picture, in the picture's own pixels. */
export interface PersonalCanvasDocument {
  projectId: string;
  width: number;
  height: number;
  proxyWidth: number;
  proxyHeight: number;
  /** The bottom layer comes first. */
  layers: PersonalCanvasLayer[];
  /** Empty only when no layer is left. */
  activeLayerId: string;
  selection: PersonalCanvasSelection | null;
  /** Null means the whole picture. */
  cropRect: CanvasRect | null;
  source: PersonalCanvasDocumentSource | null;
  revision: number;
}

/** Where the picture came from; the engine only carries it along. */
export interface PersonalCanvasDocumentSource {
  infiniteProjectId?: string;
  nodeId?: string;
  runId?: string;
  stepId?: string;
  outputIndex?: number;
  originalPath?: string;
  provider?: string;
  model?: string;
  graphRevision?: number;
}

export type PersonalCanvasLayer = RasterLayer | TextLayer | ImageLayer | AdjustmentLayer;

interface LayerBase {
  id: string;
  name: string;
  visible: boolean;
  opacity: number;
  blendMode?: PersonalCanvasBlendMode;
  locked: boolean;
  mask?: PersonalCanvasSelection | null;
  maskEnabled?: boolean;
  createdAt: number;
}

/** Its pixels live in the raster engine, under the layer's id. */
export interface RasterLayer extends LayerBase {
  kind: 'raster';
  role: RasterLayerRole;
  /** Where the picture that it was painted on has taken it. */
  carried?: CarriedPlace;
  imagePath?: string;
  tilePaths?: string[];
  tiles?: StoredLayerTile[];
}

/** The corners of a picture when it was painted on, and now. */
export interface CarriedPlace {
  from: PerspectiveCorners;
  to: PerspectiveCorners;
}

export type RasterLayerRole = 'original' | 'repair' | 'merged';

export interface StoredLayerTile extends CanvasRect {
  imagePath: string;
  contentHash: string;
}

/** A rectangle that is turned about its own top left corner, clockwise, in degrees. */
export interface LayerBox extends CanvasRect {
  rotation: number;
}

export interface TextLayer extends LayerBase, LayerBox, TextLayerStyle {
  kind: 'text';
  role: 'text';
}

export interface TextLayerStyle {
  text: string;
  fontFamily: string;
  fontSize: number;
  fontStyle: 'bold' | 'normal';
  align: 'left' | 'center' | 'right';
  fill: string;
  stroke: string;
  strokeWidth: number;
  shadowColor: string;
  shadowBlur: number;
}

export interface ImageLayer extends LayerBase, LayerBox {
  kind: 'image';
  role: 'overlay';
  flipX: boolean;
  flipY: boolean;
  sourcePath: string;
  naturalWidth: number;
  naturalHeight: number;
  /** Where the picture's corners land; takes the place of the turned box. */
  perspective?: PerspectiveCorners;
}

export interface PerspectiveCorners {
  topLeft: CanvasPoint;
  topRight: CanvasPoint;
  bottomRight: CanvasPoint;
  bottomLeft: CanvasPoint;
}

/** Changes the picture below it: "local" within its selection, "global" everywhere. */
export interface AdjustmentLayer extends LayerBase {
  kind: 'adjustment';
  role: 'global' | 'local';
  adjustments: ImageAdjustments;
  selection: PersonalCanvasSelection | null;
}

export interface ImageAdjustments {
  brightness: number;
  contrast: number;
  saturation: number;
  vibrance: number;
  exposure: number;
  temperature: number;
  tint: number;
  sharpness: number;
  shadows: number;
  highlights: number;
  blackPoint: number;
  gamma: number;
  whitePoint: number;
}

export type PersonalCanvasBlendMode =
  | 'normal'
  | 'multiply'
  | 'screen'
  | 'overlay'
  | 'hard-light'
  | 'soft-light'
  | 'darken'
  | 'lighten'
  | 'difference';

export interface CanvasPoint {
  x: number;
  y: number;
}

export interface CanvasSize {
  width: number;
  height: number;
}

export interface CanvasRect extends CanvasPoint, CanvasSize {}
