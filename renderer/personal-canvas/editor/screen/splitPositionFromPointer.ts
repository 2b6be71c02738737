import { clamp } from '../../../../shared/clamp.ts';

/** Where the pointer divides the artboard, as a fraction of its width. */
export const splitPositionFromPointer = (pointerX: number, left: number, width: number): number =>
  width > 0 ? clamp((pointerX - left) / width, 0.02, 0.98) : 0.5;
