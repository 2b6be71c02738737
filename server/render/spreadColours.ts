import type { Mask } from './masks.ts';
import type { Raster } from './Raster.ts';

/** Fills the unknown pixels from their known neighbours, ring by ring inwards, at most `rings` deep. */
export function spreadColours(picture: Raster, known: Mask, rings = Infinity): Raster {
  const { width, height, channels } = picture;
  const data = Buffer.from(picture.data);
  // a pixel counts from the ring after its own on, so that the order within a ring makes no difference
  const ringOf = new Uint16Array(known.length);
  for (let at = 0; at < known.length; at++) if (known[at]) ringOf[at] = 1;

  const stepsFrom = (at: number): number[] => {
    const x = at % width;
    return [x > 0 ? -1 : 0, x < width - 1 ? 1 : 0, at >= width ? -width : 0, at < known.length - width ? width : 0];
  };
  let queue: number[] = [];
  const visitAround = (at: number, ring: number, next: number[]) => {
    for (const step of stepsFrom(at)) {
      if (ringOf[at + step] !== 0) continue;
      ringOf[at + step] = ring;
      next.push(at + step);
    }
  };
  for (let at = 0; at < known.length; at++) {
    const isInner = known[at - 1] && known[at + 1] && known[at - width] && known[at + width];
    if (known[at] && !isInner) visitAround(at, 2, queue);
  }

  for (let ring = 2; queue.length > 0 && ring < rings + 2; ring++) {
    const next: number[] = [];
    for (const at of queue) {
      const sources = stepsFrom(at).filter(
        (step) => step !== 0 && ringOf[at + step] !== 0 && ringOf[at + step]! < ring,
      );
      for (let c = 0; c < channels; c++) {
        let sum = 0;
        for (const step of sources) sum += data[(at + step) * channels + c]!;
        data[at * channels + c] = Math.round(sum / sources.length);
      }
      visitAround(at, ring + 1, next);
    }
    queue = next;
  }
  return { data, width, height, channels };
}
