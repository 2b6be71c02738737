import { assertRaster, type RasterImage } from './RasterImage.ts';

/** Counts of each of the 256 values. */
export interface ImageHistogram {
  red: Uint32Array;
  green: Uint32Array;
  blue: Uint32Array;
  luminance: Uint32Array;
  maximum: number;
  /** How many pixels were counted. */
  samples: number;
}

/** Looks at an even selection of at most `maxSamples` pixels, so that it can follow every edit. */
export function computeHistogram(raster: RasterImage, maxSamples = 180_000): ImageHistogram {
  assertRaster(raster);
  const { data } = raster;
  const [red, green, blue, luminance] = [0, 1, 2, 3].map(() => new Uint32Array(256)) as [
    Uint32Array,
    Uint32Array,
    Uint32Array,
    Uint32Array,
  ];
  const stride = Math.max(1, Math.ceil(data.length / 4 / Math.max(1, maxSamples)));
  let samples = 0;
  for (let offset = 0; offset < data.length; offset += 4 * stride) {
    if (!data[offset + 3]) continue;
    samples += 1;
    const [r, g, b] = [data[offset]!, data[offset + 1]!, data[offset + 2]!];
    red[r]! += 1;
    green[g]! += 1;
    blue[b]! += 1;
    luminance[Math.round(0.2126 * r + 0.7152 * g + 0.0722 * b)]! += 1;
  }
  const maximum = Math.max(...red, ...green, ...blue, ...luminance);
  return { red, green, blue, luminance, maximum, samples };
}
