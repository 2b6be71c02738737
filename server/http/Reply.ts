import { basename } from 'node:path';

/** An answer other than a plain JSON body with status 200. */
export class Reply {
  readonly status: number;
  readonly headers: Record<string, string>;
  /** The bytes, or the path of the file that holds them. */
  readonly body: Buffer | string;

  constructor(body: Buffer | string, headers: Record<string, string>, status = 200) {
    this.body = body;
    this.headers = headers;
    this.status = status;
  }

  static json(value: unknown, status = 200, headers: Record<string, string> = {}): Reply {
    return Reply.jsonText(JSON.stringify(value), status, headers);
  }

  static jsonText(text: string, status = 200, headers: Record<string, string> = {}): Reply {
    return new Reply(Buffer.from(text), { ...headers, 'content-type': 'application/json' }, status);
  }

  /** A file that a user has sent or made: only what its type says, and never a page of the server's own. */
  static file(path: string, mimeType: string): Reply {
    const confinement = { 'x-content-type-options': 'nosniff', 'content-security-policy': 'sandbox' };
    // What lies under an id never changes, so whoever has a part of it can ask for the rest.
    return new Reply(path, { 'content-type': mimeType, etag: `"${basename(path)}"`, ...confinement });
  }

  static html(text: string, status = 200, headers: Record<string, string> = {}): Reply {
    return new Reply(Buffer.from(text), { ...headers, 'content-type': 'text/html; charset=utf-8' }, status);
  }
}
