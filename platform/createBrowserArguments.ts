import type { BrowserOptions } from './BrowserProcess.ts';

/** Without a window the browser finds no mouse, and shows what waits for one as on a touch screen. */
const mouse = '--blink-settings=primaryHoverType=2,availableHoverTypes=2,primaryPointerType=4,availablePointerTypes=4';

export function createBrowserArguments(options: BrowserOptions): string[] {
  const isRoot = process.platform === 'linux' && process.getuid?.() === 0;
  return [
    '--remote-debugging-pipe',
    '--no-startup-window',
    `--user-data-dir=${options.profileFolder}`,

    // No greeting, no question, no menu of the browser's own.
    '--no-first-run',
    '--no-default-browser-check',
    '--hide-crash-restore-bubble',
    '--disable-search-engine-choice-screen',
    '--disable-extensions',

    // The browser calls its maker whatever its switches say: without names it reaches only whom the proxy lets it.
    `--proxy-server=http://${options.proxy}`,
    '--host-resolver-rules=MAP * ~NOTFOUND, EXCLUDE localhost, EXCLUDE *.localhost, EXCLUDE 127.0.0.1',
    '--disable-background-networking',
    '--disable-component-update',
    '--disable-sync',
    '--disable-domain-reliability',
    '--disable-breakpad',
    '--no-pings',

    // The page works on its queues while the window is minimised or covered.
    '--disable-background-timer-throttling',
    '--disable-renderer-backgrounding',
    '--disable-backgrounding-occluded-windows',
    '--disable-features=IntensiveWakeUpThrottling,CalculateNativeWinOcclusion,Translate,OptimizationHints,MediaRouter,msForceBrowserSignIn',

    '--enable-features=DesktopPWAsWindowControlsOverlayWithNoToggle', // the page draws the title bar
    '--enable-unsafe-swiftshader', // WebGL2 without a graphics card

    // The profile holds no secret that is worth a question about the keychain.
    '--password-store=basic',
    ...(process.platform === 'darwin' ? ['--use-mock-keychain'] : []),

    // A browser that starts itself anew, without the rights of an administrator or without a compatibility mode, loses the
    // pipe.
    ...(process.platform === 'win32' ? ['--do-not-de-elevate', '--edge-skip-compat-layer-relaunch'] : []),

    ...(isRoot ? ['--no-sandbox', '--test-type'] : []), // the browser's sandbox refuses to serve root
    ...(options.isHeadless ? ['--headless=new', '--screen-info={1600x1000}', mouse] : []),
    ...(options.hasTestPort ? ['--remote-debugging-port=0'] : []),
  ];
}
