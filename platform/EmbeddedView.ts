import type { DevToolsSession } from './DevToolsSession.ts';
import { PageObject } from './PageObject.ts';
import type { ViewPolicy } from './RequestInterceptor.ts';

import type { ShellContext } from './ShellContext.ts';
import type { ShellWindow } from './ShellWindow.ts';
import { withTimeLimit } from './withTimeLimit.ts';

/** A rectangle of the window's page, in its layout pixels. */
export interface ViewBounds {
  x: number;
  y: number;
  width: number;
  height: number;
}

const loadLimit = 30_000;
const clearLimit = 1000;

/** Creates the frame inside a frame of our own, whose policy allows what the page's own policy doesn't. */
const drawView = `(() => {
  const view = document.createElement('div');
  const outer = document.createElement('iframe');
  const inner = document.createElement('iframe');
  view.popover = 'manual';
  view.style.cssText = 'position:fixed;inset:auto;margin:0;padding:0;border:0;overflow:hidden;background:#fff';
  outer.style.cssText = 'border:0;width:100%;height:100%';
  outer.src = '/.shell/view.html';
  Object.assign(inner, {
    credentialless: true,
    sandbox: 'allow-scripts allow-same-origin allow-forms',
    allow: '',
    referrerPolicy: 'no-referrer',
  });
  view.attachShadow({ mode: 'closed' }).append(outer);
  view.place = ({ x, y, width, height }) => {
    Object.assign(view.style, { left: x + 'px', top: y + 'px', width: width + 'px', height: height + 'px' });
  };
  view.load = (url) => new Promise((resolve) => {
    outer.onload = () => {
      Object.assign(inner, { src: url, onload: () => resolve() });
      outer.contentDocument.body.append(inner);
    };
    // A modal dialog lets nobody reach what lies outside it.
    const around = [...document.querySelectorAll('dialog:modal')].at(-1) ?? document.documentElement;
    around.append(view);
    view.showPopover();
  });
  return view;
})()`;

const clearStorage = `(async () => {
  localStorage.clear();
  sessionStorage.clear();
  for (const { name } of await indexedDB.databases()) indexedDB.deleteDatabase(name);
})()`;

/**
 * A foreign page over a rectangle of a window: in a process of its own, with storage that starts empty, without
 * pop-ups, downloads, permissions or a way to the page around it. There is one at a time.
 */
export class EmbeddedView {
  readonly #context: ShellContext;
  readonly #window: ShellWindow;
  readonly #policy: ViewPolicy;
  /** The element that holds the frame. */
  #element: PageObject | undefined;
  #frame: DevToolsSession | undefined;
  #abort: (reason: string) => void = () => {};

  constructor(context: ShellContext, window: ShellWindow, policy: ViewPolicy) {
    this.#context = context;
    this.#window = window;
    this.#policy = policy;
  }

  /** Fails when the page can't be loaded. */
  async load(url: string, bounds: ViewBounds): Promise<void> {
    await this.close();
    const aborted = new Promise<never>((_, reject) => {
      this.#abort = (reason) => reject(new Error(reason));
    });
    try {
      await withTimeLimit(Promise.race([this.#load(url, bounds), aborted]), loadLimit, 'The page takes too long.');
    } catch (error) {
      await this.close();
      throw error;
    }
  }

  async setBounds(bounds: ViewBounds): Promise<void> {
    await this.#element?.call('place', bounds);
  }

  async close(): Promise<void> {
    this.#abort('The view was closed.');
    this.#context.interceptor.viewPolicy = null;
    const element = this.#element;
    const frame = this.#frame;
    this.#element = this.#frame = undefined;
    try {
      await element?.call('hidePopover');
      const cleared = frame?.send('Runtime.evaluate', { expression: clearStorage, awaitPromise: true });
      await withTimeLimit(Promise.resolve(cleared), clearLimit, '').catch(() => {});
      await element?.call('remove');
    } catch {
      // The page has gone, and the view with it.
    }
  }

  async #load(url: string, bounds: ViewBounds): Promise<void> {
    const { page } = await this.#window.opened;
    let ownFrameId: string | undefined;
    this.#context.interceptor.viewPolicy = (address, frameId) => {
      ownFrameId ??= frameId;
      const answer = this.#policy(address);
      // The frame would stay as it is and report nothing.
      if (!answer && frameId === ownFrameId) this.#abort('The page may not be shown.');
      return answer;
    };
    await page.session.send('Network.clearBrowserCookies'); // the app itself has none
    const attached = new Promise<DevToolsSession>((resolve) => {
      const unsubscribe = page.session.on('Target.attachedToTarget', ({ sessionId, targetInfo }) => {
        if (targetInfo.type !== 'iframe') return;
        unsubscribe();
        resolve(page.session.getChild(sessionId));
      });
    });
    this.#element = await PageObject.create(page, drawView);
    await this.#element.call('place', bounds);
    [this.#frame] = await Promise.all([attached, this.#element.call('load', url)]);
    const { result } = await this.#frame.send('Runtime.evaluate', { expression: 'location.protocol' });
    if (result.value !== 'https:') throw new Error('The page could not be loaded.');
  }
}
