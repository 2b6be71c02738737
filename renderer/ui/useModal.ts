import { type RefObject, useLayoutEffect } from 'react';

/** What stays usable beside an open dialog, such as the notices. */
const companions = '[data-beside-dialogs]';

/** The open dialogs, the topmost last. */
const dialogs: HTMLElement[] = [];
const madeInert = new Set<HTMLElement>();

function makeInertOutside(kept: Element[], parent: Element): void {
  for (const child of parent.children) {
    if (kept.includes(child) || !(child instanceof HTMLElement) || child.inert) continue;
    if (kept.some((element) => child.contains(element))) {
      makeInertOutside(kept, child);
    } else {
      child.inert = true;
      madeInert.add(child);
    }
  }
}

function keepOnlyTopDialogUsable(): void {
  for (const element of madeInert) element.inert = false;
  madeInert.clear();
  const top = dialogs.at(-1);
  if (top) makeInertOutside([top, ...document.querySelectorAll(companions)], document.body);
}

/**
 * Makes an element the only usable thing of the page while it is there, and gives the focus back afterwards.
 * The focus goes to its element marked `data-safe`, else to the element itself.
 */
export function useModal(ref: RefObject<HTMLElement | null>): void {
  useLayoutEffect(() => {
    const dialog = ref.current;
    if (!dialog) return;
    const opener = document.activeElement;
    dialogs.push(dialog);
    keepOnlyTopDialogUsable();
    (dialog.querySelector<HTMLElement>('[data-safe]') ?? dialog).focus();
    return () => {
      dialogs.splice(dialogs.indexOf(dialog), 1);
      keepOnlyTopDialogUsable();
      if (opener instanceof HTMLElement) opener.focus();
    };
  }, [ref]);
}
