import { keepKeysInDialog } from './keepKeysInDialog.ts';
import type { ShellChannel, ShellConnection } from './ShellChannel.ts';

const prevent = (event: Event) => event.preventDefault();

/** Switches off what a browser does by itself and an app's window must not do. */
export function preventBrowserHabits(channel: ShellChannel, { isDevelopment, hasMenu }: ShellConnection): void {
  listenLast('contextmenu', (event) => {
    const isText = event.target instanceof Element && event.target.closest('input, textarea, [contenteditable]');
    if (!isText) event.preventDefault();
  });
  const preventShortcut = (event: KeyboardEvent) => {
    const isWanted = (isDevelopment && event.key === 'F12') || (hasMenu && isMenuShortcut(event));
    if (isBrowserShortcut(event) && !isWanted) event.preventDefault();
  };
  listenLast('keydown', preventShortcut);
  keepKeysInDialog(preventShortcut);
  window.addEventListener('wheel', (event) => event.ctrlKey && event.preventDefault(), { passive: false }); // zoom

  // A file that is dropped beside its target would take the page's place.
  listenLast('dragover', (event) => {
    if (event.defaultPrevented) return;
    event.preventDefault();
    if (event.dataTransfer) event.dataTransfer.dropEffect = 'none';
  });
  listenLast('drop', prevent);

  // There is one window. What wants another one is told to the main process.
  const openOutside = (event: MouseEvent) => {
    const link = event.composedPath().find((node) => node instanceof HTMLAnchorElement);
    if (!link?.href || event.defaultPrevented || /^(blob|data):/.test(link.href)) return;
    const wantsWindow = (link.target && link.target !== '_self') || event.button === 1;
    if (wantsWindow || link.protocol === 'mailto:' || event.ctrlKey || event.metaKey || event.shiftKey) {
      event.preventDefault();
      channel.tell({ kind: 'open', url: link.href });
    }
  };
  listenLast('click', openOutside);
  listenLast('auxclick', openOutside);
  window.open = (url = '') => {
    channel.tell({ kind: 'open', url: new URL(url, location.href).href });
    return null;
  };

  // The browser asks before it closes the window, and the main process answers.
  window.addEventListener('beforeunload', prevent);
}

/** Listens after the page's own listeners: they may have taken the event, and must not find it taken. */
function listenLast<Name extends keyof WindowEventMap>(name: Name, listener: (event: WindowEventMap[Name]) => void) {
  const moveToEnd = () => {
    window.removeEventListener(name, listener);
    window.addEventListener(name, listener);
  };
  window.addEventListener(name, moveToEnd, true);
}

function isBrowserShortcut({ key, ctrlKey, metaKey, shiftKey, altKey }: KeyboardEvent): boolean {
  const name = key.toLowerCase();
  if (/^f(1|3|5|7|10|11|12)$/.test(name)) return true;
  if (altKey) return /^(arrowleft|arrowright|home)$/.test(name);
  if (!ctrlKey && !metaKey) return false;
  return /^[-+=0deftghjlnoprsuw]$/.test(name) || (shiftKey && /^[bcimt]$/.test(name));
}

/** Hide, close, zoom and full screen, as macOS has them. */
function isMenuShortcut({ key, ctrlKey, metaKey }: KeyboardEvent): boolean {
  return metaKey && (ctrlKey ? /^f$/i : /^[-+=0hw]$/i).test(key);
}
