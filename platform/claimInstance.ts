import { createHash } from 'node:crypto';
import { rmSync } from 'node:fs';
import { connect, createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';

const answerLimit = 2000;

/** A local socket that belongs to the user and the folder. Its owner's end frees it, except for the file on macOS. */
function getSocketAddress(userDataFolder: string): string {
  const id = createHash('sha256').update(resolve(userDataFolder)).digest('hex').slice(0, 24);
  const name = `tovira-${process.getuid?.() ?? 0}-${id}`;
  if (process.platform === 'win32') return `\\\\.\\pipe\\${name}`;
  return process.platform === 'linux' ? `\0${name}` : join(tmpdir(), `${name}.sock`);
}

function listen(address: string, onSecondInstance: () => void): Promise<boolean> {
  return new Promise((done, reject) => {
    const server = createServer((socket) => {
      socket.on('error', () => {});
      socket.once('data', () => {
        socket.end('shown');
        onSecondInstance();
      });
    });
    server.once('error', (error: NodeJS.ErrnoException) => (error.code === 'EADDRINUSE' ? done(false) : reject(error)));
    server.listen(address, () => done(true)).unref();
  });
}

/** Answers whether anybody is there. */
function callFirstInstance(address: string): Promise<boolean> {
  return new Promise((done) => {
    const socket = connect(address, () => socket.write('show'));
    const end = (isThere: boolean) => {
      socket.destroy();
      done(isThere);
    };
    socket.once('data', () => end(true));
    socket.once('error', () => end(false));
    socket.setTimeout(answerLimit, () => end(true)); // it is busy
  });
}

/** True when no other instance runs with this folder; else that one hears of it. */
export async function claimInstance(userDataFolder: string, onSecondInstance: () => void): Promise<boolean> {
  const address = getSocketAddress(userDataFolder);
  for (let attempt = 0; attempt < 5; attempt++) {
    if (await listen(address, onSecondInstance)) return true;
    if (await callFirstInstance(address)) return false;
    if (process.platform === 'darwin') rmSync(address, { force: true }); // left behind by a killed process
  }
  return false;
}
