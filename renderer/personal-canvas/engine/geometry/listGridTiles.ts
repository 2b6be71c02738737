import type { CanvasRect } from '../document/PersonalCanvasDocument.ts';

export const defaultTileSize = 512;

export const toGridSize = (tileSize: number): number => Math.max(64, Math.floor(tileSize));

/** The tiles of a picture that a rect touches, row by row; the last column and row are cut to the picture. */
export function listGridTiles(rect: CanvasRect, tileSize: number, width: number, height: number): CanvasRect[] {
  const size = toGridSize(tileSize);
  const tiles: CanvasRect[] = [];
  for (let y = Math.floor(rect.y / size) * size; y < Math.min(height, rect.y + rect.height); y += size) {
    for (let x = Math.floor(rect.x / size) * size; x < Math.min(width, rect.x + rect.width); x += size) {
      tiles.push({ x, y, width: Math.min(size, width - x), height: Math.min(size, height - y) });
    }
  }
  return tiles;
}
