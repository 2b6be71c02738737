/*
 * Starts a TCP server on this machine that lends a local browser to a client which knows only
 * Windows paths. Each connection first sends one command line that ends with a newline; from then
 * on the socket carries zero-terminated DevTools messages, commands one way and answers the other.
 * Paths under `C:` and paths under `drive` are exchanged in the options as well as in the
 * messages.
 */
import { spawn } from 'node:child_process';
import { createServer, type Socket } from 'node:net';
import type { AddressInfo } from 'node:net';
import type { Readable, Writable } from 'node:stream';
import { findBrowser } from '../../platform/findBrowser.ts';

/** Passes on messages, each of which ends with a zero byte; `change` sees those that hold `mark`. */
function pass(from: Readable, to: Writable, mark: string, change: (message: string) => string): void {
  let parts: Buffer[] = [];
  from.on('data', (bytes: Buffer) => {
    let start = 0;
    for (let end = bytes.indexOf(0); end >= 0; end = bytes.indexOf(0, start)) {
      const message = Buffer.concat([...parts, bytes.subarray(start, end)]);
      to.write(message.includes(mark) ? change(message.toString()) : message);
      to.write('\0');
      parts = [];
      start = end + 1;
    }
    // A chunk may end in the middle of a message, so the rest waits in `parts` until its zero byte
    // comes.
    if (start < bytes.length) parts.push(bytes.subarray(start));
  });
}

/**
 * Runs this system's browser for the program that stands in Edge's place: it sends its command line, and then both sides
 * of its DevTools pipe. Files have other names on either side. Resolves with the port and an end.
 */
export async function serveBrowser(drive: string): Promise<{ port: number; close: () => void }> {
  const toLinux = (path: string): string => drive + path.slice('C:'.length).replaceAll('\\', '/');
  const toWindows = (path: string): string => `C:${path.slice(drive.length).replaceAll('/', '\\')}`;
  // Quotes after a backslash belong to JSON inside a string and are skipped. With drive `/d`,
  // `"C:\\a\\b"` parses to `C:\a\b` and goes out as `"/d/a/b"`.
  const windowsPath = /(?<!\\)"C:(?:\\\\|\/)(?:[^"\\]|\\.)*"/g;
  const linuxPath = new RegExp(`"${drive}/[^"]*"`, 'g');
  const translate = (pattern: RegExp, change: (path: string) => string) => (message: string) =>
    message.replace(pattern, (path) => JSON.stringify(change(JSON.parse(path) as string)));

  function start(commandLine: string, socket: Socket): void {
    // Drops the first word, the program; a quoted word keeps its spaces.
    const [, ...words] = [...commandLine.matchAll(/"([^"]*)"|(\S+)/g)].map(([, quoted, plain]) => quoted ?? plain!);
    const options = words.map((word) => word.replace(/(?<=^--user-data-dir=).*/, toLinux));
    const tests = ['--headless=new', '--remote-debugging-port=0', '--no-sandbox', '--test-type'];
    const browser = spawn(findBrowser()!, [...options, ...tests], {
      stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'],
    });
    const [commands, answers] = [browser.stdio[3] as Writable, browser.stdio[4] as Readable];
    for (const stream of [browser, commands, answers]) stream.on('error', () => {});
    pass(socket, commands, '"C:', translate(windowsPath, toLinux));
    pass(answers, socket, drive, translate(linuxPath, toWindows));
    browser.on('exit', () => socket.end());
    socket.on('close', () => commands.destroy());
  }

  const sockets = new Set<Socket>();
  const server = createServer((socket) => {
    let head = Buffer.alloc(0);
    sockets.add(socket);
    socket.on('close', () => sockets.delete(socket));
    socket.on('error', () => {});
    socket.on('data', function readCommandLine(bytes: Buffer) {
      head = Buffer.concat([head, bytes]);
      const end = head.indexOf('\n');
      if (end < 0) return;
      // Without this, every later chunk would start another browser. The bytes after the newline
      // are emitted again once `start` has put its own listener in place.
      socket.off('data', readCommandLine);
      start(head.toString('utf8', 0, end), socket);
      if (head.length > end + 1) socket.emit('data', head.subarray(end + 1));
    });
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const close = (): void => {
    // `server.close` only refuses new connections; open ones must be destroyed.
    server.close();
    for (const socket of sockets) socket.destroy();
  };
  return { port: (server.address() as AddressInfo).port, close };
}
