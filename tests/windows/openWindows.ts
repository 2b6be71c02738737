import { execFile, spawn } from 'node:child_process';
import { once } from 'node:events';
import { copyFile, mkdir, mkdtemp, readdir, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { serveBrowser } from './serveBrowser.ts';

const run = promisify(execFile);
const parts = join(import.meta.dirname, 'wine');
const browserFolder = 'Program Files (x86)/Microsoft/Edge/Application';

export interface WindowsComputer {
  /** Where its drive C lies. */
  drive: string;
  /** Ends with the program, whatever its exit code; that is the answer. */
  run: (program: string, ...args: string[]) => Promise<number | null>;
  /** As a double click. */
  open: (path: string) => Promise<unknown>;
  close: () => Promise<void>;
}

/** A new computer with Windows, as far as Wine is one, and a browser. Nobody sees its windows. */
export async function openWindows(variables: NodeJS.ProcessEnv): Promise<WindowsComputer> {
  const folder = await mkdtemp(join(tmpdir(), 'tovira-windows-'));
  const drive = join(folder, 'drive_c');
  const home = join(folder, 'home');
  await mkdir(home);
  const env = {
    ...process.env,
    HOME: home,
    WINEPREFIX: folder,
    WINEARCH: 'win64',
    WINEDEBUG: '-all',
    WINEDLLOVERRIDES: 'winemenubuilder.exe=d;mscoree=;mshtml=;bcryptprimitives=n',
    LC_ALL: 'C.UTF-8',
    DISPLAY: '',
    NODE_OPTIONS: '--require C:/firstPipe.cjs',
    ...variables,
  };

  /** Through Windows' own "start": what Wine gives its first program as output, Node there can't use. */
  const start = async (...words: string[]): Promise<number | null> => {
    const child = spawn('wine', ['start', ...words], { cwd: drive, env, stdio: ['ignore', 'pipe', 'ignore'] });
    child.stdout.resume();
    const [code] = await once(child, 'exit');
    return code as number | null;
  };

  await run('wineboot', ['-i'], { env });
  await run('wine', ['winecfg', '-v', 'win10'], { env });
  await run('wine', ['reg', 'add', 'HKCU\\Software\\Wine\\Drivers', '/v', 'Graphics', '/d', 'null', '/f'], { env });
  await run('wineserver', ['-w'], { env });
  // Its programs must reach no other folder of this system.
  for (const entry of await readdir(join(drive, 'users'), { recursive: true, withFileTypes: true })) {
    if (!entry.isSymbolicLink()) continue;
    const path = join(entry.parentPath, entry.name);
    await rm(path);
    await mkdir(path);
  }
  for (const name of await readdir(join(folder, 'dosdevices'))) {
    if (name !== 'c:') await rm(join(folder, 'dosdevices', name));
  }

  const browser = await serveBrowser(drive);
  await mkdir(join(drive, browserFolder), { recursive: true });
  await writeFile(join(drive, browserFolder, 'msedge.port'), String(browser.port));
  await copyFile(join(parts, 'firstPipe.cjs'), join(drive, 'firstPipe.cjs'));
  const compile = (source: string, target: string, ...flags: string[]) =>
    run('x86_64-w64-mingw32-gcc', ['-o', join(drive, target), join(parts, source), ...flags]);
  await Promise.all([
    compile('msedge.c', `${browserFolder}/msedge.exe`, '-mwindows', '-lws2_32'),
    compile('bcryptprimitives.c', 'windows/system32/bcryptprimitives.dll', '-shared', '-ladvapi32'),
  ]);

  return {
    drive,
    run: (...words) => start('/wait', ...words),
    open: (path) => start(path),
    close: async () => {
      await run('wineserver', ['-k'], { env }).catch(() => undefined);
      browser.close();
      await rm(folder, { recursive: true, force: true, maxRetries: 20 });
    },
  };
}
