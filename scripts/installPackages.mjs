// Installs the packages of the lock file when they are missing or older than it. Needs nothing but Node.js.
import { spawnSync } from 'node:child_process';
import { copyFileSync, existsSync, readFileSync } from 'node:fs';

const lockFile = 'package-lock.json';
const installedFrom = 'node_modules/.installed-lock.json';

export function installPackages() {
  const isCurrent = existsSync(installedFrom) && readFileSync(installedFrom).equals(readFileSync(lockFile));
  if (isCurrent) return;
  console.log('Installing packages …');
  const { status } = spawnSync('npm', ['ci', '--no-progress', '--loglevel=error'], {
    stdio: 'inherit',
    shell: process.platform === 'win32',
  });
  if (status !== 0) {
    console.error(
      'The packages could not be installed. They come from the npm registry: try again once it can be reached.',
    );
    process.exit(1);
  }
  copyFileSync(lockFile, installedFrom);
}
