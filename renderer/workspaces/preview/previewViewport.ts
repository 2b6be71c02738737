import { clamp } from '../../../shared/clamp.ts';
import type { ImageDimensions } from '../../../shared/records/images.ts';

export interface Point {
  x: number;
  y: number;
}

/** How one picture of the preview is looked at. */
export interface PreviewViewState {
  /** 1: the whole picture, as large as its box allows. */
  zoom: number;
  /** In pixels, from the centre of the box. */
  pan: Point;
}

export const defaultPreviewViewport: PreviewViewState = { zoom: 1, pan: { x: 0, y: 0 } };

/** With a `point`, counted from the centre of the box, what lies under it stays there. */
export function zoomPreview(view: PreviewViewState, wantedZoom: number, point?: Point): PreviewViewState {
  const zoom = clamp(wantedZoom, 0.35, 6);
  if (zoom <= 1) return { ...defaultPreviewViewport, zoom };
  if (!point) return { ...view, zoom };
  const scale = zoom / view.zoom;
  const keep = (position: number, pan: number): number => position - (position - pan) * scale;
  return { zoom, pan: { x: keep(point.x, view.pan.x), y: keep(point.y, view.pan.y) } };
}

/** How much a picture must shrink to fit its box; null while either size is unknown. */
export function computeFitScale(box: ImageDimensions, picture: ImageDimensions, padding: number): number | null {
  if (!box.width || !box.height || !picture.width || !picture.height) return null;
  const free = (length: number): number => Math.max(1, length - 2 * padding);
  return Math.min(1, free(box.width) / picture.width, free(box.height) / picture.height);
}
