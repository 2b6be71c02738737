import { createHash } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { pipeline } from 'node:stream/promises';

/** The SHA-256 of a file as lower-case hex, read in pieces. */
export async function hashFile(filePath: string): Promise<string> {
  const hash = createHash('sha256');
  await pipeline(createReadStream(filePath), hash);
  return hash.digest('hex');
}

/** As `hashFile`, but undefined when the file cannot be read. */
export function hashFileIfPresent(filePath: string): Promise<string | undefined> {
  return hashFile(filePath).catch(() => undefined);
}
