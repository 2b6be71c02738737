// npm start: installs what is missing, builds what has changed, starts the stand-in backend and opens the app.
import './requireNode.mjs';
import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { resolve } from 'node:path';
import { installBrowser } from './installBrowser.mjs';
import { installPackages } from './installPackages.mjs';
import { isBuildCurrent } from './isBuildCurrent.mjs';
import { startBackend } from './startBackend.mjs';

process.chdir(resolve(import.meta.dirname, '..'));
const { env } = process;
const isHeadless = Boolean(env['TOVIRA_HEADLESS']);
if (process.platform === 'linux' && !isHeadless && !env['DISPLAY'] && !env['WAYLAND_DISPLAY']) {
  console.error(
    'There is no display to open the window on. Start Tovira from a desktop session, or on a virtual one: xvfb-run --auto-servernum npm start',
  );
  process.exit(1);
}

const dataFolder = resolve(env['TOVIRA_DATA'] ?? '.data');
const userDataFolder = env['LENSMORA_DEV_USER_DATA'] ?? resolve(dataFolder, 'app');
const instanceCheck = new URL('../dist/platform/claimInstance.js', import.meta.url);
// Before anything is installed or built: that would take the files away from the app that runs.
if (existsSync(instanceCheck)) {
  const { showRunningInstance } = await import(instanceCheck.href);
  if (await showRunningInstance(userDataFolder)) {
    console.log('Tovira is already running.');
    process.exit();
  }
}

installPackages();
if (!isBuildCurrent()) execFileSync(process.execPath, ['scripts/build.mjs'], { stdio: 'inherit' });
await installBrowser();

const configured = env['LENSMORA_BACKEND_URL']?.trim() || env['VANTELO_BACKEND_URL']?.trim();
const backend = configured ? null : await startBackend(resolve(dataFolder, 'backend'));
const app = spawn(process.execPath, ['--enable-source-maps', 'dist/main/main.js'], {
  stdio: ['inherit', 'inherit', 'inherit', 'ipc'], // its end tells the app to end
  env: {
    NODE_USE_SYSTEM_CA: '1', // Node.js 22.19 and newer; older ones know no certificates but their own
    // Linux would keep most of what each picture took. With a fixed limit for large pieces it gets that back.
    MALLOC_MMAP_THRESHOLD_: String(128 * 1024),
    ...env,
    LENSMORA_DEV_USER_DATA: userDataFolder,
    ...(backend && { LENSMORA_BACKEND_URL: backend.url }),
  },
});
// The terminal sends an interrupt to the app as well; the backend must outlive the app's last requests. On Windows a
// signal would end the app before it has saved.
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => app.connected && app.disconnect());
const [code] = await once(app, 'exit');
await backend?.stop();
process.exit(code ?? 1);
