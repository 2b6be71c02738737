import { setTimeout as delay } from 'node:timers/promises';
import type { DevToolsSession } from './DevToolsSession.ts';
import type { BrowserBounds } from './devToolsProtocol.ts';
import { usualBounds } from './windowPlacement.ts';

type WindowState = BrowserBounds['windowState'];

/** The outside of a window, as the browser and the system's window manager draw it. */
export class WindowFrame {
  readonly #browser: DevToolsSession;
  readonly #targetId: string;

  constructor(browser: DevToolsSession, targetId: string) {
    this.#browser = browser;
    this.#targetId = targetId;
  }

  async getBounds(): Promise<BrowserBounds> {
    return (await this.#find()).bounds;
  }

  async setBounds(bounds: Partial<BrowserBounds>): Promise<void> {
    const { windowId } = await this.#find();
    await this.#browser.send('Browser.setWindowBounds', { windowId, bounds });
  }

  /** The browser's menu can move the page to another window. */
  #find(): Promise<{ windowId: number; bounds: BrowserBounds }> {
    return this.#browser.send('Browser.getWindowForTarget', { targetId: this.#targetId });
  }

  async setState(state: WindowState): Promise<void> {
    const before = (await this.getBounds()).windowState;
    if (before === state) return;
    const isHidden = before === 'minimized' || before === 'fullscreen';
    if (isHidden && state !== 'normal') await this.setState('normal'); // there is no other way
    await this.setBounds({ windowState: state });
    // A window manager takes its time, and sizes that are set before it is done are lost.
    for (let wait = 0; wait < 20 && (await this.getBounds()).windowState === before; wait++) await delay(25);
  }

  /** The browser opens a window where the last one was, and that may have been a dialog. */
  async startMaximized(): Promise<void> {
    if ((await this.getBounds()).windowState !== 'normal') return;
    await this.setBounds(usualBounds);
    await this.setState('maximized');
  }

  /** Puts the window in the middle of where it is now; a maximised one becomes an ordinary one. */
  async center(width: number, height: number): Promise<void> {
    const area = await this.getBounds();
    await this.setState('normal');
    const left = area.left + Math.max(0, Math.round((area.width - width) / 2));
    const top = area.top + Math.max(0, Math.round((area.height - height) / 2));
    await this.setBounds({ left, top, width, height });
  }

  /** The browser knows no least size: a window that got smaller grows again. */
  async enlarge(minWidth: number, minHeight: number): Promise<void> {
    const { width, height, windowState } = await this.getBounds();
    if (windowState !== 'normal' || (width >= minWidth && height >= minHeight)) return;
    await this.setBounds({ width: Math.max(width, minWidth), height: Math.max(height, minHeight) });
  }
}
