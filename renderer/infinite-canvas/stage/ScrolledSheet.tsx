import { type CSSProperties, type ReactNode, type UIEvent, useEffectEvent, useLayoutEffect, useRef } from 'react';
import type { CanvasPoint } from '../../../shared/infiniteCanvas/infiniteCanvasLayout.ts';
import styles from './ScrolledSheet.module.css';

/** From the sheet's origin to each of its ends; farther than anybody moves it. */
const reach = 1_000_000;

interface ScrolledSheetProps extends CanvasPoint {
  /** Of the whole sheet; its pattern begins at the origin. */
  ground?: CSSProperties;
  /** Somebody else has moved it: the browser brings into sight what gets the focus. */
  onMove?: (place: CanvasPoint) => void;
  /** Lies at the origin. */
  children: ReactNode;
}

/**
 * Holds its origin at a point of the element around it. The browser scrolls it there, which draws nothing anew; a
 * `transform` would draw the page again with every step, and lay it out for every select that moves along.
 */
export function ScrolledSheet({ x, y, ground, onMove, children }: ScrolledSheetProps) {
  const sheet = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => scrollTo(sheet.current!, x, y), [x, y]);
  const takePlace = useEffectEvent(() => scrollTo(sheet.current!, x, y));
  useLayoutEffect(() => {
    // What is hidden can't be scrolled: it takes its place when it is shown.
    const sizes = new ResizeObserver(() => takePlace());
    sizes.observe(sheet.current!);
    return () => sizes.disconnect();
  }, []);
  const follow = ({ currentTarget: { clientWidth, scrollLeft, scrollTop } }: UIEvent): void => {
    if (clientWidth > 0) onMove?.({ x: reach - scrollLeft, y: reach - scrollTop });
  };
  return (
    <div ref={sheet} tabIndex={-1} className={styles.sheet} onScroll={follow}>
      <div
        className={styles.ground}
        style={{ ...ground, width: 2 * reach, height: 2 * reach, backgroundPosition: `${reach}px ${reach}px` }}
      />
      <div className={styles.origin} style={{ top: reach, left: reach }}>
        {children}
      </div>
    </div>
  );
}

function scrollTo(sheet: HTMLElement, x: number, y: number): void {
  sheet.scrollTo(reach - x, reach - y);
}
