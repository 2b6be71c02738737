/*
 * Puts an HTTPS proxy between a Windows computer and the test backend. A request is passed on to
 * the backend, and its answer comes back with the addresses in it rewritten. The user's registry
 * then gets the proxy and its certificate, so programs started afterwards find both.
 */
import { X509Certificate } from 'node:crypto';
import { request as sendRequest } from 'node:http';
import { DEFAULT_BACKEND_URL } from '../../main/cloud/backendUrl.ts';
import { certificate, startSecureServer } from '../doubles/startSecureServer.ts';
import type { WindowsComputer } from './openWindows.ts';

const userSettings = 'HKCU\\Software\\Microsoft';

/**
 * Leaves a computer one way out, through a proxy, and there a virus scanner opens HTTPS. The vendor's backend is behind
 * it, or what stands in for it, under the vendor's address.
 */
export async function guardInternet(windows: WindowsComputer, backendUrl: string): Promise<{ close: () => void }> {
  const { host } = new URL(backendUrl);
  const scanner = await startSecureServer((request, response) => {
    const { method, url = '', headers } = request;
    const onward = sendRequest(backendUrl + url, { method, headers: { ...headers, host } }, (answer) => {
      // The answer goes out in one piece with its length, and chunked encoding may not stand
      // beside content-length.
      const { 'transfer-encoding': _encoding, ...others } = answer.headers;
      const chunks: Buffer[] = [];
      answer.on('data', (chunk: Buffer) => chunks.push(chunk));
      answer.on('end', () => {
        // latin1 maps each byte to one character and back, so pictures survive the replacement.
        // The length can change, hence the new content-length.
        const content = Buffer.concat(chunks).toString('latin1').replaceAll(backendUrl, DEFAULT_BACKEND_URL);
        const body = Buffer.from(content, 'latin1');
        response.writeHead(answer.statusCode!, { ...others, 'content-length': body.length }).end(body);
      });
    });
    request.pipe(onward);
  });
  const set = (key: string, name: string, type: string, value: string) =>
    windows.run('reg', 'add', `${userSettings}\\${key}`, '/v', name, '/t', type, '/d', value, '/f');

  await set('Windows\\CurrentVersion\\Internet Settings', 'ProxyEnable', 'REG_DWORD', '1');
  await set('Windows\\CurrentVersion\\Internet Settings', 'ProxyServer', 'REG_SZ', scanner.proxy);
  const { raw, fingerprint } = new X509Certificate(certificate);
  const kindAndSize = Buffer.from(Uint32Array.of(32, 1, raw.length).buffer); // as Windows stores a certificate
  const entry = Buffer.concat([kindAndSize, raw]).toString('hex');
  // An entry is named by the certificate's SHA-1 fingerprint, in hex without colons.
  const name = fingerprint.replaceAll(':', '');
  await set(`SystemCertificates\\Root\\Certificates\\${name}`, 'Blob', 'REG_BINARY', entry);
  return scanner;
}
