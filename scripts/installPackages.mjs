// Installs the packages of the lock file when they are missing or older than it. Needs nothing but Node.js.
import { execFileSync } from 'node:child_process';
import { copyFileSync, existsSync, readFileSync } from 'node:fs';

const lockFile = 'package-lock.json';
const installedFrom = 'node_modules/.installed-lock.json';

export function installPackages() {
  const isCurrent = existsSync(installedFrom) && readFileSync(installedFrom).equals(readFileSync(lockFile));
  if (isCurrent) return;
  console.log('Installing packages …');
  execFileSync('npm', ['ci', '--no-progress', '--loglevel=error'], {
    stdio: 'inherit',
    shell: process.platform === 'win32',
  });
  copyFileSync(lockFile, installedFrom);
}
