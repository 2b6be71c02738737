/*
 * Sends real requests through a fetch built on SystemAgent to a local TLS server that can also be
 * used as a proxy, and checks which way they went and how often they arrived. The agent asks for
 * its proxy through readSettings, which hands out the shared settings text, so a test reroutes
 * later requests by changing that text. secure.targets lists what the proxy was asked to connect
 * to, and received holds the length of each echoed body.
 */
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo, LookupFunction } from 'node:net';
import type { Duplex } from 'node:stream';
import { buffer } from 'node:stream/consumers';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { createPatientFetch } from '../../../main/cloud/fetchPatiently.ts';
import { SystemAgent, type SystemAgentOptions } from '../../../platform/SystemAgent.ts';
import { certificate, startSecureServer } from '../../doubles/startSecureServer.ts';

let secure: Awaited<ReturnType<typeof startSecureServer>>;
let url: string;
let received: number[];
beforeEach(async () => {
  received = [];
  const echo = async (request: IncomingMessage, response: ServerResponse): Promise<void> => {
    const bytes = await buffer(request);
    received.push(bytes.length);
    response.setHeader('connection', 'close').end(bytes);
  };
  secure = await startSecureServer((request, response) => {
    // /open answers with nothing and leaves its connection usable, /silent gets no answer at all,
    // and any other path is echoed on a connection that closes afterwards.
    if (request.url === '/open') response.end();
    else if (request.url !== '/silent') void echo(request, response);
  });
  url = `https://api.tovira.example:${secure.port}/`;
});
afterEach(() => secure.close());

/**
 * This isn't reset between tests, so each test has to set the proxy it needs before it sends.
 */
let settings = '';
const setProxy = (address: string): void => {
  settings = `    ProxyEnable    REG_DWORD    0x1\r\n    ProxyServer    REG_SZ    ${address}`;
};
/**
 * Every name leads to the local machine, as the example host has no address of its own.
 */
const lookup = ((_host, _options, callback) => callback(null, [{ address: '127.0.0.1', family: 4 }])) as LookupFunction;
const fetchWith = (options: SystemAgentOptions = {}) =>
  createPatientFetch(
    10_000,
    new SystemAgent({ readSettings: () => Promise.resolve(settings), ca: [certificate], lookup, ...options }),
  );

test('requests go through the proxy that is set at that moment, large ones too', async () => {
  const patientFetch = fetchWith();
  const body = Buffer.alloc(20_000_000, 'picture');
  const send = async (): Promise<void> => {
    const response = await patientFetch(url, { method: 'POST', body });
    expect(body.equals(Buffer.from(await response.arrayBuffer()))).toBe(true);
  };
  setProxy(secure.proxy);
  await send();
  expect(secure.targets).toEqual([`api.tovira.example:${secure.port}`]);
  // Empty settings name no proxy: the next request goes straight to the server, and the list of
  // targets stays at one.
  settings = '';
  await send();
  expect(secure.targets).toHaveLength(1);
  setProxy(secure.proxy);
  await send();
  expect(secure.targets).toHaveLength(2);
});

test('silence and strange certificates end a request behind a proxy too', async () => {
  setProxy(secure.proxy);
  const patientFetch = fetchWith();
  await (await patientFetch(`${url}open`)).text(); // its line stays open, so that no time goes into connecting
  await expect(patientFetch(`${url}silent`, { silenceLimitMs: 100 })).rejects.toThrow('timed out');
  // Without the test certificate among the authorities, the TLS handshake has to fail inside the
  // tunnel as well.
  await expect(fetchWith({ ca: [] })(url)).rejects.toThrow('self-signed certificate');
  // Two tunnels for three requests: /silent went over the line that /open had left, and the agent
  // without authorities opened its own.
  expect(secure.targets).toHaveLength(2);
});

test('a proxy that leads nowhere is passed by, and nothing arrives twice', async () => {
  const agreement = 'HTTP/1.1 200 Connection established\r\n\r\n';
  // In order: the proxy hangs up, refuses, agrees and hangs up, agrees and falls silent, or says
  // nothing from the start.
  const kinds: ((socket: Duplex) => unknown)[] = [
    (socket) => socket.destroy(),
    (socket) => socket.end('HTTP/1.1 403 Forbidden\r\n\r\n'),
    (socket) => socket.end(agreement),
    (socket) => socket.write(agreement), // and then nothing
    () => {},
  ];
  let answer = kinds[0]!;
  // Without an error listener, a connection reset by the other side would be thrown as an uncaught
  // exception.
  const proxy = createServer().on('connect', (_request, socket) => answer(socket.on('error', () => {})));
  await new Promise<void>((resolve) => proxy.listen(0, '127.0.0.1', resolve));
  const send = async (): Promise<void> => {
    const response = await fetchWith({ proxyPatience: 500 })(url, { method: 'POST', body: 'wish' });
    expect(await response.text()).toBe('wish');
  };
  setProxy(`127.0.0.1:${(proxy.address() as AddressInfo).port}`);
  // The loop assigns the outer variable that the proxy's handler reads, so each request meets the
  // next kind of failure.
  for (answer of kinds) await send();

  // answer is still the last kind, which never replies, so the request is waiting for the proxy
  // when the abort comes after 50 ms. It must fail with the abort's own reason.
  const abort = new AbortController();
  setTimeout(() => abort.abort(new Error('不再需要')), 50);
  const started = performance.now();
  await expect(fetchWith()(url, { signal: abort.signal })).rejects.toThrow('不再需要');
  expect(performance.now() - started).toBeLessThan(5000);

  // From here the port refuses connections, and after that the setting isn't even an address.
  proxy.close();
  await send();
  setProxy('no address');
  await send();
  // Five kinds, the closed port and the useless address make seven arrivals of four bytes each. A
  // body sent twice would add an eighth entry, and the aborted request adds none.
  expect(received).toEqual(Array(kinds.length + 2).fill('wish'.length));
});
