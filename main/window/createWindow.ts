import type { DesktopShell, ShellWindow } from '../../platform/index.ts';
import { openWithSystem } from '../../platform/index.ts';
import type { CloseProtocol } from './CloseProtocol.ts';
import { isAllowedExternalUrl, isAllowedMainWindowUrl } from './navigationPolicy.ts';
import type { AlipayEmbeddedCheckoutController } from '../billing/AlipayEmbeddedCheckoutController.ts';

export interface WindowDependencies {
  shell: Pick<DesktopShell, 'createWindow'>;
  /** The text of the bridge script. */
  preload: string;
  closeProtocol: CloseProtocol<ShellWindow>;
  checkout: Pick<AlipayEmbeddedCheckoutController, 'close'>;
}

/** Opens the main window and keeps its page on its own document. */
export function createWindow({ shell, preload, closeProtocol, checkout }: WindowDependencies): ShellWindow {
  closeProtocol.reset();
  const window = shell.createWindow({ preload, minWidth: 1120, minHeight: 720, isAllowedPage: isAllowedMainWindowUrl });
  window.on('close', (event) => closeProtocol.handleWindowClose(event));
  window.on('closed', () => checkout.close());
  window.on('page-gone', () => {
    checkout.close();
    closeProtocol.handlePageLost();
    void window.reload();
  });
  window.on('page-unresponsive', () => closeProtocol.handlePageHung());
  // A page that was loaded anew knows nothing of a question that was put to the old one.
  window.on('finished-load', () => closeProtocol.handlePageLost());
  window.on('open-request', openOutside);
  window.on('navigate-refused', openOutside);
  return window;
}

function openOutside(url: string): void {
  if (isAllowedExternalUrl(url)) openWithSystem(url).catch(() => console.warn('[window] No program opened a link.'));
}
