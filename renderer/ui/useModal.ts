import { type RefObject, useEffectEvent, useLayoutEffect } from 'react';
import { focusArea } from './focusArea.ts';
import { isTextField } from './isTextField.ts';

/** What stays usable beside an open dialog, such as the notices. */
export const companions = '[data-beside-dialogs]';
export const focusableSelector = [
  'button:not([disabled])',
  'a[href]',
  'input:not([disabled])',
  'select:not([disabled])',
  'textarea:not([disabled])',
  'summary',
  "[tabindex]:not([tabindex='-1'])",
].join(', ');

/** The open dialogs, the topmost last. */
const dialogs: HTMLElement[] = [];
/** One that went with the whole page is none: clicks are meant for what the shell shows instead. */
export const topDialog = (): HTMLElement | undefined => dialogs.findLast(({ isConnected }) => isConnected);

/** What they keep from being used, with the `aria-hidden` that it had before. */
const madeInert = new Map<HTMLElement, string | null>();

function makeInertOutside(kept: Element[], parent: Element): void {
  for (const child of parent.children) {
    if (kept.includes(child) || !(child instanceof HTMLElement) || child.inert) continue;
    if (kept.some((element) => child.contains(element))) {
      makeInertOutside(kept, child);
    } else {
      madeInert.set(child, child.getAttribute('aria-hidden'));
      child.inert = true;
      child.setAttribute('aria-hidden', 'true');
    }
  }
}

function keepOnlyTopDialogUsable(): void {
  for (const [element, ariaHidden] of madeInert) {
    element.inert = false;
    if (ariaHidden === null) element.removeAttribute('aria-hidden');
    else element.setAttribute('aria-hidden', ariaHidden);
  }
  madeInert.clear();
  const top = topDialog();
  if (top) makeInertOutside([top, ...document.querySelectorAll(companions)], document.body);
}

/** Tab goes round in what can be used, and never out of the page. */
function keepTabInside(event: KeyboardEvent): void {
  if (event.key !== 'Tab') return;
  const stops = [...document.querySelectorAll<HTMLElement>(focusableSelector)].filter(
    (element) =>
      element.tabIndex >= 0 &&
      !element.matches(':disabled') &&
      !element.closest('[inert]') &&
      element.checkVisibility({ visibilityProperty: true }),
  );
  const [from, to] = event.shiftKey ? [stops[0], stops.at(-1)] : [stops.at(-1), stops[0]];
  const dialog = topDialog();
  const { activeElement } = document;
  if (to && activeElement !== from && activeElement !== dialog) return;
  event.preventDefault();
  const safeControl = activeElement === dialog && dialog?.querySelector<HTMLElement>('[data-safe]:enabled');
  (safeControl || to || dialog)?.focus();
}

function listSurroundings(element: Element | null): HTMLElement[] {
  const parent = element?.parentElement;
  return !parent || parent === document.body ? [] : [parent, ...listSurroundings(parent)];
}

/** What has been removed meanwhile leaves the focus to what stands in its place, or else to the page. */
function focusNeighbour(surroundings: readonly HTMLElement[]): void {
  if (document.activeElement !== document.body) return;
  const place = surroundings.slice(0, -1).find(({ isConnected }) => isConnected);
  const controls = place?.querySelectorAll<HTMLElement>(focusableSelector) ?? [];
  const stop = [...controls].find(({ tabIndex }) => tabIndex >= 0);
  const area = place ?? document.querySelector('main');
  if (stop && !isTextField(stop)) stop.focus({ preventScroll: true });
  else if (area) focusArea(area);
}

/**
 * Makes an element the only usable thing of the page while it is there, and gives the focus back afterwards.
 * The focus goes to its element marked `data-safe`, else to the element itself; again whenever `isBusy` changes, since
 * a disabled control can't keep it. `returnsFocus` is asked at the end, for one that leads elsewhere.
 */
export function useModal(
  ref: RefObject<HTMLElement | null>,
  isBusy = false,
  returnsFocus: () => boolean = () => true,
): void {
  const isFocusReturned = useEffectEvent(returnsFocus);
  useLayoutEffect(() => {
    const dialog = ref.current;
    if (!dialog) return;
    const opener = document.activeElement;
    const surroundings = listSurroundings(opener);
    if (dialogs.push(dialog) === 1) document.addEventListener('keydown', keepTabInside, true);
    keepOnlyTopDialogUsable();
    return () => {
      dialogs.splice(dialogs.indexOf(dialog), 1);
      if (dialogs.length === 0) document.removeEventListener('keydown', keepTabInside, true);
      keepOnlyTopDialogUsable();
      if (!(opener instanceof HTMLElement) || !isFocusReturned()) return;
      if (opener.isConnected && opener !== document.body) opener.focus({ preventScroll: true });
      else queueMicrotask(() => focusNeighbour(surroundings)); // once a list of cards has chosen its next stop
    };
  }, [ref]);
  useLayoutEffect(() => {
    const dialog = ref.current;
    // The next key of whoever is typing beside it would press that.
    const isTyping = isTextField(document.activeElement) && !dialog?.contains(document.activeElement);
    const safeControl = isBusy || isTyping ? null : dialog?.querySelector<HTMLElement>('[data-safe]');
    (safeControl ?? dialog)?.focus();
  }, [ref, isBusy]);
}
