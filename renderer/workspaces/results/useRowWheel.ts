import { type RefObject, useRef } from 'react';
import { clamp } from '../../../shared/clamp.ts';
import { prefersReducedMotion } from '../../ui/prefersReducedMotion.ts';
import { useWheel } from '../preview/useWheel.ts';

/** Less is a finger resting on a touchpad. */
const smallestTurn = 24;
/** After it the wheel is turned anew. */
const pause = 180;
/** So long the list may still be on its way to the row it was sent to. */
const journey = 600;

/** A list inside a card, such as that of several failures, is scrolled first. */
function scrollsInside(target: EventTarget | null, list: HTMLElement, deltaY: number): boolean {
  if (!(target instanceof HTMLElement) || target === list) return false;
  const { scrollTop, scrollHeight, clientHeight } = target;
  const room = deltaY > 0 ? scrollHeight - clientHeight - scrollTop : scrollTop;
  const canScroll = room > 1 && getComputedStyle(target).overflowY === 'auto';
  return canScroll || scrollsInside(target.parentElement, list, deltaY);
}

/** The wheel moves a wrapping list by whole rows, however far the system lets a notch scroll. */
export function useRowWheel(ref: RefObject<HTMLElement | null>): void {
  const lastTurn = useRef({ start: 0, row: 0, distance: 0, time: -journey });
  useWheel(ref, (event) => {
    const list = ref.current;
    const { deltaX, deltaY, ctrlKey, timeStamp: time } = event;
    if (!list || ctrlKey || Math.abs(deltaY) <= Math.abs(deltaX)) return;
    if (scrollsInside(event.target, list, deltaY)) return;
    event.preventDefault();
    const tops = [...new Set(Array.from(list.children, (card) => (card as HTMLElement).offsetTop))];
    const rows = tops.map((top) => top - (tops[0] ?? 0));
    const rowHeight = rows[1];
    if (!rowHeight) return;

    const last = lastTurn.current;
    const isOnItsWay = time - last.time < journey;
    const goesOn = time - last.time < pause && deltaY * last.distance > 0;
    const row = isOnItsWay ? last.row : Math.round(list.scrollTop / rowHeight);
    const start = goesOn ? last.start : row;
    const distance = goesOn ? last.distance + deltaY : deltaY;
    const steps = Math.abs(distance) < smallestTurn ? 0 : Math.max(1, Math.round(Math.abs(distance) / rowHeight));
    const next = clamp(start + Math.sign(distance) * steps, 0, rows.length - 1);
    lastTurn.current = { start, row: next, distance, time };
    if (next !== row) list.scrollTo({ top: rows[next]!, behavior: prefersReducedMotion() ? 'instant' : 'smooth' });
  });
}
