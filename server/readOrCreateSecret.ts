import { randomBytes } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { hasErrorCode } from '../shared/node/hasErrorCode.ts';
import { writeFileAtomically } from '../shared/node/writeFileAtomically.ts';

/** The key of all tokens, made once: with another one everybody would be signed out. */
export async function readOrCreateSecret(folder: string): Promise<string> {
  const path = join(folder, 'token-secret');
  try {
    return await readFile(path, 'utf8');
  } catch (error) {
    if (!hasErrorCode(error, 'ENOENT')) throw error;
  }
  const secret = randomBytes(32).toString('hex');
  await writeFileAtomically(path, secret, { mode: 0o600 });
  return secret;
}
