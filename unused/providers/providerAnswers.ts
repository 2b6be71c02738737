import { isPlainObject } from '../../shared/isPlainObject.ts';

// Reads what the providers' services answer. A path names the keys on the way to a value: "output.task_id".

export interface ProviderAnswer {
  ok: boolean;
  status: number;
  body: unknown;
}

export async function fetchAnswer(url: string, init: RequestInit): Promise<ProviderAnswer> {
  const response = await fetch(url, init);
  // A gateway's error page is no JSON; its status then tells more than the parser.
  const body: unknown = await response.json().catch((error: unknown) => {
    if (error instanceof SyntaxError) return {};
    throw error;
  });
  return { ok: response.ok, status: response.status, body };
}

export function readValue(body: unknown, path: string): unknown {
  return path.split('.').reduce((part, key) => (isPlainObject(part) ? part[key] : undefined), body);
}

export function readList(body: unknown, path: string): unknown[] {
  const value = readValue(body, path);
  return Array.isArray(value) ? value : [];
}

/** The first text that is there and not empty. */
export function findText(body: unknown, ...paths: string[]): string | undefined {
  return paths.map((path) => readValue(body, path)).find((value) => typeof value === 'string' && value !== '') as
    | string
    | undefined;
}
