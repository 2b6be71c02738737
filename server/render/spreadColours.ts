import type { Raster } from './Raster.ts';

/** Fills the unknown pixels from their known neighbours, ring by ring inwards, at most `rings` deep. */
export function spreadColours(picture: Raster, known: Uint8Array, rings = Infinity): Raster {
  const { width, height, channels } = picture;
  const data = Buffer.from(picture.data);
  const filled = Uint8Array.from(known);
  const neighbours = (at: number): number[] => {
    const x = at % width;
    const found: number[] = [];
    if (x > 0) found.push(at - 1);
    if (x < width - 1) found.push(at + 1);
    if (at >= width) found.push(at - width);
    if (at < width * (height - 1)) found.push(at + width);
    return found;
  };

  // 2 marks a queued pixel, so that none is met twice and a ring draws only on the ones before it
  let ring: number[] = [];
  for (let at = 0; at < filled.length; at++) {
    if (!filled[at] && neighbours(at).some((near) => filled[near] === 1)) {
      filled[at] = 2;
      ring.push(at);
    }
  }
  for (let depth = 0; ring.length > 0 && depth < rings; depth++) {
    for (const at of ring) {
      const sources = neighbours(at).filter((near) => filled[near] === 1);
      for (let channel = 0; channel < channels; channel++) {
        const sum = sources.reduce((total, near) => total + data[near * channels + channel]!, 0);
        data[at * channels + channel] = Math.round(sum / sources.length);
      }
    }
    for (const at of ring) filled[at] = 1;
    const next: number[] = [];
    for (const at of ring) {
      for (const near of neighbours(at)) {
        if (filled[near]) continue;
        filled[near] = 2;
        next.push(near);
      }
    }
    ring = next;
  }
  return { data, width, height, channels };
}
