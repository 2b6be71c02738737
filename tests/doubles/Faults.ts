import { readFile } from 'node:fs/promises';
import { setTimeout as pause } from 'node:timers/promises';
import type { Call } from '../../server/http/Call.ts';
import type { Interference } from '../../server/http/createRequestListener.ts';
import { parseRecord } from '../../server/http/jsonRecords.ts';
import { Reply } from '../../server/http/Reply.ts';
import { createPathPattern, matchPath } from '../../server/http/routes.ts';

export interface FaultRule {
  match?: {
    method?: string;
    /** "*" stands for one part. */
    path?: string;
    user?: string;
  };
  /** How many requests pass first. */
  skip?: number;
  /** How many requests it hits; 1 when absent. */
  times?: number;
  action: FaultAction;
}

export interface FaultAction {
  /** Answer this much later; the work is done first. */
  delayMs?: number;
  /** This answer, and nothing is done. A text is the page of some machine on the way. */
  status?: number;
  body?: unknown;
  headers?: Record<string, string>;
  /** Cut the connection before the work, after it, or in the middle of the answer. */
  drop?: 'before' | 'after' | 'middle';
  /** Never answer; nothing is done. */
  hang?: boolean;
  /** Members that replace those of the true answer. */
  patch?: Record<string, unknown>;
  /** Spoil the file that is sent. */
  bytes?: 'corrupt' | 'short' | 'other-type';
}

/** The things that shall go wrong, in the order in which they were asked for. */
export class Faults {
  #rules: (Required<FaultRule> & { userId?: string })[] = [];

  /** `userId` is the user that the rule names. */
  add(rule: FaultRule, userId?: string): void {
    this.#rules.push({ match: {}, skip: 0, times: 1, ...rule, userId });
  }

  clear(): void {
    this.#rules = [];
  }

  readonly interfere: Interference = async (call, response, work) => {
    const { hang, drop, status, body, headers, delayMs, ...spoilt } = this.#take(call);
    if (hang) return new Promise(() => {});
    if (drop === 'before') return 'cut';
    if (status && typeof body === 'string') return Reply.html(body, status);
    if (status) return Reply.json(body ?? {}, status, headers);
    const reply = await work();
    if (delayMs) await pause(delayMs);
    if (drop === 'after') return 'cut';
    if (drop !== 'middle') return spoil(reply, spoilt);
    const whole = await readBody(reply);
    await call.skipRest();
    response.writeHead(reply.status, { ...reply.headers, 'content-length': whole.length });
    await new Promise((sent) => response.write(whole.subarray(0, whole.length / 2), sent));
    return 'cut';
  };

  #take({ method, path, userId }: Call): FaultAction {
    const rule = this.#rules.find(
      ({ match, userId: wanted = userId }) =>
        wanted === userId &&
        (match.method ?? method) === method &&
        (match.path === undefined || matchPath(createPathPattern(match.path), path) !== null),
    );
    if (!rule) return {};
    if (rule.skip > 0) {
      rule.skip -= 1;
      return {};
    }
    rule.times -= 1;
    if (rule.times <= 0) this.#rules = this.#rules.filter((one) => one !== rule);
    return rule.action;
  }
}

const readBody = async ({ body }: Reply): Promise<Buffer> =>
  typeof body === 'string' ? readFile(body) : Buffer.from(body);

async function spoil(reply: Reply, { patch, bytes }: Pick<FaultAction, 'patch' | 'bytes'>): Promise<Reply> {
  if (!patch && !bytes) return reply;
  const { status, headers } = reply;
  const body = await readBody(reply);
  if (patch) return Reply.json({ ...parseRecord(body.toString()), ...patch }, status, headers);
  if (bytes === 'short') return new Reply(body.subarray(0, body.length / 2), headers, status);
  if (bytes === 'other-type') return new Reply(body, { ...headers, 'content-type': 'text/plain' }, status);
  return new Reply(body.fill(0, 0, Math.min(16, body.length)), headers, status);
}
