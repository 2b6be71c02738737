import { assembleWasm } from './assembleWasm.ts';
import type { SmartFillState } from './SmartFillState.ts';

type Compare = (target: number, source: number, highestSum: number) => number;

/** The fourth byte of a pixel: its highest bit says that it may be copied from, the next that its colour is known. */
const pixelStates = { toFill: 0, filled: 0b0100_0000, original: 0b1100_0000 };
/** How much red, green and blue count, of a hundred; for two pixels. */
const weights = [30, 59, 11, 0, 30, 59, 11, 0];
/** Where things begin in the memory. */
const [weightsAt, lastColumnsAt, countsAt, pixelsAt] = [0, 16, 32, 48];

/**
 * How different the surroundings of two pixels look. Most of a texture fill's time goes into this, so the processor
 * takes four pairs at once, in a copy of the picture with a margin around it.
 */
export class PatchComparison {
  readonly #state: SmartFillState;
  readonly #radius: number;
  readonly #pixels: Uint8Array;
  readonly #counts: Int32Array;
  readonly #compare: Compare;
  /** Around the pixel that is being filled. */
  #knownCount = 0;

  /** Fails where WebAssembly is forbidden. */
  constructor(state: SmartFillState, radius: number) {
    const { width, height } = state.image;
    const rowLength = width + radius;
    const byteLength = pixelsAt + ((height + 2 * radius) * rowLength + radius + 4) * 4;
    const memory = new WebAssembly.Memory({ initial: Math.ceil(byteLength / 65_536) });
    const module = new WebAssembly.Module(writeComparison(radius, rowLength));
    this.#compare = new WebAssembly.Instance(module, { '': { '': memory } }).exports[''] as Compare;
    this.#state = state;
    this.#radius = radius;
    this.#counts = new Int32Array(memory.buffer, countsAt, 2);
    this.#pixels = new Uint8Array(memory.buffer);
    new Int16Array(memory.buffer, weightsAt).set(weights);
    new Int32Array(memory.buffer, lastColumnsAt).fill(-1, 0, ((2 * radius) % 4) + 1);
    for (let pixel = 0; pixel < state.mask.length; pixel += 1) {
      this.#write(pixel, state.mask[pixel] ? pixelStates.toFill : pixelStates.original);
    }
  }

  /**
   * The mean over all pairs of pixels; Infinity when they are too few, or when it is above the limit. The first
   * comparison of each pixel has to be one without a limit.
   */
  measure(pixel: number, candidate: number, limit: number): number {
    const highestSum = limit === Infinity ? limit : limit * 100 * this.#knownCount;
    const sum = this.#compare(this.#findPatch(pixel), this.#findPatch(candidate), highestSum);
    if (sum > highestSum) return Infinity;
    this.#knownCount = this.#counts[0]!;
    const pairs = this.#counts[1]!;
    return pairs < Math.max(2, this.#radius) ? Infinity : sum / 100 / pairs;
  }

  /** To be called for each pixel that was filled. */
  settle(pixel: number): void {
    this.#write(pixel, pixelStates.filled);
  }

  #write(pixel: number, pixelState: number): void {
    const { width, data } = this.#state.result;
    const place = this.#findPatch(pixel) + this.#radius * (width + this.#radius + 1) * 4;
    for (let channel = 0; channel < 3; channel += 1) this.#pixels[place + channel] = data[pixel * 4 + channel]!;
    this.#pixels[place + 3] = pixelState;
  }

  /** Where the surroundings of a pixel begin. */
  #findPatch(pixel: number): number {
    return pixelsAt + (pixel + Math.floor(pixel / this.#state.image.width) * this.#radius) * 4;
  }
}

/** Adds up the differences row by row until all are done or the sum is too high, and leaves how many there were. */
function writeComparison(radius: number, rowLength: number): Uint8Array<ArrayBuffer> {
  const side = 2 * radius + 1;
  const groups = Array.from({ length: Math.ceil(side / 4) }, (_, index) => index);
  const sumLanes = (name: string): string =>
    `${[0, 1, 2, 3].map((lane) => `$${name} i32x4.extract_lane ${lane}`).join(' ')} i32.add i32.add i32.add`;
  /** A bit of each pixel, counted from the highest, in place of all its bits. */
  const spreadBit = (name: string, bit: number): string =>
    `$${name} i32.const ${bit} i32x4.shl i32.const 31 i32x4.shr_s`;
  const addSquares = (half: 'low' | 'high'): string => `
    $difference i16x8.extend_${half}_i8x16_u =wide
    $wide $wide $weights i16x8.mul i32x4.dot_i16x8_s $row i32x4.add =row`;
  const compareFour = (group: number): string => `
    $target v128.load ${group * 16} =a
    $source v128.load ${group * 16} =b
    ${spreadBit('a', 1)} ${group === groups.length - 1 ? '$lastColumns v128.and' : ''} =isKnown
    $known $isKnown i32x4.sub =known
    ${spreadBit('b', 0)} $isKnown v128.and =isPair
    $pairs $isPair i32x4.sub =pairs
    $a $b i8x16.max_u $a $b i8x16.min_u i8x16.sub $isPair v128.and =difference
    ${addSquares('low')}
    ${addSquares('high')}`;
  return assembleWasm(
    { target: 'i32', source: 'i32', highestSum: 'f64' },
    {
      i32: ['rowsLeft'],
      f64: ['sum'],
      v128: 'weights lastColumns known pairs a b isKnown isPair difference wide row nothing'.split(' '),
    },
    `
    i32.const ${weightsAt} v128.load 0 =weights
    i32.const ${lastColumnsAt} v128.load 0 =lastColumns
    i32.const ${side} =rowsLeft
    loop
      $nothing =row
      ${groups.map(compareFour).join('')}
      $sum ${sumLanes('row')} f64.convert_i32_s f64.add =sum
      $target i32.const ${rowLength * 4} i32.add =target
      $source i32.const ${rowLength * 4} i32.add =source
      $rowsLeft i32.const 1 i32.sub =rowsLeft
      $rowsLeft $sum $highestSum f64.le i32.mul br_if
    end
    i32.const ${countsAt} ${sumLanes('known')} i32.store
    i32.const ${countsAt + 4} ${sumLanes('pairs')} i32.store
    $sum`,
  );
}
