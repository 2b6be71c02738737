import { fetchPatiently, type HttpFetch } from '../../main/cloud/fetchPatiently.ts';
import { createGate } from './createGate.ts';

/** A line to the backend on which a test can keep an answer back until something else has happened. */
export function createLine() {
  const held = new Map<string, Promise<void>>();
  const line: HttpFetch = async (url, init) => {
    const response = await fetchPatiently(url, init);
    await held.get(new URL(url).pathname);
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
  return { fetch: line, hold };
}
