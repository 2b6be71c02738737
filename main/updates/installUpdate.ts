// Runs beside the app that has started it: waits for its end, renews its files and starts it again.
import { spawn } from 'node:child_process';
import { join } from 'node:path';
import { handOverFailure } from './explainFailedUpdate.ts';
import { replaceInstalledFiles } from './replaceInstalledFiles.ts';
import { delay } from '../../shared/node/delay.ts';

const [appId = '', installFolder = ''] = process.argv.slice(2);

function isRunning(id: number): boolean {
  try {
    return process.kill(id, 0);
  } catch {
    return false;
  }
}

while (isRunning(Number(appId))) await delay(100);
const failure = await replaceInstalledFiles(installFolder).then(() => ({}), handOverFailure);
const options = { cwd: installFolder, env: { ...process.env, ...failure }, detached: true, stdio: 'ignore' } as const;
spawn(join(installFolder, 'Tovira.exe'), options).unref();
