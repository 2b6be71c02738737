/*
 * Receives what the page sends through a binding, hands it to the callbacks in the options, and
 * sends answers and events back by calling a function in the page. Text over a limit and byte
 * arrays travel through the loopback server, with only their keys in the message. Answers go to
 * the document that asked, events to the current one.
 */
import { findObstacle } from '../shared/node/findObstacle.ts';
import type { DevToolsSession } from './DevToolsSession.ts';
import type { DevToolsEvents } from './devToolsProtocol.ts';
import type { LoopbackServer } from './LoopbackServer.ts';
import { longText, pack, type PageMessage, type ShellMessage, unpack } from './messages.ts';

interface PageChannelOptions {
  session: DevToolsSession;
  frameId: string;
  loopback: LoopbackServer;
  answer: (channel: string, args: unknown[]) => Promise<unknown>;
  onOpenRequest: (url: string) => void;
  onResized: (width: number, height: number) => void;
}

/** The name under which the browser gives the page its way to the main process. */
export const bindingName = 'shellSend';

/** The main process's end of the messages between it and one page. */
export class PageChannel {
  readonly #options: PageChannelOptions;
  /** The page's current document. */
  #contextId = 0;

  constructor(options: PageChannelOptions) {
    this.#options = options;
    const { session, frameId } = options;
    // Each new document brings a new context, and its id replaces the old one. Contexts of other
    // frames, and those that aren't a frame's default, are passed over.
    session.on('Runtime.executionContextCreated', ({ context }) => {
      if (context.auxData?.isDefault && context.auxData.frameId === frameId) this.#contextId = context.id;
    });
    session.on('Runtime.bindingCalled', (event) => this.#receive(event));
  }

  /** Nothing happens when the page is gone. */
  sendEvent(channel: string, args: unknown[]): void {
    this.#send({ kind: 'event', channel, args }, this.#contextId);
  }

  #receive({ name, payload, executionContextId }: DevToolsEvents['Runtime.bindingCalled']): void {
    if (name !== bindingName) return;
    const { loopback, answer, onOpenRequest, onResized } = this.#options;
    const load = (key: string) => loopback.take(key);
    const { longTextKey } = JSON.parse(payload) as { longTextKey?: string };
    // Taking the bytes also removes them from the loopback server, so a key works once.
    const text = longTextKey ? Buffer.from(load(longTextKey) ?? []).toString() : payload;
    const message = unpack(text, load) as PageMessage;
    switch (message.kind) {
      case 'open':
        onOpenRequest(message.url);
        break;
      case 'resized':
        onResized(message.width, message.height);
        break;
      case 'request':
        // The context comes from the call, not from the field: the page may load another document
        // before the answer is ready, and that one never made this request.
        this.#reply(message.id, executionContextId, answer(message.channel, message.args));
        break;
      case 'locate-files':
        this.#reply(message.id, executionContextId, this.#locateFiles(message, executionContextId));
        break;
    }
  }

  #reply(id: number, contextId: number, answer: Promise<unknown>): void {
    answer
      .then((value) => this.#send({ kind: 'answer', id, value }, contextId))
      .catch((error: unknown) => {
        const reason = error instanceof Error ? error.message : String(error);
        this.#send({ kind: 'failure', id, message: reason, obstacle: findObstacle(error) }, contextId);
      });
  }

  #send(message: ShellMessage, executionContextId: number): void {
    const { session, loopback } = this.#options;
    const text = pack(message, (bytes) => loopback.put(bytes));
    const value = text.length > longText ? JSON.stringify({ longTextKey: loopback.put(Buffer.from(text)) }) : text;
    // A context that has gone meanwhile makes this command fail, which post ignores.
    session.post('Runtime.callFunctionOn', {
      functionDeclaration: '(text) => shellPage.receive(text)',
      executionContextId,
      arguments: [{ value }],
    });
  }

  /** The paths of files that the page holds; only the browser knows them. */
  #locateFiles({ id, count }: { id: number; count: number }, contextId: number): Promise<string[]> {
    const { session } = this.#options;
    // For a count of 2 this asks for the files 0 and 1 at once, and the paths keep that order
    // whichever comes first. A file whose path the browser can't tell gives an empty string, but a
    // failed evaluation fails the whole request.
    const locate = async (index: number) => {
      const expression = `shellPage.getFile(${id}, ${index})`;
      const { result } = await session.send('Runtime.evaluate', { expression, contextId });
      const { path } = await session.send('DOM.getFileInfo', { objectId: result.objectId }).catch(() => ({ path: '' }));
      // The browser keeps the file's object alive for the handle, so it is released once the path
      // has been asked for.
      session.post('Runtime.releaseObject', { objectId: result.objectId });
      return path;
    };
    return Promise.all(Array.from({ length: count }, (_, index) => locate(index)));
  }
}
