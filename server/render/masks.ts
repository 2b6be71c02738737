/** A mask has 1 for each pixel that belongs to it, in rows. */
export type Mask = Uint8Array;

export function invert(mask: Mask): Mask {
  const inverted = new Uint8Array(mask.length);
  for (let at = 0; at < mask.length; at++) inverted[at] = 1 - mask[at]!;
  return inverted;
}

/** The mask with so many rings of pixels around it, as far as these belong to `through`. */
export function grow(mask: Mask, width: number, rings: number, through?: Mask): Mask {
  const grown = Uint8Array.from(mask);
  let edge: number[] = [];
  const visit = (at: number, ring: number[]) => {
    if (grown[at] !== 0 || (through && !through[at])) return;
    grown[at] = 1;
    ring.push(at);
  };
  const visitAround = (at: number, ring: number[]) => {
    const x = at % width;
    if (x > 0) visit(at - 1, ring);
    if (x < width - 1) visit(at + 1, ring);
    visit(at - width, ring);
    visit(at + width, ring);
  };
  for (let at = 0; at < mask.length; at++) {
    const isInner = mask[at - 1] && mask[at + 1] && mask[at - width] && mask[at + width];
    if (mask[at] && !isInner) visitAround(at, edge);
  }
  for (let ring = 1; ring < rings; ring++) {
    const next: number[] = [];
    for (const at of edge) visitAround(at, next);
    edge = next;
  }
  return grown;
}

/** The mask without so many rings of pixels along its edge. */
export const shrink = (mask: Mask, width: number, rings: number): Mask => invert(grow(invert(mask), width, rings));

/** The pixels that touch each other sideways or up and down, as one list for each region. */
export function connectedRegions(mask: Mask, width: number): number[][] {
  const rest = Uint8Array.from(mask);
  const regions: number[][] = [];
  for (let start = 0; start < rest.length; start++) {
    if (!rest[start]) continue;
    const region: number[] = [];
    const visit = (at: number) => {
      if (!rest[at]) return;
      rest[at] = 0;
      region.push(at);
    };
    visit(start);
    for (let next = 0; next < region.length; next++) {
      const at = region[next]!;
      const x = at % width;
      if (x > 0) visit(at - 1);
      if (x < width - 1) visit(at + 1);
      visit(at - width);
      visit(at + width);
    }
    regions.push(region);
  }
  return regions;
}

/** The largest thing, and what is no mere speck beside it. */
export function keepMain(found: Mask, width: number, speck = 0.02): Mask {
  const pieces = connectedRegions(found, width);
  const largest = pieces.reduce((most, piece) => Math.max(most, piece.length), 0);
  const kept = new Uint8Array(found.length);
  for (const piece of pieces) if (piece.length > largest * speck) for (const at of piece) kept[at] = 1;
  return kept;
}
