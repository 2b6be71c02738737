import { createHash } from 'node:crypto';
import { join } from 'node:path';
import { extensionForImageMimeType } from '../../shared/imageFileValidation.ts';
import { fileExists } from '../../shared/node/fileExists.ts';
import { writeFileAtomically } from '../../shared/node/writeFileAtomically.ts';

/** Stores a picture under a digest of what it was made from, so that the same picture is written once. */
export async function storeByDigest(
  folder: string,
  origin: readonly (string | Uint8Array)[],
  bytes: Uint8Array,
  mimeType: string,
): Promise<string> {
  const digest = createHash('sha256');
  for (const part of origin) digest.update(part).update('\0');
  const name = `${digest.update(bytes).digest('hex')}.${extensionForImageMimeType(mimeType)}`;
  const path = join(folder, name);
  if (!(await fileExists(path))) await writeFileAtomically(path, bytes);
  return path;
}
