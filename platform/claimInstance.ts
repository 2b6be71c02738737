import { createHash } from 'node:crypto';
import { rmSync } from 'node:fs';
import { connect, createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';

const answerLimit = 2000;
/** The instance may have to ask its user first. */
const endLimit = 20_000;

/** A local socket that belongs to the user and the folder. Its owner's end frees it, except for the file on macOS. */
function getSocketAddress(userDataFolder: string): string {
  const id = createHash('sha256').update(resolve(userDataFolder)).digest('hex').slice(0, 24);
  const name = `tovira-${process.getuid?.() ?? 0}-${id}`;
  if (process.platform === 'win32') return `\\\\.\\pipe\\${name}`;
  return process.platform === 'linux' ? `\0${name}` : join(tmpdir(), `${name}.sock`);
}

function listen(address: string, showFirstInstance: () => boolean, end: () => void): Promise<boolean> {
  return new Promise((done, reject) => {
    const server = createServer((socket) => {
      socket.on('error', () => {});
      // Unless this instance stays, the connection lasts as long as its process.
      socket.once('data', (request) => {
        if (String(request) === 'end') end();
        else if (showFirstInstance()) socket.end('shown');
        else socket.write('ending');
      });
    });
    server.once('error', (error: NodeJS.ErrnoException) => (error.code === 'EADDRINUSE' ? done(false) : reject(error)));
    server.listen(address, () => done(true)).unref();
  });
}

/** Answers whether anybody is there and stays. */
function callFirstInstance(address: string): Promise<boolean> {
  return new Promise((done) => {
    const socket = connect(address, () => socket.write('show'));
    const end = (isThere: boolean) => {
      socket.destroy();
      done(isThere);
    };
    socket.once('data', (answer) => {
      if (String(answer) === 'shown') end(true);
      else socket.setTimeout(0);
    });
    socket.once('close', () => end(false));
    socket.on('error', () => end(false));
    socket.setTimeout(answerLimit, () => end(true)); // it is busy
  });
}

/** Answers whether an instance runs with this folder and has shown itself. */
export const showRunningInstance = (userDataFolder: string): Promise<boolean> =>
  callFirstInstance(getSocketAddress(userDataFolder));

/** Asks the instance that runs with this folder to end, and waits for that; not for ever, as its user may refuse. */
export function endRunningInstance(userDataFolder: string): Promise<void> {
  return new Promise((done) => {
    const socket = connect(getSocketAddress(userDataFolder), () => socket.write('end'));
    socket.on('error', () => {});
    socket.once('close', () => done());
    socket.setTimeout(endLimit, () => socket.destroy());
  });
}

/**
 * True when no other instance runs with this folder; else that one is to show itself. If it says that it can't, since it
 * is about to end, its end is waited for.
 */
export async function claimInstance(
  userDataFolder: string,
  showFirstInstance: () => boolean,
  end = (): void => {},
): Promise<boolean> {
  const address = getSocketAddress(userDataFolder);
  for (let attempt = 0; attempt < 5; attempt++) {
    if (await listen(address, showFirstInstance, end)) return true;
    if (await callFirstInstance(address)) return false;
    if (process.platform === 'darwin') rmSync(address, { force: true }); // left behind by a killed process
  }
  return false;
}
