/*
 * Applies colour adjustments to a copy of a raster, as far as an optional mask covers each pixel.
 * The values are completed and clamped first; exposure, brightness, temperature, tint and contrast
 * then go into one table of 256 entries per channel. Shadows, highlights, saturation and vibrance
 * need all three channels and are computed pixel by pixel, only when one of them is set. Levels
 * come last among the colour steps, and sharpening works on their result. The colour steps leave
 * alpha alone.
 */
import { clamp } from '../../../../shared/clamp.ts';
import { assertMask, type CoverageMask } from '../pixels/CoverageMask.ts';
import { defaultImageAdjustments } from './defaultImageAdjustments.ts';
import { maskedSharpen } from '../pixels/maskedFilters.ts';
import type { ImageAdjustments } from '../document/PersonalCanvasDocument.ts';
import { cloneRaster, type RasterImage } from '../pixels/RasterImage.ts';
import { roundHalfUp } from '../pixels/roundHalfUp.ts';

/**
 * The units differ: exposure is a power of two, gamma an exponent's divisor, and the black and
 * white points are channel values.
 */
const ranges: Record<keyof ImageAdjustments, [number, number]> = {
  brightness: [-100, 100],
  contrast: [-100, 100],
  saturation: [-100, 100],
  vibrance: [-100, 100],
  exposure: [-3, 3],
  temperature: [-100, 100],
  tint: [-100, 100],
  sharpness: [0, 100],
  shadows: [-100, 100],
  highlights: [-100, 100],
  blackPoint: [0, 128],
  gamma: [0.2, 3],
  whitePoint: [127, 255],
};

/** Complete values within their ranges, the black point below the white point. */
export function normalizeAdjustments(adjustments: Partial<ImageAdjustments>): ImageAdjustments {
  // A copy, since the loop writes into it and the defaults are shared.
  const normal = { ...defaultImageAdjustments };
  for (const [name, [low, high]] of Object.entries(ranges) as [keyof ImageAdjustments, [number, number]][]) {
    normal[name] = clamp(adjustments[name] ?? normal[name], low, high);
  }
  // Only these two ranges overlap. Both limits use the values from before the correction: black
  // 128 and white 127 become 126 and 129.
  const { blackPoint, whitePoint } = normal;
  return {
    ...normal,
    blackPoint: Math.min(blackPoint, whitePoint - 1),
    whitePoint: Math.max(whitePoint, blackPoint + 1),
  };
}

/** Adjusts the colours, as strongly as the mask covers each pixel. */
export function applyAdjustments(
  raster: RasterImage,
  adjustments: Partial<ImageAdjustments>,
  mask?: CoverageMask | null,
): RasterImage {
  const result = cloneRaster(raster);
  if (mask) assertMask(mask, raster.width, raster.height);
  const normal = normalizeAdjustments(adjustments);
  adjustColours(result.data, normal, mask);
  if (normal.sharpness <= 0) return result;
  // Sharpening needs a mask, so a missing one is replaced by full coverage.
  const everywhere = mask ?? new Uint8Array(raster.width * raster.height).fill(255);
  return maskedSharpen(result, everywhere, 1.5, normal.sharpness / 100);
}

/** Whether a colour's new red depends on its green and blue; otherwise each channel is a mere table. */
export const mixesChannels = ({ shadows, highlights, saturation, vibrance }: ImageAdjustments): boolean =>
  shadows !== 0 || highlights !== 0 || saturation !== 0 || vibrance !== 0;

function adjustColours(data: Uint8ClampedArray, adjustments: ImageAdjustments, mask?: CoverageMask | null): void {
  const shadows = adjustments.shadows / 100;
  const highlights = adjustments.highlights / 100;
  const saturation = 1 + adjustments.saturation / 100;
  const vibrance = adjustments.vibrance / 100;
  const isMixed = mixesChannels(adjustments);
  const applyLevels = createLevels(adjustments);
  // Levels clamp to 0..255. They may enter the tables only if no mixing follows, or the later
  // steps would lose what lies beyond that range.
  const tables = tabulateChannels(adjustments, isMixed ? undefined : applyLevels);
  if (!isMixed && !mask) return replaceValues(data, tables);
  const [reds, greens, blues] = tables;
  for (let offset = 0; offset < data.length; offset += 4) {
    const covered = mask ? mask[offset / 4]! / 255 : 1;
    if (covered === 0) continue;
    let red = reds[data[offset]!]!;
    let green = greens[data[offset + 1]!]!;
    let blue = blues[data[offset + 2]!]!;
    if (isMixed) {
      // The tables hold unrounded values that may lie outside 0..255, hence the clamp.
      const light = clamp(measureLuma(red, green, blue) / 255, 0, 1);
      // With shadows at 50 and a luma of 51, light is 0.2 and the lift is 0.5 * 96 * 0.64 = 30.72.
      const lift = shadows * 96 * (1 - light) * (1 - light) + highlights * 96 * light * light;
      red += lift;
      green += lift;
      blue += lift;
      // Measured after the lift, which has moved it. Saturation doesn't move it, as the luma
      // weights add up to 1, so vibrance below can use it again.
      const grey = measureLuma(red, green, blue);
      red = grey + (red - grey) * saturation;
      green = grey + (green - grey) * saturation;
      blue = grey + (blue - grey) * saturation;
      const chroma = clamp((Math.max(red, green, blue) - Math.min(red, green, blue)) / 255, 0, 1);
      // Pale colours gain most: at vibrance 100 a chroma of 0.2 gives a factor of 2, a chroma of 1
      // leaves the colour as it is.
      const factor = 1 + vibrance * (1 - chroma) * 1.25;
      red = applyLevels(grey + (red - grey) * factor);
      green = applyLevels(grey + (green - grey) * factor);
      blue = applyLevels(grey + (blue - grey) * factor);
    }
    data[offset] = mixIn(data[offset]!, red, covered);
    data[offset + 1] = mixIn(data[offset + 1]!, green, covered);
    data[offset + 2] = mixIn(data[offset + 2]!, blue, covered);
  }
}

/** What the loop above comes to where each channel is a mere table and all of it shows. */
function replaceValues(data: Uint8ClampedArray, tables: readonly Float64Array[]): void {
  // Rounding and clamping happen once per table entry instead of once per pixel; with full
  // coverage the original 0 drops out.
  const [reds, greens, blues] = tables.map((table) => Uint8Array.from(table, (value) => mixIn(0, value, 1)));
  for (let offset = 0; offset < data.length; offset += 4) {
    data[offset] = reds![data[offset]!]!;
    data[offset + 1] = greens![data[offset + 1]!]!;
    data[offset + 2] = blues![data[offset + 2]!]!;
  }
}

/**
 * The adjusted value is clamped before mixing, so 400 counts as 255 even where the coverage is
 * partial. At half coverage 100 and 200 give 150.
 */
const mixIn = (original: number, adjusted: number, covered: number): number =>
  roundHalfUp(original * (1 - covered) + clamp(adjusted, 0, 255) * covered);

const measureLuma = (red: number, green: number, blue: number): number => 0.2126 * red + 0.7152 * green + 0.0722 * blue;

/** What becomes of each of the 256 values of red, green and blue before the channels are mixed. */
function tabulateChannels(
  { exposure, brightness, temperature, tint, contrast }: ImageAdjustments,
  finish: (value: number) => number = (value) => value,
): [Float64Array, Float64Array, Float64Array] {
  const warmth = temperature / 100;
  const magenta = tint / 100;
  const spread = contrast * 2.55;
  // Contrast 0 gives a factor of 1, -100 gives 0 and turns everything to 128, and 100 gives 129.5,
  // close to a hard threshold.
  const factor = (259 * (spread + 255)) / Math.max(1e-6, 255 * (259 - spread));
  const tabulate = (warmer: number, pinker: number): Float64Array =>
    Float64Array.from({ length: 256 }, (_, value) =>
      finish(factor * (value * 2 ** exposure + brightness * 2.55 + warmer + pinker - 128) + 128),
    );
  // Warmth moves red and blue in opposite directions, by up to 36; tint sets green against the
  // other two.
  return [
    tabulate(36 * warmth, 13.5 * magenta),
    tabulate(2.88 * warmth, -30 * magenta),
    tabulate(-36 * warmth, 13.5 * magenta),
  ];
}

function createLevels({ blackPoint, whitePoint, gamma }: ImageAdjustments): (value: number) => number {
  // At least 1, so that the division is defined for any pair of points.
  const range = Math.max(1, whitePoint - blackPoint);
  return (value) => {
    // With black 20, white 220 and gamma 2, a value of 70 has the share 0.25 and becomes 127.5.
    // The clamp also keeps the power's base from being negative, which would give NaN.
    const share = clamp((value - blackPoint) / range, 0, 1);
    return (gamma === 1 ? share : share ** (1 / gamma)) * 255;
  };
}
