// Runs beside the app that has started it: waits for its end, renews its files and starts it again.
import { spawn } from 'node:child_process';
import { join } from 'node:path';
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
try {
  await replaceInstalledFiles(installFolder);
} finally {
  const program = join(installFolder, 'app/main/start.js');
  spawn(process.execPath, [program], { cwd: installFolder, detached: true, stdio: 'ignore' }).unref();
}
