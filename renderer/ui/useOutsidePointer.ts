import { useEffect, useEffectEvent } from 'react';

/** Tells of every press outside an open popover or menu and the element that opened it. */
export function useOutsidePointer(isInside: (target: Node) => boolean, onOutside: () => void): void {
  const notice = useEffectEvent((event: PointerEvent) => {
    if (event.target instanceof Node && !isInside(event.target)) onOutside();
  });
  useEffect(() => {
    const listener = (event: PointerEvent) => notice(event);
    document.addEventListener('pointerdown', listener, true);
    return () => document.removeEventListener('pointerdown', listener, true);
  }, []);
}
