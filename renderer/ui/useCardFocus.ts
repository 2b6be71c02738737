import { type RefObject, useEffect, useEffectEvent, useLayoutEffect, useRef } from 'react';

const controls = 'button, a[href]';

/** The arrows' targets; up and down lead to the nearest card of the next row. */
function findNextCard(cards: HTMLElement[], current: number, key: string): HTMLElement | undefined {
  if (key === 'ArrowLeft') return cards[current - 1];
  if (key === 'ArrowRight') return cards[current + 1];
  if (key === 'Home') return cards[0];
  if (key === 'End') return cards.at(-1);
  const { offsetTop: top, offsetLeft: left } = cards[current]!;
  const distance = (card: HTMLElement): number => Math.abs(card.offsetLeft - left);
  const beyond =
    key === 'ArrowDown'
      ? cards.filter((card) => card.offsetTop > top)
      : cards.filter((card) => card.offsetTop < top).toReversed();
  const row = beyond.filter((card) => card.offsetTop === beyond[0]!.offsetTop);
  return row.toSorted((one, other) => distance(one) - distance(other))[0];
}

/**
 * Makes the cards of a list one stop: Tab reaches only the controls of the current card, the arrows lead to the others.
 * When the card with the focus goes, its neighbour gets it.
 */
export function useCardFocus(ref: RefObject<HTMLElement | null>): void {
  const current = useRef(0);
  const focused = useRef<Element | null>(null);
  const listCards = (): HTMLElement[] =>
    [...(ref.current?.children ?? [])].filter(
      (card): card is HTMLElement => card instanceof HTMLElement && card.querySelector(controls) !== null,
    );
  const markStop = (cards: HTMLElement[]): void => {
    for (const [index, card] of cards.entries()) {
      const tabIndex = index === current.current ? 0 : -1;
      for (const control of card.querySelectorAll<HTMLElement>(controls)) {
        if (control.tabIndex !== tabIndex) control.tabIndex = tabIndex;
      }
    }
  };

  useLayoutEffect(() => {
    const cards = listCards();
    current.current = Math.max(0, Math.min(current.current, cards.length - 1));
    markStop(cards);
    const hasLostFocus = focused.current?.isConnected === false && document.activeElement === document.body;
    if (hasLostFocus) cards[current.current]?.querySelector<HTMLElement>(controls)?.focus();
  });

  const handleFocus = useEffectEvent((event: FocusEvent) => {
    const cards = listCards();
    const index = cards.findIndex((card) => card.contains(event.target as Node));
    if (index < 0) return;
    focused.current = event.target as Element;
    current.current = index;
    markStop(cards);
  });
  const handleKey = useEffectEvent((event: KeyboardEvent) => {
    if (!/^(?:Arrow(?:Left|Right|Up|Down)|Home|End)$/.test(event.key)) return;
    const cards = listCards();
    const index = cards.findIndex((card) => card.contains(event.target as Node));
    if (index < 0) return;
    event.preventDefault();
    findNextCard(cards, index, event.key)?.querySelector<HTMLElement>(controls)?.focus();
  });
  useEffect(() => {
    const list = ref.current;
    const focus = (event: FocusEvent): void => handleFocus(event);
    const press = (event: KeyboardEvent): void => handleKey(event);
    list?.addEventListener('focusin', focus);
    list?.addEventListener('keydown', press);
    return () => {
      list?.removeEventListener('focusin', focus);
      list?.removeEventListener('keydown', press);
    };
  }, [ref]);
}
