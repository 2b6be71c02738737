import { findInside, listPixels, patchReach, pixelStates, type WoundLevel } from './WoundLevel.ts';

const guessedPlaces = 1000;
/** For the whole wound; only one with hardly anything around it is still large where its places are guessed. */
const mostGuesses = 16_000_000;
const randomTries = 4;
const pixelsAtOnce = 4096;
const patchSide = 2 * patchReach + 1;

/** For each patch that reaches into the wound, the healthy one that looks most like it; both by their middle. */
export class PatchMatches {
  readonly level: WoundLevel;
  readonly sources: Int32Array;
  readonly #targets: Int32Array;
  readonly #isTarget: Uint8Array;
  readonly #costs: Float32Array;
  /** 1 for the pixels that patches are compared by. */
  readonly #isKnown: Uint8Array;
  readonly #patch: Int32Array;
  readonly #distanceCost: number;
  #random = 1;

  /** A source costs for each pixel that it lies away, squared. */
  constructor(level: WoundLevel, distanceCost: number) {
    const { states, width, wound } = level;
    this.level = level;
    this.sources = new Int32Array(states.length).fill(level.isSource.indexOf(1));
    this.#costs = new Float32Array(states.length);
    this.#isKnown = states.map((state) => (state === pixelStates.healthy ? 1 : 0));
    this.#patch = Int32Array.from(
      { length: patchSide * patchSide },
      (_, index) => (Math.floor(index / patchSide) - patchReach) * width + (index % patchSide) - patchReach,
    );
    this.#isTarget = new Uint8Array(states.length);
    for (const pixel of wound) {
      for (const offset of this.#patch) {
        if (states[pixel + offset] !== pixelStates.missing) this.#isTarget[pixel + offset] = 1;
      }
    }
    this.#targets = listPixels(this.#isTarget, 1);
    this.#distanceCost = distanceCost;
  }

  /** Fills the wound from its edge inwards, each pixel from the best of some places all around. */
  guess(): void {
    const { colours, width, wound, isSource } = this.level;
    const places = listPixels(isSource, 1);
    const step = Math.ceil(places.length / Math.min(guessedPlaces, mostGuesses / wound.length));
    const drawn = places.filter((_, index) => index % step === 0);
    const around = [-width - 1, -width, 1 - width, -1, 1, width - 1, width, width + 1];
    let [likely] = drawn;
    let open = [...wound];
    while (open.length > 0) {
      const edge = open.filter((pixel) => around.some((offset) => this.#isKnown[pixel + offset]));
      const ring = edge.length > 0 ? edge : open; // surrounded by nothing
      for (const pixel of ring) {
        this.#costs[pixel] = Infinity;
        this.#try(pixel, likely!); // leaves most of the others after a few comparisons
        for (const place of drawn) this.#try(pixel, place);
        likely = this.sources[pixel]!;
        const shown = likely * 4;
        colours.copyWithin(pixel * 4, shown, shown + 4);
      }
      for (const pixel of ring) this.#isKnown[pixel] = 1;
      open = open.filter((pixel) => !this.#isKnown[pixel]);
    }
  }

  /** Begins with what was found at half the size. */
  enlarge({ level: small, sources }: PatchMatches): void {
    const { level } = this;
    for (const target of this.#targets) {
      const x = (target % level.width) - patchReach;
      const y = Math.floor(target / level.width) - patchReach;
      const smaller = findInside(small, x >> 1, y >> 1);
      const source = sources[smaller]!;
      const sourceX = 2 * ((source % small.width) - patchReach) + (x & 1);
      const sourceY = 2 * (Math.floor(source / small.width) - patchReach) + (y & 1);
      this.sources[target] = this.#findSourceNear(findInside(level, sourceX, sourceY)) ?? this.sources[target]!;
      if (level.states[target] !== pixelStates.wounded) continue;
      level.colours.set(small.colours.subarray(smaller * 4, smaller * 4 + 4), target * 4);
      this.#isKnown[target] = 1;
    }
  }

  /** A patch that is healthy at half the size may miss the picture's last row or column at this one. */
  #findSourceNear(pixel: number): number | undefined {
    const { width, isSource } = this.level;
    return [0, -1, -width, -width - 1].map((step) => pixel + step).find((place) => isSource[place]);
  }

  /** Looks for better places, twice: beside those of the neighbours, and at random around the best so far. */
  *improve(): Generator<number> {
    const targets = this.#targets;
    for (const target of targets) {
      this.#costs[target] = Infinity;
      this.#try(target, this.sources[target]!);
    }
    for (let start = 0; start < targets.length; start += pixelsAtOnce) {
      const end = Math.min(start + pixelsAtOnce, targets.length);
      for (let index = start; index < end; index += 1) this.#improveTarget(targets[index]!, -1);
      yield end / targets.length / 2;
    }
    for (let end = targets.length; end > 0; end -= pixelsAtOnce) {
      const start = Math.max(0, end - pixelsAtOnce);
      for (let index = end - 1; index >= start; index -= 1) this.#improveTarget(targets[index]!, 1);
      yield 1 - start / targets.length / 2;
    }
  }

  #improveTarget(target: number, step: -1 | 1): void {
    const { width, height } = this.level;
    for (const neighbour of [target + step, target + step * width]) {
      if (this.#isTarget[neighbour]) this.#try(target, this.sources[neighbour]! + target - neighbour);
    }
    let reach = Math.max(width, height) / 2;
    for (let count = 0; count < randomTries; count += 1) {
      const best = this.sources[target]!;
      const x = (best % width) + Math.round(this.#drawRandom() * reach);
      const y = Math.floor(best / width) + Math.round(this.#drawRandom() * reach);
      if (x >= 0 && y >= 0 && x < width && y < height) this.#try(target, y * width + x);
      reach /= 3;
    }
  }

  /** Gives each pixel of the wound the mean of what the patches over it show there. */
  blend(): void {
    const { colours, wound } = this.level;
    for (const pixel of wound) {
      let [count, red, green, blue, alpha] = [0, 0, 0, 0, 0];
      for (const offset of this.#patch) {
        const target = pixel - offset;
        if (!this.#isTarget[target]) continue;
        const shown = (this.sources[target]! + offset) * 4;
        count += 1;
        red += colours[shown]!;
        green += colours[shown + 1]!;
        blue += colours[shown + 2]!;
        alpha += colours[shown + 3]!;
      }
      colours[pixel * 4] = red / count;
      colours[pixel * 4 + 1] = green / count;
      colours[pixel * 4 + 2] = blue / count;
      colours[pixel * 4 + 3] = alpha / count;
    }
  }

  /** From -1 to 1; the same wound always heals in the same way. */
  #drawRandom(): number {
    this.#random = (Math.imul(this.#random, 1664525) + 1013904223) | 0;
    return this.#random / 2 ** 31;
  }

  /** Takes the source if it looks more like the target than the best so far. */
  #try(target: number, source: number): void {
    const { colours, width, isSource } = this.level;
    if (!isSource[source]) return;
    const patch = this.#patch;
    const isKnown = this.#isKnown;
    const limit = this.#costs[target]!;
    const dx = (source % width) - (target % width);
    const dy = Math.floor(source / width) - Math.floor(target / width);
    let cost = this.#distanceCost * (dx * dx + dy * dy);
    for (let index = 0; index < patch.length && cost < limit;) {
      for (const rowEnd = index + patchSide; index < rowEnd; index += 1) {
        const offset = patch[index]!;
        if (!isKnown[target + offset]) continue;
        const a = (target + offset) * 4;
        const b = (source + offset) * 4;
        const red = colours[a]! - colours[b]!;
        const green = colours[a + 1]! - colours[b + 1]!;
        const blue = colours[a + 2]! - colours[b + 2]!;
        cost += red * red + green * green + blue * blue;
      }
    }
    if (cost >= limit) return;
    this.#costs[target] = cost;
    this.sources[target] = source;
  }
}
