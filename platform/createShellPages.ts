/*
 * Builds the shell's own documents as a map from path to a function that makes the response. Name
 * and colours are fixed in the texts when the map is built, whereas the icon file is read anew at
 * each request, so a missing one fails only that request.
 */
import { readFile } from 'node:fs/promises';

/** How the app looks to the system. */
export interface AppAppearance {
  name: string;
  /** A square PNG file. */
  icon: string;
  themeColor: string;
  backgroundColor: string;
}

type ShellPages = Map<string, () => Promise<Response>>;

/** The shell's own documents, by their path. */
export function createShellPages({ name, icon, themeColor, backgroundColor }: AppAppearance): ShellPages {
  // The browser tries `display_override` first and falls back to `display` where it doesn't
  // support that mode.
  const manifest = {
    id: '/',
    name,
    short_name: name,
    lang: 'zh-CN',
    start_url: '/.shell/start.html',
    scope: '/',
    display: 'standalone',
    display_override: ['window-controls-overlay'],
    theme_color: themeColor,
    background_color: backgroundColor,
    icons: [{ src: '/.shell/icon.png', sizes: '512x512', type: 'image/png' }],
  };
  const head = `<!doctype html><html lang="zh-CN" translate="no"><meta charset="utf-8"><title>${name}</title>`;
  const pages: Record<string, [type: string, body: string, policy?: string]> = {
    '/.shell/install.html': ['text/html', `${head}<link rel="manifest" href="/.shell/app.webmanifest">`],
    '/.shell/app.webmanifest': ['application/manifest+json', JSON.stringify(manifest)],
    '/.shell/dialog.html': ['text/html', `${head}<link rel="manifest" href="/.shell/app.webmanifest">`],
    '/.shell/view.html': [
      'text/html',
      `${head}<style>html,body,iframe{display:block;width:100%;height:100%;margin:0;border:0}</style><body>`,
      "default-src 'none'; style-src 'unsafe-inline'; frame-src https:",
    ],
  };
  const responses: ShellPages = new Map();
  // An entry without a third item may load only from its own origin; view.html brings its own
  // policy, as it needs an inline style and https frames.
  for (const [path, [type, body, policy = "default-src 'self'"]] of Object.entries(pages)) {
    const headers = { 'Content-Type': `${type}; charset=utf-8`, 'Content-Security-Policy': policy };
    // A body can be read only once, so each call makes a new response.
    responses.set(path, async () => new Response(body, { headers }));
  }
  responses.set(
    '/.shell/icon.png',
    async () => new Response(await readFile(icon), { headers: { 'Content-Type': 'image/png' } }),
  );
  return responses;
}
