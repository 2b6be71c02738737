import type { CanvasRect } from '../../engine/document/PersonalCanvasDocument.ts';
import type { PersonalCanvasOverlayImage } from '../editorProps.ts';

export const maxRegionAnnotations = 8;
export const maxAnnotationLength = 300;

/** What the user asks of one region of the picture; its number is its place in the list. */
export interface RegionAnnotation {
  id: string;
  text: string;
  /** In whole document pixels. */
  rect: CanvasRect;
  /** Applies to this region only. */
  referenceImage?: PersonalCanvasOverlayImage;
}
