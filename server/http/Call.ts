import type { IncomingMessage } from 'node:http';
import { finished } from 'node:stream/promises';
import { HttpError, malformed } from './HttpError.ts';
import { type JsonRecord, parseRecord } from './jsonRecords.ts';

const mebibyte = 1024 * 1024;
const jsonLimit = mebibyte;
const formLimit = 110 * mebibyte;

/** One request as the endpoints see it. */
export class Call {
  readonly method: string;
  readonly path: string;
  readonly query: URLSearchParams;
  readonly request: IncomingMessage;
  /** The parts of the path that the route leaves open. */
  parts: string[] = [];
  /** Who is signed in; empty on open routes. */
  userId = '';

  constructor(request: IncomingMessage) {
    const [path = '/', query] = (request.url ?? '/').split('?');
    this.method = request.method ?? 'GET';
    this.path = path;
    this.query = new URLSearchParams(query);
    this.request = request;
  }

  header(name: string): string {
    return String(this.request.headers[name] ?? '');
  }

  get idempotencyKey(): string {
    const key = this.header('idempotency-key');
    if (!/^[\x21-\x7e]{1,200}$/.test(key)) throw malformed('请求缺少有效的去重标识，请重新发起操作。');
    return key;
  }

  get isForm(): boolean {
    return this.header('content-type').startsWith('multipart/form-data');
  }

  /** A missing body reads as an empty record. */
  async readJson(limit = jsonLimit): Promise<JsonRecord> {
    const body = await this.readBody(limit);
    return body.length > 0 ? parseRecord(body.toString()) : {};
  }

  async readForm(): Promise<FormData> {
    const headers = { 'content-type': this.header('content-type') };
    const body = new Uint8Array(await this.readBody(formLimit));
    return new Response(body, { headers }).formData().catch(() => {
      throw malformed();
    });
  }

  /** The body as it arrives. The connection stays open for the answer when reading stops early. */
  stream(): AsyncIterable<Buffer> {
    return this.request.iterator({ destroyOnReturn: false }) as AsyncIterable<Buffer>;
  }

  /** Some clients send their whole body before they look at the answer. */
  async skipRest(): Promise<void> {
    if (this.request.readableEnded) return;
    this.request.resume();
    await finished(this.request);
  }

  async readBody(limit: number): Promise<Buffer> {
    const tooLarge = new HttpError(413, '上传的内容过大，请减小后重试。');
    if (Number(this.header('content-length')) > limit) throw tooLarge;
    const chunks: Buffer[] = [];
    let length = 0;
    for await (const chunk of this.stream()) {
      length += chunk.length;
      if (length > limit) throw tooLarge;
      chunks.push(chunk);
    }
    return Buffer.concat(chunks);
  }
}
