// npm run test:windows: makes the package for Windows and uses it in Wine, from its installer to its uninstaller.
import './requireNode.mjs';
import { execFileSync, spawnSync } from 'node:child_process';
import { resolve } from 'node:path';
import { installBrowser } from './installBrowser.mjs';
import { installPackages } from './installPackages.mjs';
import { isBuildCurrent } from './isBuildCurrent.mjs';

process.chdir(resolve(import.meta.dirname, '..'));
installPackages();
if (!isBuildCurrent()) execFileSync(process.execPath, ['scripts/build.mjs'], { stdio: 'inherit' });
await installBrowser();

const commands = ['makensis', 'wine', 'wineserver', 'x86_64-w64-mingw32-gcc'];
const packages = ['nsis', 'wine', 'wine64', 'gcc-mingw-w64-x86-64-win32'];
const findMissing = () => commands.filter((command) => spawnSync('which', [command]).status !== 0);

if (findMissing().length > 0) {
  console.log('Installing Wine and the tools that make the package …');
  const install = ['install', '--yes', '--no-install-recommends', ...packages];
  for (const step of [['update'], install]) {
    spawnSync('apt-get', ['-o', 'DPkg::Lock::Timeout=600', ...step], {
      stdio: ['ignore', 'ignore', 'inherit'],
      env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' },
    });
  }
}
const missing = findMissing();
if (missing.length > 0) {
  console.log(`The package for Windows was not tried: ${missing.join(', ')} could not be installed here.`);
  process.exit();
}
const { status } = spawnSync('npx', ['--no-install', 'vitest', 'run', '--config', 'tests/windows/vitest.config.ts'], {
  stdio: 'inherit',
});
process.exit(status ?? 1);
