import { type RefObject, useEffect, useEffectEvent } from 'react';

/** Hears the wheel in time to keep the page from scrolling, which `onWheel` of an element can't. */
export function useWheel(ref: RefObject<HTMLElement | null>, onWheel: (event: WheelEvent) => void): void {
  const turn = useEffectEvent(onWheel);
  useEffect(() => {
    const element = ref.current;
    const listener = (event: WheelEvent): void => turn(event);
    element?.addEventListener('wheel', listener, { passive: false });
    return () => element?.removeEventListener('wheel', listener);
  }, [ref]);
}
