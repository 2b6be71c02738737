import { type RefObject, useEffect } from 'react';
import { findHeir } from './findHeir.ts';

const controls = 'button, a[href], input';

const listControls = (card: Element): HTMLElement[] => [...card.querySelectorAll<HTMLElement>(controls)];

/** The arrows' targets; up and down lead to the nearest card of the next row. */
function findNextCard(cards: HTMLElement[], current: HTMLElement, key: string): HTMLElement | undefined {
  const index = cards.indexOf(current);
  if (key === 'ArrowLeft') return cards[index - 1];
  if (key === 'ArrowRight') return cards[index + 1];
  if (key === 'Home') return cards[0];
  if (key === 'End') return cards.at(-1);
  const { offsetTop: top, offsetLeft: left, offsetWidth: width } = current;
  const distance = (card: HTMLElement): number => Math.abs(card.offsetLeft + card.offsetWidth / 2 - left - width / 2);
  const beyond =
    key === 'ArrowDown'
      ? cards.filter((card) => card.offsetTop > top)
      : cards.filter((card) => card.offsetTop < top).toReversed();
  const row = beyond.filter((card) => card.offsetTop === beyond[0]!.offsetTop);
  return row.toSorted((one, other) => distance(one) - distance(other))[0];
}

/**
 * Makes the cards of a list one stop of the Tab key. The arrows lead from card to card; F2 leads to the other controls of
 * a card, where the arrows walk among them, and back. When the card in use goes, its neighbour is the stop.
 */
export function useCardFocus(ref: RefObject<HTMLElement | null>): void {
  useEffect(() => {
    const list = ref.current;
    if (!list) return;
    list.dataset.cards = '';
    /** The card used last. */
    let current: HTMLElement | undefined;
    /** An article is a card also while it is too far from the view to be drawn. */
    const listCards = (): HTMLElement[] =>
      [...list.children].filter(
        (card): card is HTMLElement =>
          card instanceof HTMLElement && (card.querySelector(controls) !== null || card.matches('article')),
      );
    const findCard = (node: Node | null): HTMLElement | undefined => listCards().find((card) => card.contains(node));
    /** Before any was used: the chosen one, or the first, which may be new. */
    const findFirstStop = (): HTMLElement | undefined => {
      const cards = listCards();
      return cards.find((card) => card.querySelector(controls)?.ariaPressed === 'true') ?? cards[0];
    };
    const markStop = (): void => {
      const card = current ?? findFirstStop();
      const [stop, ...others] = card ? listControls(card) : [];
      for (const control of listControls(list)) {
        const isStop = control === stop;
        if (control.tabIndex !== (isStop ? 0 : -1)) control.tabIndex = isStop ? 0 : -1;
        // The style sheet shows the key while the card has the focus.
        if (isStop && others.length > 0) control.ariaKeyShortcuts = 'F2';
      }
    };

    const follow = (changes: MutationRecord[]): void => {
      if (current && !current.isConnected) current = findCard(findHeir(changes, current));
      markStop();
    };
    const focus = ({ target }: FocusEvent): void => {
      const card = findCard(target as Node);
      if (!card || card === current) return;
      current = card;
      markStop();
    };
    const press = (event: KeyboardEvent): void => {
      const card = findCard(event.target as Node);
      if (!card || event.ctrlKey || event.altKey || event.metaKey) return;
      const inside = listControls(card).filter((control) => !control.matches(':disabled'));
      const position = inside.indexOf(event.target as HTMLElement);
      const target = findTarget(event.key, card, inside, position);
      if (!target) return;
      event.preventDefault();
      event.stopPropagation();
      target.focus();
    };
    const findTarget = (
      key: string,
      card: HTMLElement,
      inside: HTMLElement[],
      position: number,
    ): HTMLElement | null | undefined => {
      const isInside = position > 0;
      if (key === 'F2') return inside[isInside ? 0 : 1];
      if (key === 'Escape') return isInside ? inside[0] : null;
      if (!/^(?:Arrow(?:Left|Right|Up|Down)|Home|End)$/.test(key)) return null;
      if (!isInside) return findNextCard(listCards(), card, key)?.querySelector<HTMLElement>(controls);
      return inside[position + (/Left|Up/.test(key) ? -1 : 1)];
    };

    const observer = new MutationObserver(follow);
    observer.observe(list, { childList: true, subtree: true });
    follow([]);
    list.addEventListener('focusin', focus);
    list.addEventListener('keydown', press);
    return () => {
      observer.disconnect();
      list.removeEventListener('focusin', focus);
      list.removeEventListener('keydown', press);
    };
  }, [ref]);
}
