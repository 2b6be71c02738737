import { spawn } from 'node:child_process';
import { access } from 'node:fs/promises';
import { isAbsolute } from 'node:path';

/** An opener that finds no program says so sooner. */
const failureTime = 2000;
const isWindows = process.platform === 'win32';

/** No command line interpreter takes part, so nothing in an address or path can become a command. */
function getOpener(target: string): [command: string, args: string[]] {
  if (!isWindows) return [process.platform === 'darwin' ? 'open' : 'xdg-open', [target]];
  // The opener of addresses loses all characters of a path that the system's own language lacks.
  if (!isAbsolute(target)) return ['rundll32.exe', ['url.dll,FileProtocolHandler', target]];
  return ['explorer.exe', [`"${target}"`]]; // without the quotes a comma would end the path
}

/** Opens an address or a path with the system's program for it. Fails when there is none. */
export async function openWithSystem(target: string): Promise<void> {
  if (isAbsolute(target)) await access(target);
  const [command, args] = getOpener(target);
  await new Promise<void>((resolve, reject) => {
    const options = { stdio: 'ignore', detached: true, windowsVerbatimArguments: command === 'explorer.exe' } as const;
    const child = spawn(command, args, options);
    child.once('error', reject);
    child.once('exit', (code) => {
      const hasFailed = code && !isWindows; // Windows' openers say the same of success and failure
      if (hasFailed) reject(new Error(`${command} ended with code ${code}.`));
      else resolve();
    });
    setTimeout(resolve, failureTime).unref(); // some openers stay until their program ends
    child.unref();
  });
}
