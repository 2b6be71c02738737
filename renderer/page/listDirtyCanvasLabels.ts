/*
 * Lists display labels of the canvases flagged dirty, personal before infinite.
 */
import type { AppState } from './AppState.ts';

export function listDirtyCanvasLabels({ canvasDirty }: Pick<AppState, 'canvasDirty'>): string[] {
  return [...(canvasDirty.personal ? ['AI修图'] : []), ...(canvasDirty.infinite ? ['无限画布'] : [])];
}
