import type { SmartFillMethod } from '../smart-fill/smartFill.ts';
import type { CoverageMask } from '../pixels/CoverageMask.ts';
import type { CanvasPoint, CanvasRect } from '../document/PersonalCanvasDocument.ts';
import type { RasterImage } from '../pixels/RasterImage.ts';
import type { StrokeTool } from './strokeEffects.ts';
import type { BrushOptions } from './strokeMask.ts';

/** All lengths are in proxy pixels. */
export interface StrokeOptions extends BrushOptions {
  tool: StrokeTool;
  /** What the effect is computed from on the proxy; without it, what lies below the stroke in the document it ends in. */
  source?: RasterImage;
  /** Limits the stroke. */
  selectionMask?: CoverageMask | null;
  /** The point that the clone stamp copies to the stroke's first point. */
  sampleAnchor?: CanvasPoint;
  radius?: number;
  strength?: number;
  smartFillMode?: SmartFillMethod;
  patchRadius?: number;
  /** Allows to paint it while a fill is under way; whoever ends it waits for that one. */
  canWait?: boolean;
}

/** A stroke while the pointer draws it: only its coverage of the proxy is painted. */
export interface ActiveStroke {
  layerId: string;
  points: CanvasPoint[];
  options: StrokeOptions;
  mask: CoverageMask;
  dirtyRect: CanvasRect | null;
}
