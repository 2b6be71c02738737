import type { CanvasProject } from '../../../shared/records/canvas.ts';
import { canvasViewKeyPrefixes, keep, readRecord } from '../../page/pageStorage.ts';
import type { CanvasViewport } from '../CanvasState.ts';

type StoredView = Pick<CanvasProject, 'id' | 'viewport'>;

/** Whoever only looks around changes no project. Until a view is stored with it again, this computer knows the last one. */
export const keepLastView = ({ id, viewport: stored }: StoredView, last: CanvasViewport): void =>
  keep(canvasViewKeyPrefixes.infinite + id, JSON.stringify({ stored, last }));

export function findLastView({ id, viewport: stored }: StoredView): unknown {
  const known = readRecord(canvasViewKeyPrefixes.infinite + id);
  return known && JSON.stringify(known.stored) === JSON.stringify(stored) ? known.last : stored;
}
