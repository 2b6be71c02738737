/** The vendor's cloud API. */
export const DEFAULT_BACKEND_URL = 'https://api.tovira.example';

export function getExplicitBackendUrl(env: NodeJS.ProcessEnv = process.env): string | null {
  // The first name wins. A blank value trims to an empty string and counts as unset, hence || and
  // not ??.
  const configured = env.LENSMORA_BACKEND_URL?.trim() || env.VANTELO_BACKEND_URL?.trim();
  return configured ? withoutTrailingSlashes(configured) : null;
}

export function resolveBackendUrl(env: NodeJS.ProcessEnv = process.env): string {
  return getExplicitBackendUrl(env) ?? DEFAULT_BACKEND_URL;
}

export function withoutTrailingSlashes(url: string): string {
  // "host/api//" becomes "host/api", so a path with its own leading slash can follow.
  return url.replace(/\/+$/, '');
}
