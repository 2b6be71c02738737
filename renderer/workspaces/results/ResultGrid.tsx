import { type ReactNode, useLayoutEffect, useRef } from 'react';
import { prefersReducedMotion } from '../../ui/prefersReducedMotion.ts';
import { useCardFocus } from '../../ui/useCardFocus.ts';
import { GridView, useGridView } from './gridView.ts';
import styles from './ResultGrid.module.css';
import { useRowWheel } from './useRowWheel.ts';

interface ResultGridProps {
  /** Changes exactly when other results are shown; only then they arrive anew. */
  signature: string;
  className?: string;
  children: ReactNode;
}

const arrival = { duration: 340, easing: 'cubic-bezier(0.5, 1, 0.89, 1)', fill: 'backwards' } as const;
const gap = 35;
/** Those further down are out of sight, and must not stay invisible until their turn. */
const arrivingCards = 30;

export function ResultGrid({ signature, className = styles.grid, children }: ResultGridProps) {
  const gridRef = useRef<HTMLDivElement>(null);
  useRowWheel(gridRef);
  useCardFocus(gridRef);
  const view = useGridView(gridRef, signature);
  useLayoutEffect(() => {
    const cards = [...(gridRef.current?.querySelectorAll<HTMLElement>('[data-result-enter]') ?? [])];
    const isStill = prefersReducedMotion();
    const animations = cards.slice(0, arrivingCards).map((card, index) =>
      isStill
        ? card.animate([{ opacity: 0 }, {}], 120)
        : card.animate([{ opacity: 0, transform: 'translateY(12px) scale(0.985)' }, {}], {
            ...arrival,
            delay: index * gap,
          }),
    );
    return () => {
      for (const animation of animations) animation.cancel();
    };
    // oxlint-disable-next-line react/exhaustive-effect-dependencies -- the signature says when other cards are there
  }, [signature]);
  return (
    <div ref={gridRef} className={className}>
      <GridView value={view}>{children}</GridView>
    </div>
  );
}
