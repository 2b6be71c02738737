import type { PatchMatches } from './PatchMatches.ts';
import { smoothCells } from './smoothCells.ts';
import { pixelStates } from './WoundLevel.ts';

/** Of the squared difference; a stronger one is no light, but the rest of an object that the stroke has missed. */
const strongestStep = 1200;
const rounds = 40;

/**
 * Gives the wound colours that change from pixel to pixel as they do at their sources. So grain and edges stay, and the
 * light goes over into that of the surroundings without a border.
 */
export function joinLight({ level, sources }: PatchMatches): void {
  const { width, colours, states, wound } = level;
  const steps = [-1, 1, -width, width];
  const neighbours = new Int32Array(wound.length * 4);
  const rises = new Float32Array(wound.length * 4);
  const rise = new Float32Array(4);
  for (let index = 0; index < wound.length; index += 1) {
    const pixel = wound[index]!;
    const source = sources[pixel]!;
    for (let side = 0; side < 4; side += 1) {
      const step = steps[side]!;
      const neighbour = pixel + step;
      const isWounded = states[neighbour] === pixelStates.wounded;
      // Where two sources meet, the mean of what both of them show.
      const other = isWounded ? sources[neighbour]! : source + step;
      let difference = 0;
      for (let channel = 0; channel < 4; channel += 1) {
        const here = colours[source * 4 + channel]! - colours[(source + step) * 4 + channel]!;
        const there = colours[(other - step) * 4 + channel]! - colours[other * 4 + channel]!;
        rise[channel] = (here + there) / 2;
        difference += (colours[pixel * 4 + channel]! - colours[neighbour * 4 + channel]! - rise[channel]!) ** 2;
      }
      const isLeftOut = states[neighbour] === pixelStates.missing || (!isWounded && difference > strongestStep);
      neighbours[index * 4 + side] = 4 * (isLeftOut ? pixel : neighbour);
      if (isLeftOut) continue;
      for (let channel = 0; channel < 4; channel += 1) rises[index * 4 + channel]! += rise[channel]!;
    }
  }
  smoothCells(colours, wound, neighbours, rounds, rises);
}
