/*
 * Measures a picture and makes its preview through a codec that can be exchanged, and turns
 * failures into a message of the caller's choice.
 */
import type { ImageDimensions } from '../../shared/records/images.ts';
import { createPreviewDataUrl, readImageSize } from '../../shared/node/imageCodec.ts';

interface InspectedImage {
  dimensions: ImageDimensions;
  previewDataUrl: string;
}

/** Decodes a picture whole; fails when that is impossible. */
export interface ImageCodec {
  inspect(bytes: Uint8Array): Promise<InspectedImage> | InspectedImage;
}

const previewWidth = 720;

export const nativeImageCodec: ImageCodec = {
  inspect: async (bytes) => {
    const dimensions = await readImageSize(bytes);
    // Never wider than the picture: one of 500 pixels gets a preview of 500, one of 2000 gets 720.
    const previewDataUrl = await createPreviewDataUrl(bytes, Math.min(previewWidth, dimensions.width));
    return { dimensions, previewDataUrl };
  },
};

/** Fails with `message` when the picture can't be decoded. */
export async function inspectImage(codec: ImageCodec, bytes: Uint8Array, message: string): Promise<InspectedImage> {
  try {
    // Without `await` here, a rejected promise would slip past the `catch`.
    return await codec.inspect(bytes);
  } catch (cause) {
    throw new Error(message, { cause });
  }
}
