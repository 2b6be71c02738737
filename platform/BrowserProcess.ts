import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import type { Readable, Writable } from 'node:stream';
import { setTimeout as delay } from 'node:timers/promises';
import { succeeds } from '../shared/succeeds.ts';
import { withTimeLimit } from '../shared/withTimeLimit.ts';
import { createBrowserArguments } from './createBrowserArguments.ts';
import { DevToolsPipe } from './DevToolsPipe.ts';
import type { DevToolsSession } from './DevToolsSession.ts';
import type { DevToolsEvents } from './devToolsProtocol.ts';
import { findBrowser } from './findBrowser.ts';
import {
  findWritableProfile,
  getAppId,
  hideMenuPrograms,
  prepareProfile,
  removeSocketFolder,
} from './prepareProfile.ts';
import { removeUninstallEntry } from './removeUninstallEntry.ts';
import { replaceShortcuts } from './replaceShortcuts.ts';

export interface BrowserOptions {
  appName: string;
  profileFolder: string;
  /** The origin of the app's own pages. */
  origin: string;
  isHeadless: boolean;
  hasTestPort: boolean;
  /** The way to everything that is not on this computer. */
  proxy: string;
  /** Runs before any page can load. */
  prepare(browser: DevToolsSession): Promise<void>;
  /** The system opened a window of the app that nobody here asked for. */
  onActivate(): void;
}

export interface PageTarget {
  id: string;
  session: DevToolsSession;
}

type PageSetUp = (page: PageTarget) => void;

const startLimit = 20_000;
const endLimit = 2000;
/** With a full disk the browser never answers for its apps. */
const appLimit = 8000;
/** A browser whose main process was killed needs a moment to leave the profile. */
const profileAttempts = 8;

/** The running browser, without a window of its own. */
export class BrowserProcess {
  readonly devTools: DevToolsPipe;
  readonly #child: ChildProcess;
  /** Null when it was killed. */
  readonly #exitCode: Promise<number | null>;
  readonly #options: BrowserOptions;
  #hasApps = false;
  /** The pages that are about to open. */
  readonly #expected = new Map<PageSetUp, { url: string; resolve: PageSetUp }>();

  private constructor(executable: string, options: BrowserOptions) {
    const { profileFolder } = options;
    const env = { ...process.env };
    if (process.platform === 'linux') env['PATH'] = hideMenuPrograms(profileFolder, env['PATH']);
    this.#options = options;
    this.#child = spawn(executable, createBrowserArguments(options), {
      stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'],
      env,
      // A signal to the app's group is the app's to hear: its page still has to save. The browser ends with the pipe.
      detached: process.platform !== 'win32',
    });
    this.#child.on('error', () => {}); // the pipe closes as well
    this.#child.once('exit', () => removeSocketFolder(profileFolder, this.#child.pid));
    this.#exitCode = new Promise((resolve) => this.#child.once('exit', resolve));
    this.devTools = new DevToolsPipe(this.#child.stdio[3] as Writable, this.#child.stdio[4] as Readable);
  }

  static async start(wanted: BrowserOptions): Promise<BrowserProcess> {
    const executable = findBrowser();
    if (!executable) throw new Error('没有找到可用的浏览器内核，请安装 Edge、Chrome 或 Chromium 后重试。');
    const options = { ...wanted, profileFolder: findWritableProfile(wanted.profileFolder) };
    for (let attempt = 1; ; attempt++) {
      prepareProfile(options.profileFolder, options.origin);
      const browser = new BrowserProcess(executable, options);
      try {
        await withTimeLimit(startLimit, new Error('浏览器内核没有响应，请重试。'), () => browser.#prepare());
        void browser.#hideInstalledPage();
        return browser;
      } catch (error) {
        const endedByItself = browser.devTools.browser.isClosed;
        await browser.close();
        if (!endedByItself) throw error;
        if (attempt === profileAttempts) {
          throw new Error(
            '浏览器内核启动后立即退出，请结束仍在后台运行的Tovira浏览器进程，并确认桌面显示可用后重试。',
            { cause: error },
          );
        }
        await delay(250);
      }
    }
  }

  /** Opens one of the origin's addresses in an app window. `setUp` runs as soon as the page exists. */
  async openPage(url: string, setUp: PageSetUp): Promise<PageTarget> {
    const { browser } = this.devTools;
    const opened = new Promise<PageTarget>((resolve) => this.#expected.set(setUp, { url, resolve }));
    try {
      const isLaunched = this.#hasApps && (await this.#launchApp(url));
      if (!isLaunched) await browser.send('Target.createTarget', { url, newWindow: true });
      return await withTimeLimit(startLimit, new Error('窗口没有打开，请重试。'), () => opened);
    } finally {
      this.#expected.delete(setUp);
    }
  }

  /** Whether a browser that nobody here has closed ended in order: the system does that when the user's session ends. */
  async hasEndedWithSession(): Promise<boolean> {
    const hang = new Error('The browser does not end.');
    return (await withTimeLimit(endLimit, hang, () => this.#exitCode).catch(() => null)) === 0;
  }

  /** The browser ends, or is ended. */
  async close(): Promise<void> {
    if (this.#child.pid === undefined || this.#child.exitCode !== null || this.#child.signalCode !== null) return;
    const ended = once(this.#child, 'exit');
    this.devTools.browser.post('Browser.close');
    const timer = setTimeout(() => this.#child.kill('SIGKILL'), endLimit);
    await ended;
    clearTimeout(timer);
    await this.#hideInstalledPage();
  }

  /** To the user there is one app, and no page that is installed beside it. */
  async #hideInstalledPage(): Promise<void> {
    if (process.platform !== 'win32') return;
    const { appName, origin } = this.#options;
    const pageAppId = getAppId(origin);
    // Where that fails, the next start tries again.
    await Promise.all([
      replaceShortcuts(appName, pageAppId).catch(console.warn),
      removeUninstallEntry(pageAppId).catch(console.warn),
    ]);
  }

  async #prepare(): Promise<void> {
    const { browser } = this.devTools;
    await this.#options.prepare(browser);
    const silence = new Error('The browser does not install apps.');
    // Ordinary windows serve as well.
    this.#hasApps = await succeeds(withTimeLimit(appLimit, silence, () => this.#installApp()));
    browser.on('Target.attachedToTarget', (event) => this.#attach(event));
    await browser.send('Target.setAutoAttach', { autoAttach: true, waitForDebuggerOnStart: true, flatten: true });
  }

  async #launchApp(url: string): Promise<boolean> {
    const launch = () => this.devTools.browser.send('PWA.launch', { manifestId: `${this.#options.origin}/`, url });
    // The user may have removed it with the browser's menu.
    return succeeds(launch().catch(() => this.#installApp().then(launch)));
  }

  /** Only an installed app may draw its own title bar. */
  async #installApp(): Promise<void> {
    const { browser } = this.devTools;
    const manifestId = `${this.#options.origin}/`;
    if (await succeeds(browser.send('PWA.getOsAppState', { manifestId }))) return;
    await browser.send('PWA.install', { manifestId, installUrlOrBundleUrl: `${manifestId}.shell/install.html` });
    await browser.send('PWA.changeAppUserSettings', { manifestId, displayMode: 'standalone' });
  }

  #attach({ sessionId, targetInfo, waitingForDebugger }: DevToolsEvents['Target.attachedToTarget']): void {
    const session = this.devTools.getSession(sessionId);
    const { targetId: id, type, url } = targetInfo;
    if (type !== 'page') {
      if (waitingForDebugger) session.post('Runtime.runIfWaitingForDebugger');
      return;
    }
    for (const [setUp, expected] of this.#expected) {
      if (expected.url !== url) continue;
      this.#expected.delete(setUp);
      setUp({ id, session });
      session.post('Runtime.runIfWaitingForDebugger');
      expected.resolve({ id, session });
      return;
    }
    this.devTools.browser.post('Target.closeTarget', { targetId: id }); // a window that nobody asked for
    if (url.startsWith(this.#options.origin)) this.#options.onActivate();
  }
}
