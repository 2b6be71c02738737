import { joinLight } from './joinLight.ts';
import { PatchMatches } from './PatchMatches.ts';
import {
  createWoundLevel,
  findInside,
  halveWoundLevel,
  type Picture,
  pixelStates,
  type WoundLevel,
} from './WoundLevel.ts';

/** With fewer there is no choice, and a backdrop may be healed with the product. */
const fewestSources = 200;
/** What a source costs for each pixel that it lies away, squared; counted at full size. */
const distanceCost = 0.01;
/** A smaller wound has lost its shape. */
const fewestWounded = 100;
/** The smaller the picture, the more patches have to come to agree, and the less a round costs. */
const roundsPerHalving = 4;
/** Pixels that all rounds of a level may renew together; more take seconds longer and look the same. */
const mostRenewed = 100_000;

/**
 * Heals the masked pixels with patches of their surroundings that fit together: first in a small picture, where edges
 * and seams find their way across the wound, then in finer ones. Waits for `onStep` with how much is done, from 0 to 1.
 * False when nothing healthy is there to copy from.
 */
export async function healPixels(
  picture: Picture,
  mask: Uint8Array,
  onStep: (progress: number) => Promise<void>,
): Promise<boolean> {
  const finest = createWoundLevel(picture, mask);
  if (!finest.isSource.includes(1)) return false;
  const levels = [finest];
  for (let level = halveWoundLevel(finest); hasChoice(level); level = halveWoundLevel(level)) levels.push(level);

  let smaller: PatchMatches | null = null;
  for (const [index, level] of [...levels.entries()].toReversed()) {
    const matches = new PatchMatches(level, distanceCost * 4 ** index);
    if (smaller) matches.enlarge(smaller);
    else matches.guess();
    // The places found at half the size are right at full size; to look there again would choose those with less grain.
    const rounds = Math.min(
      roundsPerHalving * (smaller ? index : levels.length),
      Math.ceil(mostRenewed / level.wound.length),
    );
    for (let round = 0; round < rounds; round += 1) {
      for (const done of matches.improve()) await onStep(0.5 ** Math.max(index, 1) * (1 + (round + done) / rounds));
      matches.blend();
    }
    joinLight(matches);
    smaller = matches;
  }
  showWound(finest, picture);
  return true;
}

const hasChoice = ({ isSource, wound }: WoundLevel): boolean =>
  wound.length >= fewestWounded && isSource.reduce((count, isOne) => count + isOne, 0) >= fewestSources;

function showWound({ colours, states, width }: WoundLevel, picture: Picture): void {
  for (let y = 0; y < picture.height; y += 1) {
    for (let x = 0; x < picture.width; x += 1) {
      const from = findInside({ width }, x, y);
      if (states[from] !== pixelStates.wounded) continue;
      picture.data.set(colours.subarray(from * 4, from * 4 + 4), (y * picture.width + x) * 4);
    }
  }
}
