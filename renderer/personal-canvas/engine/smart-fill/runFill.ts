import { type PixelOperationHooks, stopIfCancelled } from '../pixels/PixelOperationHooks.ts';
import type { RasterImage } from '../pixels/RasterImage.ts';
import { finishFill, type SmartFillState } from './SmartFillState.ts';

/** How long a fill may hold its thread; timers are too slow to wait for one after every batch. */
const longestHold = 10;
/** A look at the clock takes about as long as a short step. */
const stepsPerLook = 16;

export const yieldToEventLoop = (): Promise<void> =>
  new Promise((resolve) => {
    setTimeout(resolve, 0);
  });

/** Takes steps until none is left, and lets other work in between. */
export async function runFill(
  state: SmartFillState,
  step: (state: SmartFillState) => boolean,
  batchSize: number,
  hooks: PixelOperationHooks,
): Promise<RasterImage> {
  hooks.onProgress?.(0);
  let heldSince = -Infinity; // the first batch always lets a cancel in, however short the fill
  while (state.queueHead < state.queueTail) {
    const batchEnd = performance.now() + longestHold; // large patches take long
    for (let count = 0; count < batchSize && step(state); count += 1) {
      if (count % stepsPerLook === 0 && performance.now() > batchEnd) break;
    }
    stopIfCancelled(hooks);
    hooks.onProgress?.(state.filledPixels / state.selectedPixels);
    if (performance.now() - heldSince < longestHold) continue;
    await yieldToEventLoop();
    heldSince = performance.now();
  }
  stopIfCancelled(hooks);
  hooks.onProgress?.(1);
  return finishFill(state);
}
