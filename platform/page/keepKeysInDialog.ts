/** The element that holds a dialog of the shell over the page. */
export const dialogHostId = 'shell-dialog';

/**
 * While a dialog of the shell is open, the page behind it hears no keys: its own dialogs would take Escape. Called before
 * the page's first script, since only the first listener can keep them from the others.
 */
export function keepKeysInDialog(onKey: (event: KeyboardEvent) => void): void {
  const keepKey = (event: KeyboardEvent) => {
    const dialog = document.getElementById(dialogHostId)?.shadowRoot;
    if (!dialog) return;
    event.stopImmediatePropagation();
    onKey(event);
    if (event.isComposing) return; // the Enter that ends a Chinese word is not meant for the dialog
    // The dialog's listeners hear a copy, which doesn't leave it.
    const copy = new KeyboardEvent('keydown', { key: event.key, bubbles: true, cancelable: true });
    if (dialog.activeElement?.dispatchEvent(copy) === false) event.preventDefault();
  };
  window.addEventListener('keydown', keepKey, true);
}
