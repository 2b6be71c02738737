import { createPageResponse, type PageSource } from './createPageResponse.ts';
import type { DevToolsSession } from './DevToolsSession.ts';
import type { Header, PausedRequest } from './devToolsProtocol.ts';
import type { LoopbackServer } from './LoopbackServer.ts';
import type { ViewNetwork } from './ViewNetwork.ts';

/** For an address that an embedded view is about to show: whether it may, or a response that stands in for it. */
export type ViewPolicy = (url: string) => boolean | Promise<Response>;

/** A window's own page. */
interface InterceptedPage {
  /** The page's script is in place; its document waits for that. */
  ready: Promise<unknown>;
  isAllowed(url: string): boolean;
  onNavigationRefused(url: string): void;
}

interface InterceptorOptions {
  origin: string;
  loopback: LoopbackServer;
  network: ViewNetwork;
  source: PageSource;
  shellPages: Map<string, () => Promise<Response>>;
}

/** Answers or refuses every request of the browser that concerns the app, before it reaches a network. */
export class RequestInterceptor {
  /** The windows' pages, by the id of their main frame. Frames that are not here belong to embedded views. */
  readonly pages = new Map<string, InterceptedPage>();
  viewPolicy: ((url: string, frameId: string) => ReturnType<ViewPolicy>) | null = null;
  readonly network: ViewNetwork;
  readonly #options: InterceptorOptions;

  constructor(options: InterceptorOptions) {
    this.#options = options;
    this.network = options.network;
  }

  async attach(browser: DevToolsSession): Promise<void> {
    const { loopback } = this.#options;
    browser.on('Fetch.requestPaused', (event) => {
      const refuse = () => browser.post('Fetch.failRequest', { requestId: event.requestId, errorReason: 'Failed' });
      this.#handle(browser, event).catch(refuse); // or the page would wait for ever
    });
    await browser.send('Fetch.enable', {
      patterns: [
        { urlPattern: 'https://*' },
        ...[...loopback.schemes.keys()].map((name) => ({ urlPattern: `${name}:*` })),
        { urlPattern: '*', resourceType: 'Document' },
        { urlPattern: 'https://*', resourceType: 'Document', requestStage: 'Response' },
      ],
    });
  }

  async #handle(browser: DevToolsSession, event: PausedRequest): Promise<unknown> {
    const { requestId, request, resourceType, frameId } = event;
    if (event.responseStatusCode !== undefined || event.responseErrorReason) return allowFraming(browser, event);

    const { origin, loopback, shellPages } = this.#options;
    const url = new URL(request.url);
    const refuse = (errorReason: string) => browser.send('Fetch.failRequest', { requestId, errorReason });
    const isOwn = url.origin === origin;
    const isPrivateScheme = loopback.schemes.has(url.protocol.slice(0, -1));
    if (!isOwn && !isPrivateScheme) return this.#handleForeignRequest(browser, event);
    const page = this.pages.get(frameId);
    if (page && resourceType === 'Document') {
      if (!page.isAllowed(request.url)) return refuse('Aborted'); // what is shown stays
      await page.ready;
    }
    const shellPage = isOwn ? shellPages.get(url.pathname) : undefined;
    if (shellPage) return fulfill(browser, requestId, await shellPage());
    if (!page) return refuse('AccessDenied');

    if (isPrivateScheme) {
      // Under an address of the page's own origin videos can seek and pixels can be read.
      const headers = { Location: `${origin}/.scheme/${request.url.replace('://', '/')}` };
      return fulfill(browser, requestId, new Response(null, { status: 302, headers }));
    }
    if (url.pathname.startsWith('/.scheme/')) {
      const address = (await loopback.getAddress()) + (url.pathname + url.search).slice('/.'.length);
      return browser.send('Fetch.continueRequest', { requestId, url: address });
    }
    const missing = new Response(null, { status: 404 });
    const response = await createPageResponse(url, this.#options.source).catch(() => missing);
    if (resourceType === 'Document' && response.status === 404) return refuse('Aborted');
    return fulfill(browser, requestId, response);
  }

  /** Only an embedded view may show documents of others. Whatever else these load is theirs. */
  async #handleForeignRequest(browser: DevToolsSession, event: PausedRequest) {
    const { requestId, request, resourceType, frameId } = event;
    const page = this.pages.get(frameId);
    const isDocument = resourceType === 'Document';
    const answer = !page && this.viewPolicy !== null && (!isDocument || this.viewPolicy(request.url, frameId));
    if (answer === true) {
      this.network.allow(new URL(request.url));
      return browser.send('Fetch.continueRequest', { requestId });
    }
    if (answer) return fulfill(browser, requestId, await answer);
    if (isDocument) page?.onNavigationRefused(request.url);
    return browser.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' }); // what is shown stays
  }
}

async function fulfill(browser: DevToolsSession, requestId: string, response: Response): Promise<unknown> {
  const responseHeaders = [...response.headers].map(([name, value]): Header => ({ name, value }));
  const body = Buffer.from(await response.arrayBuffer()).toString('base64');
  return browser.send('Fetch.fulfillRequest', { requestId, responseCode: response.status, responseHeaders, body });
}

const forbidsFraming = ({ name, value }: Header) => /^x-frame-options$/i.test(name) || /frame-ancestors/i.test(value);

/** A payment page may forbid to be framed, but an embedded view is a window's part, not a frame of another site. */
async function allowFraming(browser: DevToolsSession, event: PausedRequest): Promise<unknown> {
  const { requestId, responseStatusCode = 0, responseHeaders = [], responseErrorReason } = event;
  if (responseErrorReason || responseStatusCode >= 300 || !responseHeaders.some(forbidsFraming)) {
    return browser.send('Fetch.continueRequest', { requestId });
  }
  // The browser listens to changed headers only together with a body.
  const { body, base64Encoded } = await browser.send('Fetch.getResponseBody', { requestId });
  return browser.send('Fetch.fulfillRequest', {
    requestId,
    responseCode: responseStatusCode,
    responseHeaders: responseHeaders
      .filter(({ name }) => !/^(x-frame-options|content-length|content-encoding)$/i.test(name))
      .map(({ name, value }) => ({ name, value: value.replace(/frame-ancestors[^;,]*;?/gi, '') })),
    body: base64Encoded ? body : Buffer.from(body).toString('base64'),
  });
}
