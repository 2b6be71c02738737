/*
 * Runs the patient fetch against real servers on the loopback address. It must send and read what
 * the built-in fetch does, yet end when the line falls silent, the caller aborts or the app hangs
 * up, and it must be careful about where redirects lead. Most tests start their server through
 * listen, which leaves it in a shared variable for the clean-up after each test.
 */
import { createServer, type RequestListener, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterEach, expect, test } from 'vitest';
import { createPatientFetch, hangUp } from '../../../../main/cloud/fetchPatiently.ts';
import { SystemAgent } from '../../../../platform/SystemAgent.ts';
import { createGate } from '../../../doubles/createGate.ts';
import { certificate, startSecureServer } from '../../../doubles/startSecureServer.ts';

let server: Server | undefined;
afterEach(() => {
  // Some handlers here never finish their answer, and close() alone would leave those connections
  // open.
  server?.closeAllConnections();
  server?.close();
});

async function listen(answer: RequestListener): Promise<string> {
  server = createServer(answer);
  // Port 0 lets the system pick a free port, which is known only once the server is listening.
  await new Promise<void>((resolve) => server?.listen(0, '127.0.0.1', resolve));
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
}

test('it sends and reads what the built-in fetch does', async () => {
  // Sends back what it received, so that two clients can be compared by what reached the server.
  const url = await listen((request, response) => {
    const chunks: Buffer[] = [];
    request.on('data', (chunk: Buffer) => chunks.push(chunk));
    request.on('end', () => {
      const { 'content-type': type, 'content-length': length, authorization } = request.headers;
      // Each form is sent with a random boundary, so it is masked in the text and the content
      // type; otherwise no two requests would be equal.
      const text = Buffer.concat(chunks)
        .toString()
        .replaceAll(/formdata-\S+/g, 'boundary');
      response.writeHead(201, { 'x-many': ['a', 'b'] });
      response.end(
        JSON.stringify([request.method, type?.replace(/formdata-.*/, 'boundary'), length, authorization, text]),
      );
    });
  });
  const form = new FormData();
  form.append('file', new Blob(['图'], { type: 'image/png' }), 'a.png');
  // Covers no body, an empty POST, text with headers of its own, a blob that brings its type, bare
  // bytes without a type, and a form.
  const requests: RequestInit[] = [
    {},
    { method: 'POST' },
    { method: 'DELETE', body: '{}', headers: { 'Content-Type': 'application/json', Authorization: 'Bearer x' } },
    { method: 'PUT', body: new Blob(['bytes'], { type: 'image/webp' }) },
    { method: 'PUT', body: Buffer.from('bytes') },
    { method: 'POST', body: form },
  ];
  const patientFetch = createPatientFetch(10_000);
  for (const init of requests) {
    const [expected, actual] = await Promise.all([fetch(url, init), patientFetch(url, init)]);
    expect(actual.status).toBe(201);
    // The server sends this header twice, and the two values have to arrive joined as the Headers
    // class does it.
    expect(actual.headers.get('x-many')).toBe('a, b');
    expect(await actual.json()).toEqual(await expected.json());
  }
});

test('a silent connection and an abort end it, at any point', async () => {
  const url = await listen((request, response) => {
    // Only /half gets headers and a first piece; any other path gets no answer at all.
    if (request.url === '/half') response.write('half');
  });
  const patientFetch = createPatientFetch(50);
  await expect(patientFetch(url)).rejects.toThrow('timed out');
  // The limit given with a single request goes before the 10 seconds given to the factory.
  await expect(createPatientFetch(10_000)(url, { silenceLimitMs: 50 })).rejects.toThrow('timed out');
  // The headers have arrived by then, so it is the reading of the body that has to fail.
  await expect(patientFetch(`${url}/half`).then((response) => response.text())).rejects.toThrow();

  const abort = new AbortController();
  // With a limit of 10 seconds the silence cannot end this one first, so the error must be the
  // reason given to abort().
  const waiting = createPatientFetch(10_000)(url, { signal: abort.signal });
  abort.abort(new Error('不再需要'));
  await expect(waiting).rejects.toThrow('不再需要');
});

test('once the app closes nothing waits for an answer any more', async () => {
  const asked = createGate();
  const url = await listen((request, response) => {
    if (request.url === '/half') response.write('half');
    else asked.open();
  });
  const patientFetch = createPatientFetch(120_000);
  // Resolves as soon as the headers are there, while the body stays open.
  const half = await patientFetch(`${url}/half`);
  // The expectations are attached before hanging up, so that no rejection goes unhandled.
  const waiting = [half.text(), patientFetch(url)].map((request) => expect(request).rejects.toThrow());
  // The gate opens when the server has the second request. One request now waits for the rest of
  // its body and one for its headers, and hangUp must end both.
  await asked.opened;
  hangUp();
  await Promise.all(waiting);
});

test('an answer with a status that HTTP does not know comes from a web filter, and ends the request', async () => {
  // A Response can only be built with a status from 200 to 599, so 999 cannot be handed on and has
  // to become an error.
  const url = await listen((_request, response) => response.writeHead(999).end('blocked'));
  await expect(createPatientFetch(10_000)(url)).rejects.toThrow('999');
});

test('a download is sent on, and its sign-in stays with the host that it is for', async () => {
  const url = await listen(({ url: path, headers }, response) => {
    const { port } = server!.address() as AddressInfo;
    // /away leads to the same server under another host name, which is enough to make it a foreign
    // host.
    const places: Record<string, string> = {
      '/moved': '/file',
      '/away': `http://localhost:${port}/file`,
      '/circle': '/circle',
    };
    const location = places[path ?? ''];
    if (location) response.writeHead(302, { location }).end();
    else response.end(`${headers.range} ${headers.authorization}`);
  });
  const patientFetch = createPatientFetch(10_000);
  const headers = { Authorization: 'Bearer x', Range: 'bytes=2-' };
  const read = async (path: string) => (await patientFetch(url + path, { headers })).text();
  expect(await read('/moved')).toBe('bytes=2- Bearer x');
  // The range goes along to the other host, the authorization does not.
  expect(await read('/away')).toBe('bytes=2- undefined');
  await expect(read('/circle')).rejects.toThrow('redirect');
  await expect(patientFetch(`${url}/moved`, { redirect: 'error' })).rejects.toThrow('redirect');
  // A redirected POST is not followed; the caller gets the 302 itself.
  expect((await patientFetch(`${url}/moved`, { method: 'POST' })).status).toBe(302);
});

test('no encrypted download is sent on to what is not encrypted, such as a camera nearby', async () => {
  const camera = await listen((_request, response) => response.end('what it sees'));
  // /near leads straight to the unencrypted server and /moved reaches it by a second hop, so
  // checking the first redirect alone would not do. /storage stays on the encrypted one.
  const places: Record<string, string> = { '/near': camera, '/moved': '/near', '/storage': '/file' };
  const secure = await startSecureServer(({ url = '' }, response) => {
    const location = places[url];
    if (location) response.writeHead(302, { location });
    response.end('a picture');
  });
  const readSettings = (): Promise<string> => Promise.resolve('');
  // The URL names an IP address, so the agent is told which certificate to accept and which server
  // name to expect.
  const patientFetch = createPatientFetch(
    10_000,
    new SystemAgent({ readSettings, ca: [certificate], servername: 'api.tovira.example' }),
  );
  const read = async (path: string) => (await patientFetch(`https://127.0.0.1:${secure.port}${path}`)).text();
  try {
    expect(await read('/storage')).toBe('a picture');
    for (const path of ['/near', '/moved']) await expect(read(path)).rejects.toThrow('encrypted');
  } finally {
    // The clean-up after each test knows only the server made by listen, so this one is closed
    // here.
    secure.close();
  }
});
