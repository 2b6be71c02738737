const editable = 'input, textarea, select, button, summary, [contenteditable="true"], [role="dialog"]';

/** Whether keys pressed there are meant for the element itself rather than for the canvas. */
export const isEditableTarget = (target: EventTarget | null): boolean =>
  target instanceof Element && target.closest(editable) !== null;
