import { createContext, type RefObject, useLayoutEffect, useState } from 'react';

/** Where a grid's results are seen. With each new one the tiles look whether they are near it. */
export const GridView = createContext<DOMRect | undefined>(undefined);

/** New when the grid was scrolled by half a view, got another size, or shows other results. */
export function useGridView(ref: RefObject<HTMLElement | null>, signature: string): DOMRect {
  const [view, setView] = useState(() => new DOMRect());
  useLayoutEffect(() => {
    const grid = ref.current!;
    let lastTop = 0;
    const look = (): void => {
      lastTop = grid.scrollTop;
      setView(grid.getBoundingClientRect());
    };
    const follow = (): void => {
      if (Math.abs(grid.scrollTop - lastTop) > grid.clientHeight / 2) look();
    };
    look();
    const sizes = new ResizeObserver(look);
    sizes.observe(grid);
    grid.addEventListener('scroll', follow);
    return () => {
      sizes.disconnect();
      grid.removeEventListener('scroll', follow);
    };
    // oxlint-disable-next-line react/exhaustive-effect-dependencies -- the signature says when other results are there
  }, [ref, signature]);
  return view;
}
