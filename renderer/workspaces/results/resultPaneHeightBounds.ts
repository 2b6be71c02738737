interface Bounds {
  min: number;
  max: number;
}

const smallest = 168;
const roomOfEditor = 390;

export const isLowWindowHeight = (height = window.innerHeight): boolean => height <= 900;

/** How high the results may be, so that the editor above keeps its room. */
export function resultPaneHeightBounds(boardHeight: number, isLow: boolean): Bounds {
  const cap = isLow ? 260 : 300;
  if (boardHeight <= 0) return { min: smallest, max: cap };
  const divider = isLow ? 7 : 10;
  return { min: smallest, max: Math.max(smallest, Math.min(cap, Math.floor(boardHeight - roomOfEditor - divider))) };
}
