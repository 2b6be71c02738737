/*
 * Loads the body of a finished reply, from disk when the body is a path, and builds a new reply
 * that is altered in one way: a patch wins over bytes, and the status stays the same.
 */
import { readFile } from 'node:fs/promises';
import type { FaultAction } from '../control/Faults.ts';
import { parseRecord } from './Call.ts';
import { Reply } from './Reply.ts';

/** The true answer with changed members, or its file spoilt. */
export async function spoilReply(reply: Reply, { patch, bytes }: FaultAction): Promise<Reply> {
  const body = typeof reply.body === 'string' ? await readFile(reply.body) : Buffer.from(reply.body);
  // The merge is shallow: a patched member replaces the whole old value, nested records included.
  if (patch) return Reply.json({ ...parseRecord(body.toString()), ...patch }, reply.status, reply.headers);
  if (bytes === 'other-type') return new Reply(body, { ...reply.headers, 'content-type': 'text/plain' }, reply.status);
  // Of 1001 bytes the first 500 remain.
  if (bytes === 'short') return new Reply(body.subarray(0, body.length / 2), reply.headers, reply.status);
  body.fill(0, 0, 16);
  return new Reply(body, reply.headers, reply.status);
}
