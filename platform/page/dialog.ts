// Draws the shell's own dialogs: over the page of a window, or in a window of their own.
import tokens from '../../renderer/styles/tokens.css';
import type { ShellDialog } from '../dialogContent.ts';
import { createElement } from './createElement.ts';
import { createFolderChooser } from './createFolderChooser.ts';
import { createMessageBox } from './createMessageBox.ts';
import styles from './dialog.css';
import { dialogHostId } from './keepKeysInDialog.ts';

type Answer = Awaited<ReturnType<ShellDialog['waitForAnswer']>>;

/** The browser draws the window's buttons there. */
const titleBarHeight = 20;
const hasOwnWindow = location.pathname === '/.shell/dialog.html';

function createSheet(text: string): CSSStyleSheet {
  const sheet = new CSSStyleSheet();
  sheet.replaceSync(text);
  return sheet;
}

function createShellDialog(): ShellDialog {
  const host = createElement('div', { id: dialogHostId });
  const root = host.attachShadow({ mode: 'open' });
  root.adoptedStyleSheets = [createSheet(styles)];
  const dialog = createElement('dialog', {});
  dialog.setAttribute('aria-labelledby', 'title');
  root.append(dialog);

  let answer: ((answer: Answer) => void) | undefined;
  let answered = Promise.resolve<Answer>(null);
  dialog.addEventListener('cancel', (event) => {
    event.preventDefault(); // the main process closes it
    answer?.(null);
  });
  // The page around it has shortcuts of its own.
  for (const name of ['keyup', 'keypress', 'paste', 'copy', 'cut'] as const) {
    host.addEventListener(name, (event) => event.stopPropagation());
  }

  if (hasOwnWindow) {
    document.adoptedStyleSheets = [createSheet(tokens)];
    const isDark = matchMedia('(prefers-color-scheme: dark)').matches;
    const { documentElement } = document;
    documentElement.dataset['theme'] = isDark ? 'dark' : 'light';
    const themeColor = getComputedStyle(documentElement).getPropertyValue('--personalization-raised');
    document.head.append(createElement('meta', { name: 'theme-color', content: themeColor }));
  }
  document.documentElement.append(host);

  return {
    show(content) {
      answered = new Promise((resolve) => {
        answer = resolve;
        dialog.replaceChildren(
          'messageBox' in content
            ? createMessageBox(content.messageBox, resolve)
            : createFolderChooser(content.folderChooser, resolve),
        );
      });
      if (!dialog.open) dialog.showModal();
      dialog.classList.remove('window');
      dialog.querySelector<HTMLElement>('[autofocus]')?.focus();
      const { offsetWidth: width, offsetHeight: height } = dialog;
      dialog.classList.toggle('window', hasOwnWindow);
      return { width, height: height + titleBarHeight };
    },
    waitForAnswer: () => answered,
    close() {
      answer?.(null);
      dialog.close();
      host.remove();
    },
  };
}

Object.assign(globalThis, { shellDialog: createShellDialog() });
