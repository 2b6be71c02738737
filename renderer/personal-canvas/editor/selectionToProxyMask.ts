/*
 * Turns a selection in document coordinates into a mask of one byte for each proxy pixel, row by
 * row.
 */
import type { CoverageMask } from '../engine/pixels/CoverageMask.ts';
import type { PersonalCanvasDocument } from '../engine/document/PersonalCanvasDocument.ts';
import type { PersonalCanvasSelection } from '../engine/selections/PersonalCanvasSelection.ts';
import { rasterizeSelection } from '../engine/selections/rasterizeSelection.ts';
import { scaleSelection } from '../engine/selections/selectionRegions.ts';

/** What a selection of the document covers of its proxy. */
export function selectionToProxyMask(
  selection: PersonalCanvasSelection | null,
  {
    width,
    height,
    proxyWidth,
    proxyHeight,
  }: Pick<PersonalCanvasDocument, 'width' | 'height' | 'proxyWidth' | 'proxyHeight'>,
): CoverageMask | null {
  // Scaling comes before rasterizing, so the mask is made at the proxy's size directly. If no
  // selection comes back, null is passed on.
  const scaled = scaleSelection(selection, proxyWidth / width, proxyHeight / height);
  return scaled && rasterizeSelection(scaled, proxyWidth, proxyHeight);
}
