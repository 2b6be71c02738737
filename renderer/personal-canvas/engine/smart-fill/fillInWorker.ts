/*
 * Sends one fill to a pixel worker and waits for the answer, while a timer asks the caller's
 * cancel check and passes a cancel on as a message of its own. An answer without a picture becomes
 * a thrown error, so the caller gets either a whole raster or a failure.
 */
import { askPixelWorker, copyForWorker, type PixelWorkerAnswer } from '../askPixelWorker.ts';
import type { CoverageMask } from '../pixels/CoverageMask.ts';
import { createPersonalCanvasId } from '../document/createPersonalCanvasId.ts';
import { PersonalCanvasOperationCancelledError } from '../pixels/PixelOperationHooks.ts';
import type { RasterImage } from '../pixels/RasterImage.ts';
import type { SmartFillMethod } from './smartFill.ts';

const cancelPollMilliseconds = 16;

interface SmartFillRequest {
  id: string;
  source: RasterImage;
  mask: CoverageMask;
  mode: SmartFillMethod;
  patchRadius?: number;
  options: { maxPixels: number; maxImageFraction: number; sampleRadius?: number };
}

/** Runs one smart fill in the pixel worker; the source and the mask stay usable. */
export async function fillInWorker(
  worker: Worker,
  { id, source, mask, ...settings }: SmartFillRequest,
  isCancelled: () => boolean,
  onProgress?: (progress: number) => void,
): Promise<RasterImage> {
  // A function can't be posted to a worker, so the check is polled here. The interval ends itself
  // before posting, so that one fill sends at most one cancel.
  const poll = setInterval(() => {
    if (!isCancelled()) return;
    clearInterval(poll);
    // oxlint-disable-next-line unicorn/require-post-message-target-origin -- only windows have origins
    worker.postMessage({ id: createPersonalCanvasId('cancel'), type: 'cancel', targetId: id });
  }, cancelPollMilliseconds);
  try {
    const request = { id, image: copyForWorker(source), mask: new Uint8Array(mask).buffer, ...settings };
    const answer = await askPixelWorker(worker, { ...request, type: 'smart-fill' }, onProgress);
    if (answer.type !== 'result' || !answer.image) throw describeFailure(answer);
    return { ...answer.image, data: new Uint8ClampedArray(answer.image.data) };
  } finally {
    // Needed after failures too, or the poll would run on and could send a cancel for a fill that
    // has ended.
    clearInterval(poll);
  }
}

function describeFailure(answer: PixelWorkerAnswer): Error {
  if (answer.type === 'cancelled') return new PersonalCanvasOperationCancelledError();
  if (answer.type !== 'error') return new Error('Smart-fill worker returned an invalid result.');
  // The worker's error name is kept, so that callers can still tell failures apart by it.
  return Object.assign(new Error(answer.message || 'Smart fill failed.'), { name: answer.name || 'Error' });
}
