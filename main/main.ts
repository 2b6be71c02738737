import { readFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import packageFile from '../package.json' with { type: 'json' };
import { DesktopShell, endRunningInstance } from '../platform/index.ts';
import { type Application, bootstrap } from './bootstrap.ts';
import { registerLocalMediaProtocol } from './window/createLocalMediaResponse.ts';
import { getDevelopmentRendererUrl, pageHost } from './window/navigationPolicy.ts';
import { getUserDataFolder } from './userDataFolder.ts';
import { delay } from '../shared/node/delay.ts';
import { getErrorMessage } from '../shared/node/getErrorMessage.ts';

const { env } = process;
const isPackaged = Boolean(env['TOVIRA_PACKAGED']);
const userDataPath = getUserDataFolder(isPackaged);
/** How long the end of the app waits for what is still being written. */
const savePatience = 10_000;

// A terminal that has gone must not end the app.
for (const stream of [process.stdout, process.stderr]) {
  stream.on('error', (error: NodeJS.ErrnoException) => {
    if (error.code !== 'EPIPE') process.exitCode = 1;
  });
}

// Before it replaces or removes files, the installer ends the app that runs from them.
if (process.argv.includes('--end')) {
  await endRunningInstance(userDataPath);
  process.exit();
}

const shell = new DesktopShell({
  name: 'Tovira',
  host: pageHost,
  userDataFolder: userDataPath,
  pageFolder: resolve(import.meta.dirname, '../renderer'),
  developmentServer: getDevelopmentRendererUrl(),
  icon: resolve(import.meta.dirname, '../resources/app-icon.png'),
  themeColor: '#f8f3eb',
  backgroundColor: '#f5f3ef',
  dialogScript: readFileSync(join(import.meta.dirname, 'dialog.js'), 'utf8'),
  isHeadless: Boolean(env['TOVIRA_HEADLESS']),
  hasTestPort: !isPackaged && Boolean(env['TOVIRA_TEST_PORT']),
});

let application: Application | null = null;

registerLocalMediaProtocol(shell, userDataPath);
shell.on('second-instance', () => application?.showWindow());
shell.on('activate', () => application?.showWindow());
shell.on('before-quit', (event) => {
  if (application && !application.closeProtocol.handleBeforeQuit(event)) return;
  application?.release();
});
shell.on('quit', () => {
  const saved = application?.whenSaved() ?? Promise.resolve();
  void Promise.race([saved, delay(savePatience)]).finally(() => process.exit());
});
const end = (): void => void (application ? application.closeProtocol.endAtOnce() : shell.quit());
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.once(signal, end);
shell.once('session-end', end);
process.once('disconnect', end); // `npm start` was killed and takes the backend along
if ('connected' in process && !process.connected) end();

try {
  if (!(await shell.requestSingleInstanceLock())) process.exit(); // the running instance shows itself

  const preload = readFileSync(join(import.meta.dirname, 'bridge.js'), 'utf8');
  const start = async () => {
    const { version: appVersion } = packageFile;
    application = await bootstrap({ shell, userDataPath, appVersion, isPackaged, preload });
  };
  await Promise.all([shell.whenReady(), start()]); // the browser starts while the library loads
  await Promise.all([...shell.windows].map(({ opened }) => opened));
  shell.on('window-all-closed', () => {
    if (process.platform !== 'darwin') void shell.quit();
  });
  // From now on there is work to lose: a failure that nobody listened for must not end the app.
  process.on('uncaughtException', (error) => {
    console.error(error);
    process.exitCode = 1;
  });
} catch (error) {
  console.error(error);
  process.exitCode = 1;
  await shell.showFailure('Tovira无法启动', getErrorMessage(error));
  end();
}
