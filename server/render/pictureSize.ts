export interface Size {
  width: number;
  height: number;
}

/** A rectangle in a picture. */
export interface Place extends Size {
  left: number;
  top: number;
}

/** The ratio in lowest terms: "853:1280" stays, "1024:1280" is 4 to 5. */
export function parseRatio(aspectRatio: string): Size {
  const [width = 1, height = 1] = aspectRatio.split(':').map(Number);
  let [divisor, rest] = [width, height];
  while (rest > 0) [divisor, rest] = [rest, divisor % rest];
  return { width: width / divisor, height: height / divisor };
}

/** The size of exactly the ratio whose area is nearest to the wished one. */
export function sizeForArea(aspectRatio: string, area: number): Size {
  const ratio = parseRatio(aspectRatio);
  const factor = Math.max(1, Math.round(Math.sqrt(area / (ratio.width * ratio.height))));
  return { width: factor * ratio.width, height: factor * ratio.height };
}
