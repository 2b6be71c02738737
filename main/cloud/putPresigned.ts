import { name, record, text } from './answerReaders.ts';
import type { HttpFetch } from './fetchPatiently.ts';

/** Where a file may be put, and what the backend will call it. */
export interface PresignedUploadReceipt {
  uploadUrl: string;
  headers: Record<string, string>;
  assetId: string;
  uploadToken: string;
}

export const presignedUpload = record<PresignedUploadReceipt>(
  { uploadUrl: name, assetId: name },
  { uploadToken: text },
);

/** Puts a file, typed, into the storage. The address itself is the permission, so no token goes along. */
export async function putPresigned(
  fetch: HttpFetch,
  { uploadUrl, headers }: PresignedUploadReceipt,
  body: Blob,
  signal?: AbortSignal,
): Promise<boolean> {
  const response = await fetch(uploadUrl, { method: 'PUT', headers, body, signal });
  await response.arrayBuffer().catch(() => undefined); // to its end, or the next file would need a new connection
  // The sign-in page of a hotel's network answers everything, and stores nothing.
  return response.ok && !response.headers.get('content-type')?.startsWith('text/html');
}
