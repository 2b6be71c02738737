import { findHeir } from './findHeir.ts';
import { focusArea } from './focusArea.ts';
import { isTextField } from './isTextField.ts';
import { focusableSelector } from './useModal.ts';

/**
 * When the control with the focus goes, the same control of its neighbour gets it: otherwise the next press of the Tab
 * key would begin at the top of the page. One that is disabled leaves it to its place, and gets it back. Whoever moves
 * the focus himself comes first. Returns the way to end it.
 */
export function keepFocus(): () => void {
  /** The control that the focus belongs to. */
  let focused: HTMLElement | null = null;

  /** Disabled for a while: its place has the focus, or lends it to a dialog. */
  let waiting: HTMLElement | null = null;

  const inherit = (changes: readonly MutationRecord[]): void => {
    if (waiting && !waiting.matches(':disabled')) {
      if (document.activeElement === waiting.parentElement) waiting.focus({ preventScroll: true });
      waiting = null;
    }
    const { activeElement } = document;
    const lost = focused;
    if (lost?.isConnected) {
      if (!lost.matches(':disabled') || (activeElement !== document.body && activeElement !== lost)) return;
      focusArea(lost.parentElement!);
      focused = waiting = lost;
      return;
    }
    if (!lost || activeElement !== document.body) return;
    const heir = findHeir(changes, lost);
    const place = heir instanceof HTMLElement && !isTextField(heir) ? heir : heir?.parentElement;
    if (!place) return;
    focused = null;
    const order = [...findRoot(lost).querySelectorAll(focusableSelector)].indexOf(lost);
    const controls = listStops(place);
    const heirControl = controls[order] ?? controls.at(-1);
    // Nobody chose to write there: the next key may be a shortcut.
    if (heirControl && !isTextField(heirControl)) heirControl.focus({ preventScroll: true });
    else focusArea(place);
  };
  const observer = new MutationObserver((changes) => queueMicrotask(() => inherit(changes)));
  observer.observe(document.body, { childList: true, subtree: true, attributeFilter: ['disabled'] });
  const listeners = new AbortController();
  const { signal } = listeners;
  document.addEventListener('focusin', ({ target }) => void (focused = target as HTMLElement), { signal });
  const leave = ({ relatedTarget }: FocusEvent): void => {
    if (relatedTarget) focused = null; // on its way, and a popover may close behind it
    // A removed control is still in the page while it loses the focus.
    queueMicrotask(() => {
      if (focused?.isConnected && document.activeElement === document.body) focused = null;
    });
  };
  document.addEventListener('focusout', leave, { signal, capture: true }); // before anything is removed for it
  return () => {
    observer.disconnect();
    listeners.abort();
  };
}

const findRoot = (element: Element): Element => (element.parentElement ? findRoot(element.parentElement) : element);

/** With the place itself, if it is one. */
const listStops = (place: HTMLElement): HTMLElement[] =>
  [place, ...place.querySelectorAll<HTMLElement>('*')].filter(
    (element) => element.tabIndex >= 0 && element.matches(focusableSelector),
  );
