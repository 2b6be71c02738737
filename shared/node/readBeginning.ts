import { open } from 'node:fs/promises';

/** The first 16 bytes, which tell what kind of file it is; fewer of a shorter one. */
export async function readBeginning(path: string): Promise<Buffer> {
  const file = await open(path);
  try {
    const { buffer, bytesRead } = await file.read(Buffer.alloc(16), 0, 16, 0);
    return buffer.subarray(0, bytesRead);
  } finally {
    await file.close();
  }
}
