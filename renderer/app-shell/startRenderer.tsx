import { StrictMode } from 'react';
import { createRoot } from 'react-dom/client';
import { keepClicksTogether } from '../ui/keepClicksTogether.ts';
import { keepFocus } from '../ui/keepFocus.ts';
import { markOnlyFields } from '../ui/markOnlyFields.ts';
import { AppRoot } from './AppRoot.tsx';

/** Draws the page. A page that can't be drawn at all says so in plain text. */
export function startRenderer(): void {
  const element = document.getElementById('root');
  const showFailure = (error: unknown): void => {
    console.error(error);
    if (element) element.textContent = '工作台加载失败，请刷新页面后重试。';
  };
  try {
    // The title bar keeps its left end free for the window buttons of macOS.
    if (window.lensmora.platform === 'darwin') document.documentElement.dataset['platform'] = 'darwin';
    keepFocus();
    keepClicksTogether();
    markOnlyFields();
    createRoot(element!, { onUncaughtError: showFailure }).render(
      <StrictMode>
        <AppRoot />
      </StrictMode>,
    );
  } catch (error) {
    showFailure(error);
  }
}
