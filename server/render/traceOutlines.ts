import type { Mask } from './masks.ts';

export type Point = [x: number, y: number];

/** The lines between a mask and its surroundings, each a closed way along the pixels' edges with the mask at its right. */
export function traceOutlines(mask: Mask, width: number): Point[][] {
  const height = mask.length / width;
  const isIn = (x: number, y: number) => x >= 0 && y >= 0 && x < width && y < height && mask[y * width + x] === 1;
  const steps: Point[] = [
    [1, 0],
    [0, 1],
    [-1, 0],
    [0, -1],
  ];
  // the pixels that meet in a corner; each lies at the right of the step of its number
  const around: Point[] = [
    [0, 0],
    [-1, 0],
    [-1, -1],
    [0, -1],
  ];
  // whether a corner can be left in a direction: the pixel at its right belongs to the mask, that at its left doesn't
  const isWay = (x: number, y: number, way: number): boolean => {
    const [right, left] = [around[way]!, around[(way + 3) % 4]!];
    return isIn(x + right[0], y + right[1]) && !isIn(x + left[0], y + left[1]);
  };
  const seen = new Set<number>();
  const outlines: Point[][] = [];
  for (let at = 0; at < mask.length; at++) {
    const [startX, startY] = [at % width, Math.floor(at / width)];
    if (!isWay(startX, startY, 0) || seen.has(at)) continue;
    const outline: Point[] = [];
    let [x, y, way] = [startX, startY, 0];
    do {
      outline.push([x, y]);
      if (way === 0) seen.add(y * width + x);
      [x, y] = [x + steps[way]![0], y + steps[way]![1]];
      way = [1, 0, 3, 2].map((turn) => (way + turn) % 4).find((next) => isWay(x, y, next))!;
    } while (x !== startX || y !== startY || way !== 0);
    outlines.push(outline);
  }
  return outlines;
}
