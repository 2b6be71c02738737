import type { Raster } from './Raster.ts';

const levels = 32;
const rarest = 2e-5;

/** How much more the colour of each pixel occurs in one part of a picture than in another, as a logarithm. */
export function compareColours(picture: Raster, part: ArrayLike<number>, other: ArrayLike<number>): Float32Array {
  const [here, there] = [countColours(picture, part), countColours(picture, other)];
  return Float32Array.from({ length: picture.width * picture.height }, (_, at) => {
    const bin = binAt(picture, at);
    return Math.log((here[bin]! + rarest) / (there[bin]! + rarest));
  });
}

/** How often each colour occurs. Each pixel counts as much as its weight says. */
function countColours(picture: Raster, weights: ArrayLike<number>): Float32Array {
  let shares = new Float32Array(levels ** 3);
  let total = 1;
  for (let at = 0; at < weights.length; at++) {
    const weight = weights[at]!;
    if (weight === 0) continue;
    shares[binAt(picture, at)]! += weight;
    total += weight;
  }
  // similar colours count as well, along each of the three axes
  for (const step of [1, levels, levels ** 2]) {
    const own = shares;
    shares = own.map((share, bin) => share / 2 + ((own[bin - step] ?? 0) + (own[bin + step] ?? 0)) / 4);
  }
  return shares.map((share) => share / total);
}

function binAt({ data, channels }: Raster, at: number): number {
  const [red, green, blue] = [data[at * channels]!, data[at * channels + 1]!, data[at * channels + 2]!];
  return ((red >> 3) * levels + (green >> 3)) * levels + (blue >> 3);
}
