import type { Call } from './Call.ts';

/** Answers a `Reply`, or the record to send as JSON. */
export type Handler = (call: Call) => unknown;

/** Handlers under "METHOD /path"; "*" stands for one part of the path. */
export type Routes = Record<string, Handler>;

export interface Route {
  method: string;
  segments: string[];
  needsUser: boolean;
  handle: Handler;
}

export function listRoutes(routes: Routes, needsUser: boolean): Route[] {
  return Object.entries(routes).map(([name, handle]) => {
    const [method = '', path = ''] = name.split(' ');
    return { method, segments: path.split('/'), needsUser, handle };
  });
}

/** The open parts of a path that fits, else null. */
export function matchPath(segments: string[], path: string): string[] | null {
  const given = path.split('/');
  if (given.length !== segments.length) return null;
  const parts: string[] = [];
  for (const [index, segment] of segments.entries()) {
    const part = given[index] ?? '';
    if (segment === '*') parts.push(part);
    else if (segment !== part) return null;
  }
  return parts;
}
