/*
 * Connects the handler to the messages of a worker thread, and does nothing where a document
 * exists.
 */
import { createPixelWorkerHandler } from './createPixelWorkerHandler.ts';
import type { PixelWorkerRequest } from './PixelWorkerMessage.ts';

if (!('document' in globalThis)) {
  const handle = createPixelWorkerHandler((message, transfer) => globalThis.postMessage(message, { transfer }));
  globalThis.addEventListener('message', (event: MessageEvent<PixelWorkerRequest>) => void handle(event.data));
}
