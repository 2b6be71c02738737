import { execFile } from 'node:child_process';
import { once } from 'node:events';
import { type IncomingMessage, request } from 'node:http';
import type { Duplex } from 'node:stream';
import { promisify } from 'node:util';
import { chooseProxy } from './chooseProxy.ts';

const run = promisify(execFile);
const settingsKey = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Internet Settings';
let reading: Promise<string> | undefined;

/** As they are at that moment. Callers at the same time share one look. */
export async function readProxySettings(): Promise<string> {
  if (process.platform !== 'win32') return '';
  reading ??= run('reg.exe', ['query', settingsKey], { windowsHide: true, timeout: 2000 })
    .then(({ stdout }) => stdout)
    .finally(() => (reading = undefined));
  return reading;
}

/** A line to the host through the proxy that the settings name for it; undefined where the way is direct. */
export async function openProxyLine(
  host: string,
  port: number | string,
  signal: AbortSignal,
  settings: string,
): Promise<Duplex | undefined> {
  const proxy = chooseProxy(settings, host);
  if (!proxy) return undefined;
  const target = `${host}:${port}`;
  const question = request(`http://${proxy}`, { method: 'CONNECT', path: target, headers: { host: target }, signal });
  const [{ statusCode }, line] = (await once(question.end(), 'connect')) as [IncomingMessage, Duplex];
  if (statusCode === 200) return line;
  line.destroy();
  throw new Error(`The proxy answers with ${statusCode}.`);
}
