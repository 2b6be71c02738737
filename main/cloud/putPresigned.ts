import { name, record, text } from '../../shared/node/recordReaders.ts';
import { readText } from './readText.ts';
import type { BackendSession } from './session/BackendSession.ts';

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

/**
 * Puts a file, typed, into the storage, with the headers that its address was signed for. The address itself is the
 * permission, so no token goes along. A backend on the internet that was taken over could name a device of the seller's own
 * network, which speaks no HTTPS.
 */
export async function putPresigned(
  { fetchImpl, baseUrl }: BackendSession,
  { uploadUrl, headers }: PresignedUploadReceipt,
  body: Blob,
  signal?: AbortSignal,
): Promise<boolean> {
  const { protocol, hostname } = new URL(uploadUrl);
  const backend = new URL(baseUrl);
  const isSafe = protocol === 'https:' || protocol === backend.protocol || hostname === backend.hostname;
  if (!isSafe) throw new Error('云端指定的上传地址不安全，文件没有发送。');
  const response = await fetchImpl(uploadUrl, { method: 'PUT', headers: headers ?? {}, body, signal });
  const content = await readText(response).catch(() => undefined);
  // The sign-in page of a hotel's network answers everything, and stores nothing. A storage may call no content a page.
  const isPage = response.headers.get('content-type')?.startsWith('text/html') && content !== '';
  return response.ok && !isPage;
}
