import type { Raster } from './Raster.ts';

const levels = 32;
const binOf = (red: number, green: number, blue: number): number =>
  ((red >> 3) * levels + (green >> 3)) * levels + (blue >> 3);

/** How often each colour occurs in a part of a picture. */
export class ColourModel {
  #shares = new Float32Array(levels ** 3);

  /** Each pixel counts as much as its weight says. */
  constructor({ data, channels }: Raster, weights: ArrayLike<number>) {
    let total = 1;
    for (let at = 0, pixel = 0; at < weights.length; at++, pixel += channels) {
      const weight = weights[at]!;
      if (weight === 0) continue;
      this.#shares[binOf(data[pixel]!, data[pixel + 1]!, data[pixel + 2]!)]! += weight;
      total += weight;
    }
    // similar colours count as well, along each of the three axes
    for (const step of [1, levels, levels ** 2]) {
      const own = this.#shares;
      this.#shares = own.map((share, bin) => share / 2 + ((own[bin - step] ?? 0) + (own[bin + step] ?? 0)) / 4);
    }
    for (let bin = 0; bin < this.#shares.length; bin++) this.#shares[bin]! /= total;
  }

  shareOf(red: number, green: number, blue: number): number {
    return this.#shares[binOf(red, green, blue)]!;
  }
}
