import { EventEmitter } from 'node:events';
import { setTimeout as delay } from 'node:timers/promises';
import type { BrowserProcess, PageTarget } from './BrowserProcess.ts';
import { createPageScript } from './createPageScript.ts';
import type { DevToolsSession } from './DevToolsSession.ts';
import { bindingName, PageChannel } from './PageChannel.ts';
import type { ShellContext } from './ShellContext.ts';
import { WindowFrame } from './WindowFrame.ts';

/** An event whose default action a listener can stop. */
export interface Preventable {
  preventDefault(): void;
}

export interface WindowOptions {
  /** The text of the script that runs beside the page. */
  preload: string;
  /** The page's address below the origin. */
  path?: string;
  minWidth?: number;
  minHeight?: number;
  /** Says which of its own addresses the page may go to; all of them without it. */
  isAllowedPage?: (url: string) => boolean;
}

interface ShellWindowEvents {
  /** The user, or `close`, wants to close the window. */
  close: [event: Preventable];
  closed: [];
  'finished-load': [];
  /** The page's process is gone, or the whole browser; `reload` revives it. Without a listener a lost window closes. */
  'page-gone': [];
  'page-unresponsive': [];
  /** The page wants a new window on this address; there are none. */
  'open-request': [url: string];
  /** The page wanted to leave for this address and stays. */
  'navigate-refused': [url: string];
}

interface OpenedWindow {
  browser: DevToolsSession;
  page: PageTarget;
  frame: WindowFrame;
}

const pageCheckPause = 5000;
/** A page that is silent for so many seconds has hung. They are counted, since a computer that slept passes hours at once. */
const pagePatience = 10;
const resizePause = 150;

/** An app window with its page. What is asked of a window that has closed does nothing. */
export class ShellWindow extends EventEmitter<ShellWindowEvents> {
  destroyed = false;
  loading = true;
  /** The page's area in layout pixels. */
  contentSize = { width: 0, height: 0 };
  /** For the shell's own parts. */
  opened: Promise<OpenedWindow>;
  readonly #context: ShellContext;
  readonly #options: WindowOptions;
  #channel: PageChannel | undefined;
  /** The page is being loaded anew or closed for good, so nobody is asked. */
  #isLeaving = false;
  #isClosing = false;
  #resizeTimer: NodeJS.Timeout | undefined;

  constructor(context: ShellContext, options: WindowOptions) {
    super();
    this.#context = context;
    this.#options = options;
    this.opened = this.#open();
    this.opened.catch(() => this.#end());
  }

  send(channel: string, ...args: unknown[]): void {
    this.#channel?.sendEvent(channel, args);
  }

  async restore(): Promise<void> {
    await this.#whileOpen(({ frame }) => frame.setState('normal'));
  }

  async focus(): Promise<void> {
    if (await this.isMinimized()) await this.restore();
    await this.#whileOpen(({ page }) => page.session.send('Page.bringToFront'));
  }

  async isMinimized(): Promise<boolean> {
    const bounds = await this.#whileOpen(({ frame }) => frame.getBounds());
    return bounds?.windowState === 'minimized';
  }

  async isFocused(): Promise<boolean> {
    const expression = 'document.hasFocus()';
    const answer = await this.#whileOpen(({ page }) => page.session.send('Runtime.evaluate', { expression }));
    return answer?.result.value === true;
  }

  async reload(): Promise<void> {
    if (this.destroyed) return;
    this.#isLeaving = true;
    const window = await this.opened.catch(() => null);
    if (window && !window.browser.isClosed) {
      await window.page.session.send('Page.reload').catch(() => {}); // it is lost again
    } else {
      this.opened = this.#open();
      this.opened.catch(() => this.#lose());
    }
  }

  /** As if the user closed the window. */
  async close(): Promise<void> {
    if (!this.destroyed && !this.#isKept()) await this.destroy();
  }

  /** Closes without asking. The page can still send its last messages. */
  async destroy(): Promise<void> {
    this.#isLeaving = this.#isClosing = true;
    await this.#whileOpen(async ({ page, browser }) => {
      await browser.send('Target.closeTarget', { targetId: page.id });
      await page.session.closed;
    });
  }

  async #open(): Promise<OpenedWindow> {
    const { origin, loopback, isDevelopment, hasMenu } = this.#context;
    const browserProcess = await this.#context.getBrowser();
    const { browser } = browserProcess.devTools;
    const loopbackAddress = await loopback.getAddress();
    const source = createPageScript({ preload: this.#options.preload, loopbackAddress, isDevelopment, hasMenu });
    const url = origin + (this.#options.path ?? '/index.html');
    const page = await browserProcess.openPage(url, (target) => this.#setUp(target, browserProcess, source));
    return { browser, page, frame: new WindowFrame(browser, page.id) };
  }

  /** The new page doesn't wait, so everything is sent at once, and its document is held until it has arrived. */
  #setUp(page: PageTarget, browser: BrowserProcess, source: string): void {
    const { session } = page;
    this.#listen(page);
    const commands = [
      session.send('Runtime.enable'), // before the binding, or the first document has none
      session.send('Runtime.addBinding', { name: bindingName }),
      session.send('Page.enable'),
      session.send('DOM.enable'),
      session.send('Page.addScriptToEvaluateOnNewDocument', { source }),
      session.send('Target.setAutoAttach', { autoAttach: true, waitForDebuggerOnStart: false, flatten: true }),
    ];
    const { pages } = this.#context.interceptor;
    this.once('closed', () => pages.delete(page.id));
    pages.set(page.id, {
      ready: Promise.allSettled(commands),
      isAllowed: this.#options.isAllowedPage ?? (() => true),
      onNavigationRefused: (url) => this.emit('navigate-refused', url),
    });
    void session.closed.then(() => this.#leave(browser));
    void this.#watchPage(page);
  }

  #listen({ id: frameId, session }: PageTarget): void {
    const { loopback, handlers } = this.#context;
    this.#channel = new PageChannel({
      session,
      frameId,
      loopback,
      answer: (channel, args) => handlers.answer(this, channel, args),
      onOpenRequest: (url) => this.emit('open-request', url),
      onResized: (width, height) => this.#resize(width, height),
    });
    const isLeaving = (event: { frameId: string }) => {
      if (event.frameId === frameId) this.#isLeaving = true;
    };
    session.on('Page.frameStartedNavigating', isLeaving);
    session.on('Page.frameRequestedNavigation', isLeaving);
    session.on('Page.frameStoppedLoading', (event) => {
      if (event.frameId === frameId) this.#isLeaving = false;
    });
    session.on('Page.frameNavigated', ({ frame }) => {
      if (!frame.parentId) this.loading = true;
    });
    session.on('Page.loadEventFired', () => void this.#finishLoad(session));
    session.on('Page.javascriptDialogOpening', ({ type }) => {
      if (type !== 'beforeunload') return;
      const accept = this.#isLeaving || !this.#isKept();
      this.#isLeaving = accept;
      session.post('Page.handleJavaScriptDialog', { accept });
    });
    session.on('Inspector.targetCrashed', () => {
      this.loading = true; // nobody there to ask
      this.emit('page-gone');
    });
  }

  async #finishLoad(session: DevToolsSession): Promise<void> {
    this.loading = this.#isLeaving = false;
    // Without a user's gesture a page that closes asks nobody.
    const expression = '({ width: innerWidth, height: innerHeight })';
    const measure = session.send('Runtime.evaluate', { expression, userGesture: true, returnByValue: true });
    const size = await measure.catch(() => null);
    if (size) this.contentSize = size.result.value as typeof this.contentSize;
    this.emit('finished-load');
  }

  #resize(width: number, height: number): void {
    this.contentSize = { width, height };
    const { minWidth = 0, minHeight = 0 } = this.#options;
    clearTimeout(this.#resizeTimer);
    this.#resizeTimer = setTimeout(() => {
      const fit = this.#whileOpen(async ({ page, frame }) => {
        await this.#leaveTab(page);
        await frame.enlarge(minWidth, minHeight);
      });
      fit.catch(() => {}); // the page has crashed
    }, resizePause);
  }

  /** The browser's menu offers to show the page in a tab, with an address bar. */
  async #leaveTab({ session }: PageTarget): Promise<void> {
    const expression = "matchMedia('(display-mode: browser)').matches";
    const { result } = await session.send('Runtime.evaluate', { expression });
    const manifestId = `${this.#context.origin}/`;
    if (result.value) await session.send('PWA.openCurrentPageInApp', { manifestId }).catch(() => {}); // it has no apps
  }

  async #watchPage({ session }: PageTarget): Promise<void> {
    while (!session.isClosed) {
      const answer = session.send('Runtime.evaluate', { expression: '0' }).then(
        () => true,
        () => true, // gone is not silent
      );
      let isAlive = false;
      for (let second = 0; !isAlive && second < pagePatience; second++) {
        isAlive = await Promise.race([answer, delay(1000, false, { ref: false })]);
      }
      if (!isAlive && !this.loading) this.emit('page-unresponsive');
      await delay(pageCheckPause, undefined, { ref: false });
    }
  }

  /** Asks the listeners whether the window stays. */
  #isKept(): boolean {
    let isKept = false;
    this.emit('close', { preventDefault: () => (isKept = true) });
    return isKept;
  }

  async #whileOpen<Value>(act: (window: OpenedWindow) => Promise<Value>): Promise<Value | undefined> {
    try {
      if (!this.destroyed) return await act(await this.opened);
    } catch (error) {
      if (!this.destroyed) throw error;
    }
    return undefined;
  }

  /** The page has closed. When its browser died, nobody wanted that. */
  async #leave(browser: BrowserProcess): Promise<void> {
    this.loading = true;
    if (browser.devTools.browser.isClosed && !this.#isClosing) {
      if (!(await browser.hasEndedWithSession())) return this.#lose();
      this.#context.onSessionEnd();
    }
    this.#end();
  }

  #lose(): void {
    if (!this.emit('page-gone')) this.#end();
  }

  #end(): void {
    if (this.destroyed) return;
    this.destroyed = true;
    clearTimeout(this.#resizeTimer);
    this.emit('closed');
  }
}
