import { readFile } from 'node:fs/promises';
import { extname, resolve, sep } from 'node:path';

const mimeTypes: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript',
  '.css': 'text/css',
  '.json': 'application/json',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.webp': 'image/webp',
  '.mp4': 'video/mp4',
  '.woff2': 'font/woff2',
  '.wasm': 'application/wasm',
};

/** Where the app's page comes from: its built files, or a development server in their place. */
export interface PageSource {
  pageFolder: string;
  developmentServer?: string | null;
}

/** Answers the page's request for one of its own files. */
export async function createPageResponse(url: URL, { pageFolder, developmentServer }: PageSource): Promise<Response> {
  if (developmentServer) return fetch(new URL(url.pathname + url.search, developmentServer));
  const root = resolve(pageFolder) + sep;
  const file = resolve(root, `.${decodeURIComponent(url.pathname)}`);
  if (!file.startsWith(root)) return new Response(null, { status: 404 });
  const type = mimeTypes[extname(file).toLowerCase()] ?? 'application/octet-stream';
  return new Response(await readFile(file), { headers: { 'Content-Type': type } });
}
