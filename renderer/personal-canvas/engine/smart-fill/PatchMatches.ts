import { neighbourOffsets } from './SmartFillState.ts';
import { findInside, listFour, patchReach, pixelStates, type WoundLevel } from './WoundLevel.ts';

const guessedPlaces = 200;
const randomTries = 4;
const pixelsAtOnce = 4096;
/** Light falls off softly around a product; a strong tint still costs more than a place of the right colour. */
const tintCost = 0.2;
const patchSide = 2 * patchReach + 1;

/** Which healthy pixel each pixel of the wound is taken from. */
export class PatchMatches {
  readonly level: WoundLevel;
  readonly sources: Int32Array;
  readonly #costs: Float32Array;
  /** 1 for the pixels that patches are compared by. */
  readonly #isKnown: Uint8Array;
  readonly #patch: Int32Array;
  readonly #distanceCost: number;
  #random = 1;

  /** A source costs for each pixel that it lies away, squared. */
  constructor(level: WoundLevel, distanceCost: number) {
    const { states, width } = level;
    this.level = level;
    this.sources = new Int32Array(states.length);
    this.#costs = new Float32Array(states.length);
    this.#isKnown = states.map((state) => (state === pixelStates.healthy ? 1 : 0));
    this.#patch = Int32Array.from(
      { length: patchSide * patchSide },
      (_, index) => (Math.floor(index / patchSide) - patchReach) * width + (index % patchSide) - patchReach,
    );
    this.#distanceCost = distanceCost;
  }

  /** Fills the wound from its edge inwards, each pixel from the best of some places all around. */
  guess(): void {
    const { width, wound, isSource } = this.level;
    const places = [...isSource.keys()].filter((pixel) => isSource[pixel]);
    const step = Math.ceil(places.length / guessedPlaces);
    const drawn = places.filter((_, index) => index % step === 0);
    let open = [...wound];
    while (open.length > 0) {
      const edge = open.filter((pixel) => neighbourOffsets.some(([dx, dy]) => this.#isKnown[pixel + dy * width + dx]));
      const ring = edge.length > 0 ? edge : open; // surrounded by nothing
      for (const pixel of ring) {
        this.#costs[pixel] = Infinity;
        for (const place of drawn) this.#try(pixel, place);
        this.#copyPixel(pixel);
      }
      for (const pixel of ring) this.#isKnown[pixel] = 1;
      open = open.filter((pixel) => !this.#isKnown[pixel]);
    }
  }

  /** Begins with what was found at half the size: the same places, in the light that the wound has there. */
  enlarge({ level: small, sources }: PatchMatches): void {
    const { level } = this;
    const { colours, states } = level;
    const listLarge = (pixel: number): number[] => {
      const x = (pixel % small.width) - patchReach;
      const y = Math.floor(pixel / small.width) - patchReach;
      return listFour(level, findInside(level, 2 * x, 2 * y));
    };
    const anySource = level.isSource.indexOf(1);
    for (const pixel of small.wound) {
      const places = listLarge(sources[pixel]!);
      const four = listLarge(pixel);
      const wounded = four.filter((place) => states[place] === pixelStates.wounded);
      for (const place of wounded) {
        this.sources[place] = this.#findSourceNear(places[four.indexOf(place)]!) ?? anySource;
        this.#copyPixel(place);
        this.#isKnown[place] = 1;
      }
      const present = four.filter((place) => states[place] !== pixelStates.missing);
      for (let channel = 0; channel < 4; channel += 1) {
        const sum = present.reduce((total, place) => total + colours[place * 4 + channel]!, 0);
        const light = small.colours[pixel * 4 + channel]! - sum / present.length;
        for (const place of wounded) colours[place * 4 + channel]! += light;
      }
    }
  }

  /** A patch that is healthy at half the size may miss the picture's last row or column at this one. */
  #findSourceNear(pixel: number): number | undefined {
    const { width, isSource } = this.level;
    return [0, -1, -width, -width - 1].map((step) => pixel + step).find((place) => isSource[place]);
  }

  #copyPixel(pixel: number): void {
    const from = this.sources[pixel]! * 4;
    this.level.colours.copyWithin(pixel * 4, from, from + 4);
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
    const { width, height, states } = this.level;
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
    const { colours, width, isSource } = this.level;
    if (!isSource[source]) return;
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
        const red = colours[a]! - colours[b]!;
        const green = colours[a + 1]! - colours[b + 1]!;
        const blue = colours[a + 2]! - colours[b + 2]!;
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
  }
}
