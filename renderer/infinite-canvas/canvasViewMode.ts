/*
 * Reads and writes the canvas view mode in localStorage; a missing or unknown value reads as
 * workflow.
 */
import type { StageState } from './CanvasState.ts';

const key = 'lensmora.infiniteCanvasViewMode';

export const readCanvasViewMode = (): StageState['canvasViewMode'] =>
  localStorage.getItem(key) === 'production' ? 'production' : 'workflow';

export const storeCanvasViewMode = (mode: StageState['canvasViewMode']): void => localStorage.setItem(key, mode);
