import {
  type ComponentProps,
  type ReactNode,
  type SyntheticEvent,
  useEffectEvent,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from 'react';
import type { CardPlace } from './arrangeCards.ts';
import styles from './CardList.module.css';
import { classNames } from './classNames.ts';
import { useCardFocus } from './useCardFocus.ts';

/** The uppermost card in view, and how much of it is above. */
export interface ListPosition {
  index: number;
  offset: number;
}

interface CardListProps extends Omit<ComponentProps<'section'>, 'children'> {
  /** Where the cards lie in a list of this width. */
  arrange: (width: number) => readonly CardPlace[];
  /** Draws one card as a single element that lies at its place. */
  children: (index: number, place: CardPlace) => ReactNode;
  position?: ListPosition | undefined;
  /** Told when the list goes, so that it can come back as it was. */
  onLeave?: ((position: ListPosition) => void) | undefined;
}

const start: ListPosition = { index: 0, offset: 0 };
/** Of the list that was measured last: the next one is mostly as large, and need not be drawn twice. */
let usualSize = { width: 1000, height: 800 };

/**
 * A scrolling list that is as quick with thousands of cards as with ten: only those near the view are drawn. The card in
 * view stays there when others change their size.
 */
export function CardList({ arrange, children, position = start, onLeave, className, ...props }: CardListProps) {
  const listRef = useRef<HTMLElement>(null);
  const fieldRef = useRef<HTMLDivElement>(null);
  const shown = useRef(position);
  const [size, setSize] = useState(usualSize);
  /** How far it is scrolled, in halves of the view. */
  const [stepsDown, setStepsDown] = useState(0);
  /** The card with the focus or in the user's hand, which would lose them if it went. */
  const [heldIndex, setHeldIndex] = useState(0);
  useCardFocus(fieldRef);

  const places = useMemo(() => arrange(size.width), [arrange, size.width]);
  const step = size.height / 2;
  const from = (stepsDown - 1) * step;
  const to = (stepsDown + 4) * step;
  const drawn = places.flatMap(({ top, height }, index) => {
    const isNear = top < to && top + height > from;
    // Home and End lead to the first and the last.
    return isNear || index === 0 || index === places.length - 1 || index === heldIndex ? [index] : [];
  });

  const tellPosition = useEffectEvent(() => onLeave?.(shown.current));
  useLayoutEffect(() => {
    const measure = (): void => {
      const { clientWidth: width } = fieldRef.current!;
      const { clientHeight: height } = listRef.current!;
      // It has no size while its page is hidden.
      if (height === 0) return;
      if (width !== usualSize.width || height !== usualSize.height) usualSize = { width, height };
      setSize(usualSize);
    };
    const sizes = new ResizeObserver(measure);
    sizes.observe(listRef.current!);
    measure();
    return () => {
      sizes.disconnect();
      tellPosition();
    };
  }, []);
  useLayoutEffect(() => {
    const list = listRef.current!;
    const { index, offset } = shown.current;
    list.scrollTop = (places[Math.min(index, places.length - 1)]?.top ?? 0) + offset;
    setStepsDown(Math.floor(list.scrollTop / step));
  }, [places, step]);

  const follow = ({ currentTarget: { scrollTop } }: SyntheticEvent): void => {
    const index = places.findIndex(({ top, height }) => top + height > scrollTop);
    if (index >= 0) shown.current = { index, offset: scrollTop - places[index]!.top };
    setStepsDown(Math.floor(scrollTop / step));
  };
  const hold = ({ target }: SyntheticEvent): void => {
    const order = [...fieldRef.current!.children].findIndex((card) => card.contains(target as Node));
    if (order >= 0) setHeldIndex(drawn[order]!);
  };
  const last = places.at(-1);
  return (
    <section
      {...props}
      ref={listRef}
      className={classNames(styles.list, className)}
      onScroll={follow}
      onFocus={hold}
      onDragStart={hold}
    >
      <div ref={fieldRef} className={styles.field} style={{ height: last && last.top + last.height }}>
        {drawn.map((index) => children(index, places[index]!))}
      </div>
    </section>
  );
}
