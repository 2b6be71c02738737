import { readFileSync } from 'node:fs';
import { createServer, type RequestListener } from 'node:http';
import { createServer as createSecureServer } from 'node:https';
import { type AddressInfo, connect, type Server } from 'node:net';
import { join } from 'node:path';

/** With its key, for api.tovira.example. No system trusts it by itself. */
export const certificate = readFileSync(join(import.meta.dirname, 'certificate.pem'), 'utf8');

async function listen(server: Server): Promise<number> {
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  return (server.address() as AddressInfo).port;
}

/** A server that speaks HTTPS, and a proxy that leads there, whichever host it is asked for. */
export async function startSecureServer(answer: RequestListener) {
  const server = createSecureServer({ key: certificate, cert: certificate }, answer);
  const port = await listen(server);
  /** What the proxy was asked for. */
  const targets: string[] = [];
  const proxy = createServer().on('connect', ({ url = '' }, socket) => {
    targets.push(url);
    const line = connect(port, '127.0.0.1', () => socket.write('HTTP/1.1 200 Connection established\r\n\r\n'));
    line.on('error', () => socket.destroy()).pipe(socket);
    socket.on('error', () => line.destroy()).pipe(line);
  });
  return {
    port,
    proxy: `127.0.0.1:${await listen(proxy)}`,
    targets,
    close: () => {
      server.closeAllConnections();
      server.close();
      proxy.close();
    },
  };
}
