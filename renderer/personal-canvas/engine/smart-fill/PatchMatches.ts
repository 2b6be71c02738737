import { neighbourOffsets } from './SmartFillState.ts';
import { findInside, patchReach, pixelStates, type WoundLevel } from './WoundLevel.ts';

const randomTries = 4;
const pixelsAtOnce = 4096;
/** Light falls off softly around a product; a strong tint still costs more than a place of the right colour. */
const tintCost = 0.2;
const patchSide = 2 * patchReach + 1;

/** Which healthy pixel each pixel of the wound is taken from. */
export class PatchMatches {
  readonly level: WoundLevel;
  readonly sources: Int32Array;
  readonly #costs: Float64Array;
  /** What is added to the colours of each source, so that they go on from those around the wound. */
  readonly #tints: Float32Array;
  /** 1 for the pixels that patches are compared by. */
  readonly #isKnown: Uint8Array;
  readonly #patch: Int32Array;
  readonly #distanceCost: number;
  #random = 1;

  constructor(level: WoundLevel, costOfDistance: number) {
    const { width } = level.picture;
    this.level = level;
    this.sources = new Int32Array(level.states.length);
    this.#costs = new Float64Array(level.states.length);
    this.#tints = new Float32Array(level.states.length * 4);
    this.#isKnown = level.states.map((state) => (state === pixelStates.healthy ? 1 : 0));
    this.#patch = Int32Array.from(
      { length: patchSide * patchSide },
      (_, index) => (Math.floor(index / patchSide) - patchReach) * width + (index % patchSide) - patchReach,
    );
    this.#distanceCost = costOfDistance;
  }

  /** Fills the wound from its edge inwards, each pixel from the best of all places. */
  guess(): void {
    const { picture, wound, isSource } = this.level;
    const places = Int32Array.from([...isSource.keys()].filter((pixel) => isSource[pixel]));
    let open = [...wound];
    while (open.length > 0) {
      const edge = open.filter((pixel) =>
        neighbourOffsets.some(([dx, dy]) => this.#isKnown[pixel + dy * picture.width + dx]),
      );
      const ring = edge.length > 0 ? edge : open; // surrounded by nothing
      for (const pixel of ring) {
        this.#costs[pixel] = Infinity;
        for (const place of places) this.#try(pixel, place);
        this.#copyPixel(pixel);
      }
      for (const pixel of ring) this.#isKnown[pixel] = 1;
      open = open.filter((pixel) => !this.#isKnown[pixel]);
    }
  }

  /** Begins with what was found at half the size. */
  enlarge({ level: { picture: small }, sources }: PatchMatches): void {
    const { picture, wound, isSource } = this.level;
    const anySource = isSource.indexOf(1);
    for (const pixel of wound) {
      const x = (pixel % picture.width) - patchReach;
      const y = Math.floor(pixel / picture.width) - patchReach;
      const source = sources[findInside(small, x >> 1, y >> 1)]!;
      const sourceX = ((source % small.width) - patchReach) * 2 + (x & 1);
      const sourceY = (Math.floor(source / small.width) - patchReach) * 2 + (y & 1);
      this.sources[pixel] = this.#findSourceNear(findInside(picture, sourceX, sourceY)) ?? anySource;
      this.#copyPixel(pixel);
    }
    for (const pixel of wound) this.#isKnown[pixel] = 1;
  }

  /** A patch that is healthy at half the size may miss the picture's last row or column at this one. */
  #findSourceNear(pixel: number): number | undefined {
    const { picture, isSource } = this.level;
    return [0, -1, -picture.width, -picture.width - 1].map((step) => pixel + step).find((place) => isSource[place]);
  }

  /** Looks for better places, twice: beside those of the neighbours, and at random around the best so far. */
  *improve(): Generator<number> {
    const { wound } = this.level;
    for (const pixel of wound) {
      this.#costs[pixel] = Infinity;
      this.#try(pixel, this.sources[pixel]!);
    }
    for (let start = 0; start < wound.length; start += pixelsAtOnce) {
      const end = Math.min(start + pixelsAtOnce, wound.length);
      for (let index = start; index < end; index += 1) this.#improvePixel(wound[index]!, -1);
      yield end / wound.length / 2;
    }
    for (let end = wound.length; end > 0; end -= pixelsAtOnce) {
      const start = Math.max(0, end - pixelsAtOnce);
      for (let index = end - 1; index >= start; index -= 1) this.#improvePixel(wound[index]!, 1);
      yield 1 - start / wound.length / 2;
    }
  }

  #improvePixel(pixel: number, step: -1 | 1): void {
    const { picture, states } = this.level;
    const { width, height } = picture;
    for (const neighbour of [pixel + step, pixel + step * width]) {
      if (states[neighbour] === pixelStates.wounded) {
        this.#try(pixel, this.sources[neighbour]! + pixel - neighbour);
      }
    }
    let reach = Math.max(width, height) / 2;
    for (let count = 0; count < randomTries; count += 1) {
      const best = this.sources[pixel]!;
      const x = (best % width) + Math.round(this.#drawRandom() * reach);
      const y = Math.floor(best / width) + Math.round(this.#drawRandom() * reach);
      if (x >= 0 && y >= 0 && x < width && y < height) this.#try(pixel, y * width + x);
      reach /= 2;
    }
  }

  /** From -1 to 1; the same wound always heals in the same way. */
  #drawRandom(): number {
    this.#random = (Math.imul(this.#random, 1664525) + 1013904223) | 0;
    return this.#random / 2 ** 31;
  }

  /** Takes the source if its surroundings are more like the pixel's than those of the best so far. */
  #try(pixel: number, source: number): void {
    const { picture, isSource } = this.level;
    if (!isSource[source]) return;
    const { data, width } = picture;
    const patch = this.#patch;
    const isKnown = this.#isKnown;
    const limit = this.#costs[pixel]!;
    const dx = (source % width) - (pixel % width);
    const dy = Math.floor(source / width) - Math.floor(pixel / width);
    const distance = this.#distanceCost * (dx * dx + dy * dy);
    let cost = distance;
    let [count, squares, reds, greens, blues] = [0, 0, 0, 0, 0];
    for (let index = 0; index < patch.length;) {
      for (const rowEnd = index + patchSide; index < rowEnd; index += 1) {
        const offset = patch[index]!;
        if (!isKnown[pixel + offset]) continue;
        const a = (pixel + offset) * 4;
        const b = (source + offset) * 4;
        const red = data[a]! - data[b]!;
        const green = data[a + 1]! - data[b + 1]!;
        const blue = data[a + 2]! - data[b + 2]!;
        squares += red * red + green * green + blue * blue;
        reds += red;
        greens += green;
        blues += blue;
        count += 1;
      }
      // What an even tint takes away of the difference.
      const tinted = count && (reds * reds + greens * greens + blues * blues) / (count * (1 + tintCost));
      cost = distance + squares - tinted;
      if (cost >= limit) return;
    }
    this.#costs[pixel] = cost;
    this.sources[pixel] = source;
    const share = 1 / ((count || 1) * (1 + tintCost));
    this.#tints[pixel * 4] = reds * share;
    this.#tints[pixel * 4 + 1] = greens * share;
    this.#tints[pixel * 4 + 2] = blues * share;
  }

  copy(): void {
    for (const pixel of this.level.wound) this.#copyPixel(pixel);
  }

  #copyPixel(pixel: number): void {
    const { data } = this.level.picture;
    const from = this.sources[pixel]! * 4;
    for (let channel = 0; channel < 4; channel += 1) {
      data[pixel * 4 + channel] = data[from + channel]! + this.#tints[pixel * 4 + channel]!;
    }
  }

  /** Gives each pixel the mean of what all patches over it hold for it, so that they come to fit together. */
  blend(): void {
    const { picture, wound, states } = this.level;
    const { data } = picture;
    const blended = new Uint8ClampedArray(wound.length * 4);
    const sums = new Float64Array(4);
    wound.forEach((pixel, index) => {
      let total = 0;
      sums.fill(0);
      for (const offset of this.#patch) {
        const middle = pixel + offset;
        if (states[middle] !== pixelStates.wounded) continue;
        const weight = 1 / (this.#costs[middle]! + 50);
        const from = (this.sources[middle]! - offset) * 4;
        for (let channel = 0; channel < 4; channel += 1) {
          sums[channel]! += weight * (data[from + channel]! + this.#tints[middle * 4 + channel]!);
        }
        total += weight;
      }
      for (let channel = 0; channel < 4; channel += 1) blended[index * 4 + channel] = sums[channel]! / total;
    });
    wound.forEach((pixel, index) => data.set(blended.subarray(index * 4, index * 4 + 4), pixel * 4));
  }
}
