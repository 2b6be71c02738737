import { name, record, text } from '../../shared/node/recordReaders.ts';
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
  const content = await response.arrayBuffer().catch(() => undefined);
  // The sign-in page of a hotel's network answers everything, and stores nothing. A storage may call no content a page.
  const isPage = response.headers.get('content-type')?.startsWith('text/html') && content?.byteLength !== 0;
  return response.ok && !isPage;
}
