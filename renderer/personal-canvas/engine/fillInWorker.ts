/*
 * Sends one fill request to a shared pixel worker and turns its message replies into a promise.
 * Replies are matched by id, progress is passed on, and the first final reply settles the promise
 * and removes the listeners and the timer. Cancelling is only a request to the worker: the promise
 * stays pending until the worker answers.
 */
import type { SmartFillMode } from './contentAwareFill.ts';
import type { CoverageMask } from './CoverageMask.ts';
import type { PixelWorkerReply } from '../worker/PixelWorkerMessage.ts';
import { createPersonalCanvasId } from './createPersonalCanvasId.ts';
import { PersonalCanvasOperationCancelledError } from './PixelOperationHooks.ts';
import type { RasterImage } from './RasterImage.ts';

/**
 * The longest planned wait between a cancellation and its message, about one frame at 60 Hz.
 */
const cancelPollMilliseconds = 16;

export interface SmartFillRequest {
  id: string;
  source: RasterImage;
  mask: CoverageMask;
  mode: SmartFillMode;
  patchRadius?: number;
  options: { maxPixels: number; maxImageFraction: number };
}

/** Runs one smart fill in the pixel worker; the source and the mask stay usable. */
export function fillInWorker(
  worker: Worker,
  { id, source, mask, ...settings }: SmartFillRequest,
  isCancelled: () => boolean,
  onProgress?: (progress: number) => void,
): Promise<RasterImage> {
  return new Promise((resolve, reject) => {
    // Uses `poll`, which is declared further down; that works because the listeners run only after
    // the whole setup is done.
    const settle = (): void => {
      clearInterval(poll);
      worker.removeEventListener('message', receive);
      worker.removeEventListener('error', fail);
    };
    const receive = ({ data: reply }: MessageEvent<PixelWorkerReply>): void => {
      // Other requests may use the same worker, so their replies pass through here too.
      if (reply.id !== id) return;
      if (reply.type === 'progress') {
        // A progress reply without a number counts as 0 and leaves the listeners in place.
        onProgress?.(reply.progress ?? 0);
        return;
      }
      settle();
      if (reply.type === 'result' && reply.image) {
        const { width, height, data } = reply.image;
        resolve({ width, height, data: new Uint8ClampedArray(data) });
      } else {
        reject(describeFailure(reply));
      }
    };
    // An error event carries no request id, so it rejects each fill that is waiting on this
    // worker.
    const fail = (event: ErrorEvent): void => {
      settle();
      reject(event.error instanceof Error ? event.error : new Error(event.message));
    };
    const poll = setInterval(() => {
      if (!isCancelled()) return;
      // Stops the polling so that the cancel message goes out once; the listeners stay for the
      // reply.
      clearInterval(poll);
      // oxlint-disable-next-line unicorn/require-post-message-target-origin -- only windows have origins
      worker.postMessage({ id: createPersonalCanvasId('cancel'), type: 'cancel', targetId: id });
    }, cancelPollMilliseconds);

    worker.addEventListener('message', receive);
    worker.addEventListener('error', fail);
    // Copies first, because transferring a buffer detaches it and would leave the caller's image
    // and mask empty.
    const pixels = new Uint8ClampedArray(source.data).buffer;
    const coverage = new Uint8Array(mask).buffer;
    const image = { width: source.width, height: source.height, data: pixels };
    worker.postMessage({ id, type: 'smart-fill', image, mask: coverage, ...settings }, [pixels, coverage]);
  });
}

function describeFailure(reply: PixelWorkerReply): Error {
  if (reply.type === 'cancelled') return new PersonalCanvasOperationCancelledError();
  if (reply.type !== 'error') return new Error('Smart-fill worker returned an invalid result.');
  // An error loses its class on the way through a message, so its name is put back for callers
  // that tell errors apart by it.
  return Object.assign(new Error(reply.message || 'Smart fill failed.'), { name: reply.name || 'Error' });
}
