/*
 * Turns the message exchange with a pixel worker into a promise for each request. Replies are
 * matched by id, so several requests can share one worker; progress is passed on, and the first
 * other reply settles the promise and removes both listeners.
 */
import type { PixelWorkerReply, PixelWorkerRequest, TransferredImage } from '../worker/PixelWorkerMessage.ts';
import type { RasterImage } from './pixels/RasterImage.ts';

export type PixelWorkerAnswer = Exclude<PixelWorkerReply, { type: 'progress' }>;

/** Sends one request, and waits for the answer with its id; the request's pixels and mask change owner. */
export function askPixelWorker(
  worker: Worker,
  request: Extract<PixelWorkerRequest, { image: TransferredImage; mask: ArrayBuffer }>,
  onProgress?: (progress: number) => void,
): Promise<PixelWorkerAnswer> {
  return new Promise((resolve, reject) => {
    const settle = (): void => {
      worker.removeEventListener('message', receive);
      worker.removeEventListener('error', fail);
    };
    const receive = ({ data: reply }: MessageEvent<PixelWorkerReply>): void => {
      if (reply.id !== request.id) return;
      if (reply.type === 'progress') {
        onProgress?.(reply.progress ?? 0);
        return;
      }
      settle();
      resolve(reply);
    };
    // An error event carries no id, so it rejects every request that is still waiting on this
    // worker.
    const fail = (event: ErrorEvent): void => {
      settle();
      reject(event.error instanceof Error ? event.error : new Error(event.message));
    };
    worker.addEventListener('message', receive);
    worker.addEventListener('error', fail);
    // The transfer detaches both buffers, so whoever still needs the pixels has to copy them
    // beforehand.
    worker.postMessage(request, [request.image.data, request.mask]);
  });
}

/** A copy that can be given away. */
export const copyForWorker = ({ width, height, data }: RasterImage): TransferredImage => ({
  width,
  height,
  data: new Uint8ClampedArray(data).buffer,
});
