// The app's window is a Chromium-family browser. Where none is installed, the system's package manager is asked for one.
import { spawnSync } from 'node:child_process';

const installers = [
  { command: 'apt-get', steps: [['update'], ['install', '--yes', '--no-install-recommends', 'chromium']] },
  { command: 'dnf', steps: [['install', '--assumeyes', 'chromium']] },
  { command: 'pacman', steps: [['-S', '--noconfirm', 'chromium']] },
  { command: 'apk', steps: [['add', 'chromium']] },
];

/** Needs the build: the search for a browser is the app's own. */
export async function installBrowser() {
  const { findBrowser } = await import(new URL('../dist/platform/findBrowser.js', import.meta.url).href);
  if (findBrowser()) return;
  const isRoot = process.getuid?.() === 0;
  for (const { command, steps } of isRoot ? installers : []) {
    if (spawnSync(command, ['--version']).status !== 0) continue;
    console.log(`Installing Chromium with ${command} …`);
    for (const step of steps) spawnSync(command, step, { stdio: ['ignore', 'ignore', 'inherit'] });
    if (findBrowser()) return;
  }
  console.error(
    'Tovira draws its window with Chromium, Chrome or Edge, and none was found: install one of them, or name its program in TOVIRA_BROWSER.',
  );
  process.exit(1);
}
