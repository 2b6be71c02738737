/*
 * Draws four corner marks around each given card, in world coordinates but with a fixed size on
 * the screen, and joins them into bundled paths.
 */
import type { CanvasRect } from '../../../shared/infiniteCanvas/infiniteCanvasLayout.ts';
import { useCanvasState } from '../useCanvas.ts';
import { bundlePaths } from './bundlePaths.ts';
import styles from './OutlineCorners.module.css';

/** On the screen, as around small pictures. */
const [length, distance] = [9, 3];

/** Marks chosen cards that are seen from afar. */
export function OutlineCorners({ rects }: { rects: readonly CanvasRect[] }) {
  const zoom = useCanvasState(({ viewport }) => viewport.zoom);
  // Dividing by the zoom cancels the scale of the world: at zoom 0.25 the arm is 36 and the gap 12
  // units, which are 9 and 3 pixels on the screen.
  const corners = rects.map((bounds) => ({ bounds, path: drawCorners(bounds, length / zoom, distance / zoom) }));
  return (
    <svg aria-hidden className={styles.layer}>
      {bundlePaths(corners).map(([cell, path]) => (
        <path key={cell} d={path} />
      ))}
    </svg>
  );
}

/**
 * Clockwise from the top left, each corner an open stroke of two arms. A card at 0, 0 with an arm
 * of 36 and a gap of 12 begins with `M-12 24V-12H24`.
 */
function drawCorners({ x, y, width, height }: CanvasRect, arm: number, gap: number): string {
  const [left, top, right, bottom] = [x - gap, y - gap, x + width + gap, y + height + gap];
  return [
    `M${left} ${top + arm}V${top}H${left + arm}`,
    `M${right - arm} ${top}H${right}V${top + arm}`,
    `M${right} ${bottom - arm}V${bottom}H${right - arm}`,
    `M${left + arm} ${bottom}H${left}V${bottom - arm}`,
  ].join('');
}
