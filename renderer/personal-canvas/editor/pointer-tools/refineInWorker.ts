/*
 * Sends a picture and its mask to the pixel worker and turns the picture that comes back into a
 * mask as long as the one sent. An error reported by the worker, or an answer of another type, is
 * thrown to the caller.
 */
import { askPixelWorker, copyForWorker } from '../../engine/askPixelWorker.ts';
import type { CoverageMask } from '../../engine/pixels/CoverageMask.ts';
import { createPersonalCanvasId } from '../../engine/document/createPersonalCanvasId.ts';
import type { RasterImage } from '../../engine/pixels/RasterImage.ts';
import type { RefineOptions } from '../../engine/selections/refineSelectionEdge.ts';

/** Refines the edge of a mask in the pixel worker, without holding up the page. */
export async function refineInWorker(
  worker: Worker,
  picture: RasterImage,
  mask: CoverageMask,
  { onProgress, radius, strength, smoothRadius, contrast }: RefineOptions,
): Promise<CoverageMask> {
  // The mask is copied into a buffer of its own, so the request does not share the caller's.
  const request = {
    id: createPersonalCanvasId('refine-selection'),
    type: 'refine-selection' as const,
    image: copyForWorker(picture),
    mask: new Uint8Array(mask).buffer,
    radius,
    strength,
    smoothRadius,
    contrast,
  };
  const answer = await askPixelWorker(worker, request, onProgress);
  if (answer.type === 'error') throw new Error(answer.message);
  if (answer.type !== 'result') throw new Error('选区边缘优化没有返回有效蒙版。');
  const pixels = new Uint8Array(answer.image.data); // the mask comes as a grey picture
  // Red stands for the grey value: mask entry 5 is read from byte 20.
  return new Uint8Array(mask.length).map((_, pixel) => pixels[pixel * 4]!);
}
