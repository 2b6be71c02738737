/** Hues of the colour circle that screens use, and of the one in which sharp turns them. */
const pairs: [screen: number, perceived: number][] = [
  [0, 38],
  [30, 62],
  [60, 103],
  [120, 136],
  [180, 196],
  [210, 262],
  [240, 296],
  [300, 328],
  [340, 365],
  [360, 398],
];

function toPerceived(hue: number): number {
  const turned = ((hue % 360) + 360) % 360;
  const index = pairs.findIndex(([screen]) => screen > turned);
  const [[screen, perceived], [nextScreen, nextPerceived]] = [pairs[index - 1]!, pairs[index]!];
  return perceived + ((turned - screen) / (nextScreen - screen)) * (nextPerceived - perceived);
}

/** The turn that makes one hue another, for `modulate`. */
export const hueTurn = (from: number, to: number): number => Math.round(toPerceived(to) - toPerceived(from));
