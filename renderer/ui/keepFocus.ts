import { findHeir } from './findHeir.ts';
import { focusArea } from './focusArea.ts';
import { focusableSelector } from './useModal.ts';

/**
 * When the control with the focus goes, the same control of its neighbour gets it: otherwise the next press of the Tab
 * key would begin at the top of the page. One that is disabled leaves it to its place, and gets it back. Whoever moves
 * the focus himself comes first. Returns the way to end it.
 */
export function keepFocus(): () => void {
  /** The control that the focus belongs to. */
  let focused: HTMLElement | null = null;

  const wait = (control: HTMLElement): void => {
    const { activeElement } = document;
    const place = control.parentElement!;
    if (!control.matches(':disabled')) {
      if (activeElement === place) control.focus({ preventScroll: true });
    } else if (activeElement === document.body || activeElement === control) {
      focusArea(place);
      focused = control;
    }
  };
  const inherit = (changes: readonly MutationRecord[]): void => {
    const lost = focused;
    if (lost?.isConnected) return wait(lost);
    if (!lost || document.activeElement !== document.body) return;
    const heir = findHeir(changes, lost);
    const place = heir instanceof HTMLElement ? heir : heir?.parentElement;
    if (!place) return;
    focused = null;
    const order = [...findRoot(lost).querySelectorAll(focusableSelector)].indexOf(lost);
    const controls = listStops(place);
    const heirControl = controls[order] ?? controls.at(-1);
    if (heirControl) heirControl.focus({ preventScroll: true });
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
