import {
  type ComponentProps,
  type CSSProperties,
  type ReactNode,
  useContext,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import { classNames } from '../../ui/classNames.ts';
import corners from '../../ui/corners.module.css';
import { GridView } from './gridView.ts';
import styles from './ResultTile.module.css';

interface ResultTileProps extends ComponentProps<'article'> {
  /** Of the picture's width to its height. */
  ratio: number;
  /** A line below the picture. */
  facts?: ReactNode;
}

/** The place of one finished work. Far from the view it stays empty: hundreds cost no more than what is seen. */
export function ResultTile({ ratio, facts, children, ...props }: ResultTileProps) {
  const tileRef = useRef<HTMLElement>(null);
  const [isDrawn, setIsDrawn] = useState(false);
  const view = useContext(GridView);
  useLayoutEffect(() => setIsDrawn(!view || isNear(tileRef.current!, view)), [view]);
  return (
    <article
      {...props}
      ref={tileRef}
      data-result-enter
      className={styles.tile}
      style={{ '--ratio': ratio } as CSSProperties}
    >
      <div className={classNames(styles.picture, isDrawn && corners.around, isDrawn && corners.opens)}>
        {isDrawn && children}
      </div>
      {facts && <footer className={classNames('quiet', styles.facts)}>{isDrawn && facts}</footer>}
    </article>
  );
}

/** Less than a view away, or where a key leads at once: Tab to the one in use, Home and End to the first and the last. */
function isNear(tile: HTMLElement, view: DOMRect): boolean {
  const { top, bottom } = tile.getBoundingClientRect();
  const isInReach = top < view.bottom + view.height && bottom > view.top - view.height;
  const isFirst = !tile.previousElementSibling?.matches('article');
  const isStop = tile.querySelector('button:not([tabindex="-1"])') !== null;
  return isInReach || isStop || isFirst || !tile.nextElementSibling;
}
