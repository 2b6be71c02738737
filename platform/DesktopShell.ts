import { EventEmitter } from 'node:events';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { withTimeLimit } from '../shared/withTimeLimit.ts';
import { BrowserProcess } from './BrowserProcess.ts';
import { claimInstance } from './claimInstance.ts';
import type { PageSource } from './createPageResponse.ts';
import { type AppAppearance, createShellPages } from './createShellPages.ts';
import type { MessageBoxOptions } from './dialogContent.ts';
import { DialogHost } from './DialogHost.ts';
import type { DevToolsSession } from './DevToolsSession.ts';
import { EmbeddedView } from './EmbeddedView.ts';
import { LoopbackServer, type SchemeHandler } from './LoopbackServer.ts';
import { type RequestHandler, RequestHandlers } from './RequestHandlers.ts';
import type { MenuEntry } from './MenuEntry.ts';
import { RequestInterceptor, type ViewPolicy } from './RequestInterceptor.ts';
import type { ShellContext } from './ShellContext.ts';
import { type Preventable, ShellWindow, type WindowOptions } from './ShellWindow.ts';
import { showFolderDialog } from './showFolderDialog.ts';
import { type OpenDialogOptions, showOpenDialog } from './showOpenDialog.ts';
import { showSystemMessage } from './showSystemMessage.ts';
import { type LineOpener, ViewNetwork } from './ViewNetwork.ts';

export interface DesktopShellOptions extends AppAppearance, PageSource {
  /** "<name>.localhost". The page's stored data belongs to it, so it never changes. */
  host: string;
  userDataFolder: string;
  /** The text of `dialog.js`, built beside the bridge: it draws the shell's own dialogs. */
  dialogScript: string;
  /** How embedded views reach other computers; nothing else in the browser does. */
  openLine?: LineOpener;
  isHeadless?: boolean;
  /** Opens a debugging port, through which everybody on the machine can drive the app. For tests only. */
  hasTestPort?: boolean;
}

interface DesktopShellEvents {
  'second-instance': [];
  /** The system asks for the app again, as a click in the dock does when no window is left. */
  activate: [];
  'window-all-closed': [];
  /** The user logs off or shuts the computer down: the windows have gone, and nobody can be asked. */
  'session-end': [];
  'before-quit': [event: Preventable];
  /** Everything is closed; the process can end. */
  quit: [];
}

const closeLimit = 3000;
const lastRequestsLimit = 3000;

/** The app's windows, their dialogs and its life. How pages are shown is known in this folder only. */
export class DesktopShell extends EventEmitter<DesktopShellEvents> {
  readonly windows = new Set<ShellWindow>();
  readonly #options: DesktopShellOptions;
  readonly #context: ShellContext;
  #browser: Promise<BrowserProcess> | undefined;
  #isQuitting = false;
  #lastFolder = homedir();
  #isChoosingFolder = false;

  constructor(options: DesktopShellOptions) {
    super();
    const origin = `https://${options.host}`;
    const loopback = new LoopbackServer(origin);
    const shellPages = createShellPages(options);
    this.#options = options;
    this.#context = {
      origin,
      loopback,
      isDevelopment: Boolean(options.developmentServer),
      hasMenu: false,
      interceptor: new RequestInterceptor({
        origin,
        loopback,
        network: new ViewNetwork(options.openLine),
        source: options,
        shellPages,
      }),
      handlers: new RequestHandlers(),
      getBrowser: () => this.#getBrowser(),
      onSessionEnd: () => this.emit('session-end'),
    };
  }

  /** False when the app already runs with this user data; that instance emits "second-instance". */
  requestSingleInstanceLock(): Promise<boolean> {
    const show = (): boolean => {
      if (!this.#isQuitting) this.emit('second-instance');
      return !this.#isQuitting;
    };
    return claimInstance(this.#options.userDataFolder, show, () => void this.quit());
  }

  /** Before `whenReady`. */
  registerScheme(name: string, handler: SchemeHandler): void {
    this.#context.loopback.schemes.set(name, handler);
  }

  /** Answers one request channel of the pages. */
  handle(channel: string, handler: RequestHandler): void {
    this.#context.handlers.set(channel, handler);
  }

  async whenReady(): Promise<void> {
    await this.#getBrowser();
  }

  /** What draws the pages, as "Chrome 143.0.7499.40". */
  async getBrowserVersion(): Promise<string> {
    const { devTools } = await this.#getBrowser();
    const { product } = await devTools.browser.send('Browser.getVersion');
    return product.replace('/', ' ');
  }

  /**
   * For the windows to come. The browser draws the menu bar itself and has all these entries in it; without a menu their
   * shortcuts do nothing.
   */
  setApplicationMenu(menu: MenuEntry[] | null): void {
    this.#context.hasMenu = menu !== null;
  }

  /** Opens maximised; the window appears at once. */
  createWindow(options: WindowOptions): ShellWindow {
    const window = new ShellWindow(this.#context, options);
    this.windows.add(window);
    window.opened.then(({ frame }) => frame.startMaximized()).catch(() => {}); // it has closed
    window.once('closed', () => {
      this.windows.delete(window);
      if (!this.windows.size && !this.#isQuitting) this.emit('window-all-closed');
    });
    return window;
  }

  createView(window: ShellWindow, policy: ViewPolicy): EmbeddedView {
    return new EmbeddedView(this.#context.interceptor, window, policy);
  }

  /** Paths, or [] when the user chose nothing. */
  showOpenDialog(window: ShellWindow, options: OpenDialogOptions): Promise<string[]> {
    return showOpenDialog(window, options);
  }

  /** The folder, or "" when the user chose none. After a double click the second dialog is not shown, and chooses none. */
  async showFolderDialog(window: ShellWindow | null, title: string, startFolder = this.#lastFolder): Promise<string> {
    if (this.#isChoosingFolder) return '';
    this.#isChoosingFolder = true;
    const dialog = this.#createDialog(window);
    const withdraw = () => void dialog.close(); // or it would cover the question whether the app may end
    window?.once('close', withdraw);
    try {
      const folder = await showFolderDialog(dialog, title, startFolder);
      if (folder) this.#lastFolder = folder;
      return folder;
    } finally {
      window?.off('close', withdraw);
      this.#isChoosingFolder = false;
    }
  }

  /** The index of the chosen button; closing the box counts as the cancel button. */
  async showMessageBox(window: ShellWindow | null, options: MessageBoxOptions): Promise<number> {
    const dialog = this.#createDialog(window);
    const answer = await dialog.ask({ messageBox: options }).finally(() => dialog.close());
    return typeof answer === 'number' ? answer : (options.cancelId ?? 0);
  }

  /** Says why the app has to end. When that is the browser's fault, the system's own message box does. */
  async showFailure(message: string, detail: string): Promise<void> {
    const { name: title } = this.#options;
    const showInBrowser = async (): Promise<boolean> => {
      const browser = await this.#browser;
      if (browser) await this.showMessageBox(null, { kind: 'error', title, message, detail, buttons: ['退出'] });
      return browser?.devTools.browser.isClosed === false;
    };
    const isShown = await showInBrowser().catch(() => false);
    if (!isShown) await showSystemMessage(title, `${message}\n\n${detail}`);
  }

  /** Emits "before-quit" and, unless a listener prevents it, closes everything and emits "quit". */
  async quit(): Promise<void> {
    let isPrevented = false;
    this.emit('before-quit', { preventDefault: () => (isPrevented = true) });
    if (isPrevented || this.#isQuitting) return;
    this.#isQuitting = true;
    const { handlers, loopback } = this.#context;
    // A page that closes may still save something, and a hanging one must not keep the app.
    const closed = Promise.all([...this.windows].map((window) => window.destroy()));
    await withTimeLimit(closeLimit, new Error('A page hangs.'), () => closed).catch(() => {});
    await withTimeLimit(lastRequestsLimit, new Error('A request hangs.'), () => handlers.settle()).catch(() => {});
    await this.#browser?.then((browser) => browser.close()).catch(() => {});
    loopback.close();
    this.emit('quit');
  }

  #createDialog(window: ShellWindow | null): DialogHost {
    return new DialogHost(this.#context, this.#options.dialogScript, window);
  }

  /** A browser that died is started anew when something needs it. */
  #getBrowser(): Promise<BrowserProcess> {
    if (this.#browser) return this.#browser;
    const browser = this.#startBrowser();
    const forget = () => {
      if (this.#browser === browser) this.#browser = undefined;
    };
    browser.then(({ devTools }) => void devTools.browser.closed.then(forget), forget);
    this.#browser = browser;
    return browser;
  }

  async #startBrowser(): Promise<BrowserProcess> {
    const { name, userDataFolder, isHeadless = false, hasTestPort = false } = this.#options;
    const { origin, interceptor } = this.#context;
    return BrowserProcess.start({
      appName: name,
      profileFolder: join(userDataFolder, 'page-profile'),
      origin,
      proxy: await interceptor.network.getAddress(),
      isHeadless,
      hasTestPort,
      prepare: (session) => this.#prepareBrowser(session),
      onActivate: () => this.emit('activate'),
    });
  }

  async #prepareBrowser(browser: DevToolsSession): Promise<void> {
    const { interceptor, origin } = this.#context;
    await interceptor.attach(browser);
    const grant = (...loopbackNames: string[]) => {
      const permissions = ['notifications', 'clipboardReadWrite', 'clipboardSanitizedWrite', ...loopbackNames];
      return browser.send('Browser.grantPermissions', { origin, permissions });
    };
    // Newer browsers ask before a page may reach 127.0.0.1, under changing names.
    await grant('loopbackNetwork').catch(() => grant('localNetworkAccess').catch(() => grant()));
    await browser.send('Browser.setDownloadBehavior', { behavior: 'deny' });
  }
}
