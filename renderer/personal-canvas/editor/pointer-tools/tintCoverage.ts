import type { CoverageMask } from '../../engine/pixels/CoverageMask.ts';
import type { CanvasRect } from '../../engine/document/PersonalCanvasDocument.ts';

export interface Tint {
  colour: readonly [red: number, green: number, blue: number];
  /** Keeps the picture visible below. */
  maxAlpha: number;
}

/** Shows on a canvas what a mask of its size covers, inside the rect. */
export function tintCoverage(
  canvas: HTMLCanvasElement | null,
  mask: CoverageMask,
  rect: CanvasRect,
  { colour, maxAlpha }: Tint,
): void {
  const context = canvas?.getContext('2d');
  if (!context) return;
  const marks = new ImageData(rect.width, rect.height);
  for (let row = 0; row < rect.height; row += 1) {
    const start = (rect.y + row) * context.canvas.width + rect.x;
    for (let column = 0; column < rect.width; column += 1) {
      const covered = mask[start + column]!;
      if (covered) marks.data.set([...colour, Math.min(maxAlpha, covered)], (row * rect.width + column) * 4);
    }
  }
  context.putImageData(marks, rect.x, rect.y);
}
