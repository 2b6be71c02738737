import type { RefObject } from 'react';
import { useOutsidePointer } from './useOutsidePointer.ts';

/** Closes an open disclosure element at every press outside it. */
export function useCloseDetailsOnOutsidePointer(detailsRef: RefObject<HTMLDetailsElement | null>): void {
  useOutsidePointer(
    (target) => Boolean(detailsRef.current?.contains(target)),
    () => {
      if (detailsRef.current) detailsRef.current.open = false;
    },
  );
}
