import { delay } from '../shared/node/delay.ts';
import { withTimeLimit } from '../shared/withTimeLimit.ts';
import type { DevToolsSession } from './DevToolsSession.ts';
import { PageObject } from './PageObject.ts';
import type { RequestInterceptor, ViewPolicy } from './RequestInterceptor.ts';
import type { ShellWindow } from './ShellWindow.ts';

/** A rectangle of the window's page, in its layout pixels. */
export interface ViewBounds {
  x: number;
  y: number;
  width: number;
  height: number;
}

const loadLimit = 30_000;
const clearLimit = 1000;
const lookPause = 100;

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
  view.load = ({ url, bounds }) => new Promise((resolve) => {
    view.place(bounds);
    outer.onload = () => {
      Object.assign(inner, { src: url, onload: () => resolve() });
      outer.contentDocument.body.append(inner);
    };
    // The page may lay a question over this place, and the view would lie over the question.
    const place = document.elementFromPoint(bounds.x + bounds.width / 2, bounds.y + bounds.height / 2);
    new MutationObserver((_changes, observer) => {
      if (!view.isConnected) observer.disconnect();
      view.style.visibility = place?.closest('[inert]') ? 'hidden' : 'visible';
    }).observe(document, { subtree: true, attributeFilter: ['inert'] });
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

/** Whether all of the page's own text is there. One of its pictures may keep it loading for ever. */
async function isDrawn(frame: DevToolsSession): Promise<boolean> {
  const expression = `location.protocol === 'https:' && document.readyState !== 'loading'`;
  const answer = await frame.send('Runtime.evaluate', { expression }).catch(() => undefined); // it is just changing
  return answer?.result.value === true;
}

/**
 * A foreign page over a rectangle of a window: in a process of its own, with storage that starts empty, without
 * pop-ups, downloads, permissions or a way to the page around it. There is one at a time.
 */
export class EmbeddedView {
  readonly #interceptor: RequestInterceptor;
  readonly #window: ShellWindow;
  readonly #policy: ViewPolicy;
  /** The element that holds the frame. */
  #element: PageObject | undefined;
  #frame: DevToolsSession | undefined;
  #loading = new AbortController();
  #installedPolicy: RequestInterceptor['viewPolicy'] = null;

  constructor(interceptor: RequestInterceptor, window: ShellWindow, policy: ViewPolicy) {
    this.#interceptor = interceptor;
    this.#window = window;
    this.#policy = policy;
  }

  /** Fails when the page can't be loaded. */
  async load(url: string, bounds: ViewBounds): Promise<void> {
    const emptied = this.close();
    const loading = (this.#loading = new AbortController());
    const aborted = new Promise<never>((_, reject) => {
      loading.signal.addEventListener('abort', () => reject(loading.signal.reason));
    });
    const loaded = Promise.race([emptied.then(() => this.#load(url, bounds, loading)), aborted]);
    try {
      await withTimeLimit(loadLimit, new Error('The page takes too long.'), () => loaded);
    } catch (error) {
      if (this.#loading === loading) await this.close();
      throw error;
    }
  }

  async setBounds(bounds: ViewBounds): Promise<void> {
    await this.#element?.call('place', bounds);
  }

  async close(): Promise<void> {
    this.#loading.abort(new Error('The view was closed.'));
    if (this.#interceptor.viewPolicy === this.#installedPolicy) {
      this.#interceptor.viewPolicy = null;
      this.#interceptor.network.forget();
    }
    const element = this.#element;
    const frame = this.#frame;
    this.#element = this.#frame = undefined;
    try {
      await element?.call('hidePopover');
      const clear = async () => frame?.send('Runtime.evaluate', { expression: clearStorage, awaitPromise: true });
      await withTimeLimit(clearLimit, new Error('The view hangs.'), clear).catch(() => {});
      await element?.call('remove');
    } catch {
      // The page has gone, and the view with it.
    }
  }

  async #load(url: string, bounds: ViewBounds, loading: AbortController): Promise<void> {
    const { page } = await this.#window.opened;
    loading.signal.throwIfAborted();
    this.#installPolicy(loading);
    await page.session.send('Network.clearBrowserCookies'); // the app itself has none
    const element = await PageObject.create(page, drawView);
    loading.signal.throwIfAborted();
    this.#element = element;
    const attached = new Promise<DevToolsSession>((resolve) => {
      const unsubscribe = page.session.on('Target.attachedToTarget', ({ sessionId, targetInfo }) => {
        if (targetInfo.type !== 'iframe') return;
        unsubscribe();
        resolve(page.session.getChild(sessionId));
      });
    });
    const loaded = element.call('load', { url, bounds }).then(() => true);
    const frame = (this.#frame = await Promise.race([attached, loaded.then(() => attached)]));
    let hasLoaded = false;
    while (!(await isDrawn(frame))) {
      loading.signal.throwIfAborted();
      if (hasLoaded) throw new Error('The page could not be loaded.');
      hasLoaded = (await Promise.race([loaded, delay(lookPause)])) ?? false;
    }
  }

  #installPolicy(loading: AbortController): void {
    let ownFrameId: string | undefined;
    this.#installedPolicy = (url, frameId) => {
      ownFrameId ??= frameId;
      const answer = this.#policy(url);
      // Where the view goes is limited, not what its page shows.
      if (frameId !== ownFrameId) return answer || url.startsWith('https:');
      // The frame would stay as it is and report nothing.
      if (!answer) loading.abort(new Error('The page may not be shown.'));
      return answer;
    };
    this.#interceptor.viewPolicy = this.#installedPolicy;
  }
}
