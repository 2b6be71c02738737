/*
 * Rebuilds a finished reply with the damage that a fault asks for. A body given as a string is a
 * file path and is read first. Only one kind is applied: drop goes before patch, and patch before
 * bytes.
 */
import { parseRecord } from '../http/jsonRecords.ts';
import { readFile } from 'node:fs/promises';
import { Reply } from '../http/Reply.ts';
import type { FaultAction } from './Faults.ts';

/** The true answer as the fault wants it: other members, a spoilt file, or only the first half. */
export async function spoilReply(reply: Reply, { patch, bytes, drop }: FaultAction): Promise<Reply> {
  if (!patch && !bytes && !drop) return reply;
  const { status, headers } = reply;
  const body = typeof reply.body === 'string' ? await readFile(reply.body) : Buffer.from(reply.body);
  const half = body.subarray(0, body.length / 2);
  // The full length is still announced: of 10 bytes, 5 are sent under a content-length of 10.
  if (drop) return new Reply(half, { ...headers, 'content-length': String(body.length) }, status);
  if (patch) return Reply.json({ ...parseRecord(body.toString()), ...patch }, status, headers);
  if (bytes === 'short') return new Reply(half, headers, status);
  if (bytes === 'other-type') return new Reply(body, { ...headers, 'content-type': 'text/plain' }, status);
  return new Reply(body.fill(0, 0, Math.min(16, body.length)), headers, status);
}
