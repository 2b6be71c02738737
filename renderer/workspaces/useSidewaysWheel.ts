import type { RefObject } from 'react';
import { useWheel } from './preview/useWheel.ts';

/** The wheel moves a list sideways. With `keepsWheel` the page stays still as long as the list can move. */
export function useSidewaysWheel(ref: RefObject<HTMLElement | null>, keepsWheel = false): void {
  useWheel(ref, (event) => {
    const list = ref.current;
    const { deltaX, deltaY } = event;
    if (!list || Math.abs(deltaY) <= Math.abs(deltaX)) return;
    const room = list.scrollWidth - list.clientWidth;
    const canMove = room > 0 && (deltaY < 0 ? list.scrollLeft > 1 : list.scrollLeft < room - 1);
    if (!canMove) return;
    if (keepsWheel) event.preventDefault();
    list.scrollLeft += deltaY;
  });
}
