import { open } from 'node:fs/promises';

/** Node reads no more than 2 GiB at once, and no larger file in one piece. */
const pieceSize = 1024 ** 3;

export async function readLargeFile(path: string): Promise<Uint8Array> {
  const file = await open(path);
  try {
    const { size } = await file.stat();
    const content = new Uint8Array(size);
    for (let position = 0; position < size;) {
      const { bytesRead } = await file.read(content, position, Math.min(pieceSize, size - position), position);
      if (bytesRead === 0) return content.subarray(0, position); // it was cut meanwhile
      position += bytesRead;
    }
    return content;
  } finally {
    await file.close();
  }
}
