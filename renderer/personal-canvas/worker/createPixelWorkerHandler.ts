/*
 * Turns one request message into a pixel operation and sends the outcome back through the reply
 * callback. The raw buffer is unpacked into a raster, handed to the engine function that fits the
 * request type, and packed again for transfer. Failures become messages too, so the promise of a
 * failed job does not reject for that reason. Cancellation runs through a set of ids that the
 * calls of one handler share.
 */
import { applyAdjustments } from '../engine/adjustments/applyAdjustments.ts';
import type { CoverageMask } from '../engine/pixels/CoverageMask.ts';
import { maskedBlur, maskedSharpen } from '../engine/pixels/maskedFilters.ts';
import {
  PersonalCanvasOperationCancelledError,
  type PixelOperationHooks,
  stopIfCancelled,
} from '../engine/pixels/PixelOperationHooks.ts';
import { createRaster, type RasterImage } from '../engine/pixels/RasterImage.ts';
import { refineSelectionEdge } from '../engine/selections/refineSelectionEdge.ts';
import { resizeRasterBilinear } from '../engine/pixels/resizeRasterBilinear.ts';
import { smartFill } from '../engine/smart-fill/smartFill.ts';
import type { PixelWorkerReply, PixelWorkerRequest, TransferredImage } from './PixelWorkerMessage.ts';

type PixelJob = Exclude<PixelWorkerRequest, { type: 'cancel' }>;

/** Runs the requests of the page; a job that pauses lets later messages in. */
export function createPixelWorkerHandler(
  reply: (message: PixelWorkerReply, transfer: ArrayBuffer[]) => void,
): (request: PixelWorkerRequest) => Promise<void> {
  // A cancel message only adds its target here. The job itself notices when it next asks
  // isCancelled, so it must yield to the event loop for the message to arrive in time.
  const cancelledIds = new Set<string>();
  return async (request) => {
    if (request.type === 'cancel') {
      cancelledIds.add(request.targetId);
      return;
    }
    const { id } = request;
    const hooks = {
      isCancelled: () => cancelledIds.has(id),
      onProgress: (progress: number) => reply({ id, type: 'progress', progress }, []),
    };
    try {
      const image = packImage(await runJob(request, hooks));
      // The buffer is listed for transfer and belongs to the receiver afterwards, so nothing may
      // read the image after this.
      reply({ id, type: 'result', image }, [image.data]);
    } catch (caught) {
      // Anything can be thrown, so a value that is no Error is wrapped to give it a name and a
      // message.
      const { name, message } = caught instanceof Error ? caught : new Error(String(caught));
      const isCancelled = caught instanceof PersonalCanvasOperationCancelledError;
      reply(isCancelled ? { id, type: 'cancelled' } : { id, type: 'error', name, message }, []);
    } finally {
      // Runs on each outcome. An id left in the set would cancel a later job that used it again.
      cancelledIds.delete(id);
    }
  };
}

async function runJob(job: PixelJob, hooks: Required<PixelOperationHooks>): Promise<RasterImage> {
  const image = unpackImage(job.image);
  if (job.type === 'smart-fill') {
    const { patchRadius } = job;
    // The hooks are spread last, so no field of the options can replace them.
    return smartFill(image, new Uint8Array(job.mask), job.mode, { ...job.options, patchRadius, ...hooks });
  }
  if (job.type === 'refine-selection') {
    const { radius, strength, smoothRadius, contrast } = job;
    const options = { radius, strength, smoothRadius, contrast, ...hooks };
    return showMask(refineSelectionEdge(image, new Uint8Array(job.mask), options), image);
  }
  // The short jobs get no hooks, so this is their one chance to stop, and progress jumps straight
  // to 1 when they are done.
  stopIfCancelled(hooks);
  const result = runShortJob(job, image);
  hooks.onProgress(1);
  return result;
}

function runShortJob(
  job: Exclude<PixelJob, { type: 'smart-fill' | 'refine-selection' }>,
  image: RasterImage,
): RasterImage {
  switch (job.type) {
    case 'blur':
      return maskedBlur(image, new Uint8Array(job.mask), job.radius, job.strength);
    case 'sharpen':
      return maskedSharpen(image, new Uint8Array(job.mask), job.radius, job.strength);
    case 'adjust':
      return applyAdjustments(image, job.adjustments, job.mask && new Uint8Array(job.mask));
    case 'resize':
    default:
      return resizeRasterBilinear(image, job.width, job.height);
  }
}

function unpackImage({ width, height, data }: TransferredImage): RasterImage {
  // Four bytes for each pixel: 10 by 5 needs exactly 200. The error reaches the page as an error
  // reply.
  if (data.byteLength !== width * height * 4) {
    throw new RangeError('Worker raster payload has an invalid byte length.');
  }
  return createRaster(width, height, new Uint8ClampedArray(data));
}

function packImage({ width, height, data }: RasterImage): TransferredImage {
  const { buffer } = data;
  // A view on part of a larger buffer would transfer the whole of it, so such data is copied into
  // a buffer of its exact size first. The same goes for a buffer that is no plain ArrayBuffer.
  const fillsBuffer = buffer instanceof ArrayBuffer && buffer.byteLength === data.byteLength;
  return { width, height, data: fillsBuffer ? buffer : new Uint8ClampedArray(data).buffer };
}

/** A mask travels as a grey picture. */
function showMask(mask: CoverageMask, { width, height }: RasterImage): RasterImage {
  // Pixel 2 with coverage 128 fills bytes 8 to 10 with 128 and sets byte 11, its alpha, to 255.
  const picture = createRaster(width, height);
  mask.forEach((value, pixel) => {
    picture.data.fill(value, pixel * 4, pixel * 4 + 3);
    picture.data[pixel * 4 + 3] = 255;
  });
  return picture;
}
