import { fetchPatiently, type HttpFetch } from '../../main/cloud/fetchPatiently.ts';
import { createGate } from './createGate.ts';

/** Stands between the app and the backend: it sees each request, and answers it with `send` or in its own way. */
export type Meddler = (path: string, send: () => Promise<Response>) => Promise<Response>;

/** A line to the backend on which a test can keep an answer back until something else has happened, or spoil it. */
export function createLine() {
  const held = new Map<string, Promise<void>>();
  let meddler: Meddler = (_path, send) => send();
  const line: HttpFetch = async (url, init) => {
    const path = new URL(url).pathname;
    const response = await meddler(path, () => fetchPatiently(url, init));
    await held.get(path);
    return response;
  };
  /** Holds the answers of a path; the function that it gives lets them through. */
  const hold = (path: string): (() => void) => {
    const { opened, open } = createGate();
    held.set(path, opened);
    return () => {
      held.delete(path);
      open();
    };
  };
  return { fetch: line, hold, meddle: (next: Meddler) => void (meddler = next) };
}
