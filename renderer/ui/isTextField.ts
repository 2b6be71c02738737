/**
 * Tells whether an event target takes typing: an input does unless its type is listed here, null
 * never does.
 */
const inputsWithoutText = ['range', 'radio', 'checkbox', 'color', 'button'];

export const isTextField = (target: EventTarget | null): boolean =>
  (target instanceof HTMLInputElement && !inputsWithoutText.includes(target.type)) ||
  target instanceof HTMLTextAreaElement ||
  (target instanceof HTMLElement && target.isContentEditable);
