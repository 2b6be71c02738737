import { bindingName } from './PageChannel.ts';

interface PageScriptOptions {
  preload: string;
  loopbackAddress: string;
  isDevelopment: boolean;
  hasMenu: boolean;
}

/**
 * The script that runs first in every document of a window. It takes the way to the main process away from all of
 * them, and gives it to the preload of the window's own page. A document that a script has made, as under a `blob:`
 * address, is not that page.
 */
export function createPageScript({ preload, ...options }: PageScriptOptions): string {
  const connection = JSON.stringify({ ...options, platform: process.platform });
  return `(() => {
  const send = globalThis.${bindingName};
  delete globalThis.${bindingName};
  if (!send || window.top !== window || location.protocol !== 'https:') return;
  const shellConnection = { send, ...${connection} };
  ${preload}
})();`;
}
