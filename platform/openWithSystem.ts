import { spawn } from 'node:child_process';

/** An opener that finds no program says so sooner. */
const failureTime = 2000;

/** No command line interpreter takes part, so nothing in an address or path can become a command. */
function getOpener(target: string): [command: string, args: string[]] {
  if (process.platform === 'win32') return ['rundll32.exe', ['url.dll,FileProtocolHandler', target]];
  return [process.platform === 'darwin' ? 'open' : 'xdg-open', [target]];
}

/** Opens an address or a path with the system's program for it. Fails when there is none. */
export function openWithSystem(target: string): Promise<void> {
  const [command, args] = getOpener(target);
  return new Promise((resolve, reject) => {
    const child = spawn(command, args, { stdio: 'ignore', detached: true });
    child.once('error', reject);
    child.once('exit', (code) => (code ? reject(new Error(`${command} ended with code ${code}.`)) : resolve()));
    setTimeout(resolve, failureTime).unref(); // some openers stay until their program ends
    child.unref();
  });
}
