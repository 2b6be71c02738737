/*
 * Defines the messages that pass between the page and the pixel worker. A request carries an id,
 * which the replies to that job repeat, so jobs that overlap can be told apart. A cancel request
 * has an id of its own as well, but names the job to stop in targetId and gets no reply itself.
 */
import type { ImageAdjustments } from '../engine/document/PersonalCanvasDocument.ts';
import type { SmartFillMethod, SmartFillOptions } from '../engine/smart-fill/smartFill.ts';

/** A raster on its way between the threads; its buffer changes owner. */
export interface TransferredImage {
  width: number;
  height: number;
  data: ArrayBuffer;
}

/** Masks hold one byte for each pixel of the image. */
export type PixelWorkerRequest = { id: string } & (
  | {
      type: 'smart-fill';
      image: TransferredImage;
      mask: ArrayBuffer;
      mode?: SmartFillMethod;
      patchRadius?: number;
      options?: SmartFillOptions;
    }
  | {
      type: 'refine-selection';
      image: TransferredImage;
      mask: ArrayBuffer;
      radius?: number;
      strength?: number;
      smoothRadius?: number;
      contrast?: number;
    }
  | { type: 'blur' | 'sharpen'; image: TransferredImage; mask: ArrayBuffer; radius: number; strength: number }
  | { type: 'adjust'; image: TransferredImage; adjustments: ImageAdjustments; mask?: ArrayBuffer }
  | { type: 'resize'; image: TransferredImage; width: number; height: number }
  | { type: 'cancel'; targetId: string }
);

/**
 * A job can send progress several times, then ends with one of the other three.
 */
export type PixelWorkerReply = { id: string } & (
  | { type: 'progress'; progress?: number }
  | { type: 'result'; image: TransferredImage }
  | { type: 'cancelled' }
  | { type: 'error'; name: string; message: string }
);
