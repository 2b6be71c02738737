/*
 * Moves its children by the shift of the chosen cards, as one layer, so that the children
 * themselves keep their coordinates.
 */
import type { ReactNode } from 'react';
import { useCanvasState } from '../useCanvas.ts';
import { snapToDevicePixel } from './canvasViewport.ts';
import { deriveChosenCards } from './chosenCards.ts';
import styles from './ChosenLayer.module.css';

/** For what moves with the chosen cards. */
export function ChosenLayer({ children }: { children: ReactNode }) {
  const { shift } = useCanvasState(deriveChosenCards);
  const zoom = useCanvasState(({ viewport }) => viewport.zoom);
  // The shift is in units of the world, which is scaled around this layer. At zoom 0.5 a shift of
  // 11 is 5.5 pixels on the screen; it is snapped there and then divided by 0.5 to be in world
  // units again.
  const [x, y] = [shift.x, shift.y].map((length) => snapToDevicePixel(length * zoom) / zoom);
  return (
    <div className={styles.layer} style={{ transform: `translate3d(${x}px, ${y}px, 0)` }}>
      {children}
    </div>
  );
}
