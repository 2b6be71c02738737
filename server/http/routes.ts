import type { Call } from './Call.ts';

/** Answers a `Reply`, or the record to send as JSON. */
export type Handler = (call: Call) => unknown;

/** Handlers under "METHOD /path"; "*" stands for one part of the path. */
export type Routes = Record<string, Handler>;

export interface Route {
  method: string;
  pattern: RegExp;
  needsUser: boolean;
  handle: Handler;
}

export function listRoutes(routes: Routes, needsUser: boolean): Route[] {
  return Object.entries(routes).map(([name, handle]) => {
    const [method = '', path = ''] = name.split(' ');
    return { method, pattern: createPathPattern(path), needsUser, handle };
  });
}

export const createPathPattern = (path: string): RegExp => new RegExp(`^${path.replaceAll('*', '([^/]+)')}$`);

/** The open parts of a path that fits, else null. */
export function matchPath(pattern: RegExp, path: string): string[] | null {
  const match = pattern.exec(path);
  try {
    return match && match.slice(1).map((part) => decodeURIComponent(part));
  } catch {
    return null; // broken escapes
  }
}
