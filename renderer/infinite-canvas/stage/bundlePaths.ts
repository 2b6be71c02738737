import type { CanvasRect } from '../../../shared/infiniteCanvas/infiniteCanvasLayout.ts';

/** In the world. */
const cellSize = 1500;

/**
 * Joins neighbours to one path: hundreds of elements cost more than their lines. All in a single one would be drawn for
 * every part of the screen.
 */
export function bundlePaths(lines: Iterable<{ path: string; bounds: CanvasRect }>): [cell: string, path: string][] {
  const bundles = new Map<string, string>();
  for (const { path, bounds } of lines) {
    const cell = `${Math.floor(bounds.x / cellSize)} ${Math.floor(bounds.y / cellSize)}`;
    bundles.set(cell, (bundles.get(cell) ?? '') + path);
  }
  return [...bundles];
}
