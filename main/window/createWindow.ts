import type { DesktopShell, ShellWindow } from '../../platform/index.ts';
import { openWithSystem } from '../../platform/index.ts';
import type { CloseProtocol } from './CloseProtocol.ts';
import { isAllowedExternalUrl, isAllowedMainWindowUrl } from './navigationPolicy.ts';
import type { AlipayEmbeddedCheckoutController } from '../billing/AlipayEmbeddedCheckoutController.ts';

export interface WindowDependencies {
  shell: Pick<DesktopShell, 'createWindow' | 'showFailure'>;
  /** The text of the bridge script. */
  preload: string;
  closeProtocol: CloseProtocol<ShellWindow>;
  checkout: Pick<AlipayEmbeddedCheckoutController, 'close'>;
}

/** A page that is lost so often within this time would be lost for ever. */
const lossLimit = 4;
const lossSpan = 120_000;
const hopelessness = [
  'Tovira的窗口反复意外关闭',
  '显示窗口的浏览器内核多次意外退出。已保存的内容都在，已提交的任务会在下次启动后继续。请更新或修复Edge、Chrome或Chromium，然后重新打开Tovira。',
] as const;

/** Opens the main window and keeps its page on its own document. */
export function createWindow({ shell, preload, closeProtocol, checkout }: WindowDependencies): ShellWindow {
  closeProtocol.reset();
  const window = shell.createWindow({ preload, minWidth: 1120, minHeight: 720, isAllowedPage: isAllowedMainWindowUrl });
  window.on('close', (event) => {
    closeProtocol.handleWindowClose(event);
    // Closed from the task bar, a minimised window would hide the question.
    if (!closeProtocol.isApproved) window.focus().catch(() => undefined);
  });
  window.on('closed', () => checkout.close());
  let losses: number[] = [];
  window.on('page-gone', () => {
    checkout.close();
    losses = [...losses.filter((time) => time > Date.now() - lossSpan), Date.now()];
    if (losses.length >= lossLimit) {
      void shell.showFailure(...hopelessness).then(() => closeProtocol.shutDown());
    } else {
      closeProtocol.handlePageLost();
      void window.reload();
    }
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
