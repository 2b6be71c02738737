import { createHash } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { pipeline } from 'node:stream/promises';

/** The SHA-256 of a file as lower-case hex, read in pieces. */
export async function sha256File(filePath: string): Promise<string> {
  const hash = createHash('sha256');
  await pipeline(createReadStream(filePath), hash);
  return hash.digest('hex');
}

/** As `sha256File`, but undefined when the file cannot be read. */
export function hashFileIfPresent(filePath: string): Promise<string | undefined> {
  return sha256File(filePath).catch(() => undefined);
}
