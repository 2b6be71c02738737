import { findHeir } from './findHeir.ts';
import { focusArea } from './focusArea.ts';
import { focusableSelector } from './useModal.ts';

/**
 * When the control with the focus goes, the same control of its neighbour gets it: otherwise the next press of the Tab
 * key would begin at the top of the page. Whoever moves the focus himself comes first. Returns the way to end it.
 */
export function keepFocus(): () => void {
  let focused: HTMLElement | null = null;

  const inherit = (changes: readonly MutationRecord[]): void => {
    const lost = focused;
    if (!lost || lost.isConnected || document.activeElement !== document.body) return;
    focused = null;
    const heir = findHeir(changes, lost);
    const place = heir instanceof HTMLElement ? heir : heir?.parentElement;
    if (!place) return;
    const order = [...findRoot(lost).querySelectorAll(focusableSelector)].indexOf(lost);
    const controls = listStops(place);
    const heirControl = controls[order] ?? controls.at(-1);
    if (heirControl) heirControl.focus({ preventScroll: true });
    else focusArea(place);
  };
  const observer = new MutationObserver((changes) => queueMicrotask(() => inherit(changes)));
  observer.observe(document.body, { childList: true, subtree: true });
  const listeners = new AbortController();
  const { signal } = listeners;
  document.addEventListener('focusin', ({ target }) => void (focused = target as HTMLElement), { signal });
  const leave = ({ target, relatedTarget }: FocusEvent): void => {
    if (relatedTarget) focused = null; // on its way, and a popover may close behind it
    // A removed control is still in the page while it loses the focus.
    queueMicrotask(() => {
      if (focused === target && focused?.isConnected) focused = null;
    });
  };
  document.addEventListener('focusout', leave, { signal, capture: true }); // before anything is removed for it
  return () => {
    observer.disconnect();
    listeners.abort();
  };
}

const findRoot = (element: Element): Element => (element.parentElement ? findRoot(element.parentElement) : element);

const listStops = (place: HTMLElement): HTMLElement[] =>
  [...place.querySelectorAll<HTMLElement>(focusableSelector)].filter(({ tabIndex }) => tabIndex >= 0);
