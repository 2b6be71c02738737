/*
 * Flattens a stack of equally sized rasters into a new one, and cuts a raster's alpha down by a
 * mask. Stacking starts from a transparent raster and lays the layers over it in order, so the
 * order of the inputs decides the result.
 */
import { clamp } from '../../../../shared/clamp.ts';
import { blendPixelOver } from './blendPixelOver.ts';
import { assertMask, type CoverageMask } from './CoverageMask.ts';
import type { PersonalCanvasBlendMode } from '../document/PersonalCanvasDocument.ts';
import { assertRaster, cloneRaster, createRaster, type RasterImage } from './RasterImage.ts';
import { roundHalfUp } from './roundHalfUp.ts';

export interface CompositeInput {
  image: RasterImage;
  visible?: boolean;
  opacity?: number;
  blendMode?: PersonalCanvasBlendMode;
}

/** Stacks the inputs, the first one at the bottom. */
export function compositeLayers(
  inputs: readonly CompositeInput[],
  width = inputs[0]?.image.width,
  height = inputs[0]?.image.height,
): RasterImage {
  if (!width || !height) throw new RangeError('Composite dimensions are required.');
  const result = createRaster(width, height);
  for (const { image, visible, opacity = 1, blendMode = 'normal' } of inputs) {
    // Skipped inputs are not validated, so a hidden one may have another size.
    if (visible === false || opacity <= 0) continue;
    assertRaster(image);
    if (image.width !== result.width || image.height !== result.height) {
      throw new RangeError('All composite layers must have matching dimensions.');
    }
    layOver(result.data, image.data, clamp(opacity, 0, 1), blendMode);
  }
  return result;
}

function layOver(
  base: Uint8ClampedArray,
  layer: Uint8ClampedArray,
  opacity: number,
  mode: PersonalCanvasBlendMode,
): void {
  const coversFully = opacity === 1 && mode === 'normal';
  // Reads a pixel as one number to pass over empty ones quickly; zero is zero in either byte
  // order. The view needs a byteOffset divisible by 4, otherwise the constructor throws.
  const pixels = new Uint32Array(layer.buffer, layer.byteOffset, layer.length / 4);
  for (let pixel = 0; pixel < pixels.length; pixel += 1) {
    if (pixels[pixel] === 0) continue; // as most of a layer is
    const offset = pixel * 4;
    const alpha = layer[offset + 3]!;
    if (coversFully && alpha === 255) {
      // Looks at the alpha of the next pixel and stops on the last opaque one. If pixels 5 to 8
      // are opaque, bytes 20 to 35 are copied at once and the loop goes on with pixel 9. Past the
      // end the read gives undefined, which ends the run.
      while (layer[pixel * 4 + 7] === 255) pixel += 1;
      base.set(layer.subarray(offset, pixel * 4 + 4), offset);
    } else if (alpha > 0) {
      blendPixelOver(base, offset, layer[offset]!, layer[offset + 1]!, layer[offset + 2]!, alpha * opacity, mode);
    }
  }
}

/**
 * Returns a copy in either case; the colours stay, and an alpha of 200 under a mask value of 128
 * becomes 100.
 */
export function applyMaskToAlpha(raster: RasterImage, mask: CoverageMask | null): RasterImage {
  const result = cloneRaster(raster);
  if (!mask) return result;
  assertMask(mask, raster.width, raster.height);
  for (let pixel = 0; pixel < mask.length; pixel += 1) {
    if (mask[pixel] === 255) continue;
    const offset = pixel * 4 + 3;
    result.data[offset] = roundHalfUp((result.data[offset]! * mask[pixel]!) / 255);
  }
  return result;
}
