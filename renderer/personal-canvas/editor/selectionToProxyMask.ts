import type { CoverageMask } from '../engine/CoverageMask.ts';
import type { PersonalCanvasDocument } from '../engine/PersonalCanvasDocument.ts';
import type { PersonalCanvasSelection } from '../engine/PersonalCanvasSelection.ts';
import { rasterizeSelection } from '../engine/rasterizeSelection.ts';
import { scaleSelection } from '../engine/selectionRegions.ts';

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
  const scaled = scaleSelection(selection, proxyWidth / width, proxyHeight / height);
  return scaled && rasterizeSelection(scaled, proxyWidth, proxyHeight);
}
