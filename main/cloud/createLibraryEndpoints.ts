import { createHash } from 'node:crypto';
import { openAsBlob } from 'node:fs';
import { basename } from 'node:path';
import { sha256File } from '../../shared/node/hashFileIfPresent.ts';
import type { BackendRequestOptions, BackendSession } from './session/BackendSession.ts';
import type {
  CloudAssetDownloadReceipt,
  CloudLibraryUploadInput,
  CloudLibraryAsset,
  CloudLibraryChangePage,
  CloudLibraryItem,
  CloudLibraryItemInput,
  CloudLibraryPutResult,
  CloudLibraryStatus,
  CloudResultAssetReceipt,
  CloudResultAssetReference,
  DownloadedCloudAsset,
} from './cloudLibraryRecords.ts';
import { type PresignedUploadReceipt, putPresigned } from './putPresigned.ts';
import { readResponseBytesWithLimit } from './readResponseBytesWithLimit.ts';

const maximumAssetBytes = 512 * 1024 * 1024;
const itemPath = (itemId: string): string => `/api/library/items/${encodeURIComponent(itemId)}`;
const resultPath = (itemId: string, resultId: string): string =>
  `${itemPath(itemId)}/results/${encodeURIComponent(resultId)}`;

/** The backend's copy of a user's works. */
export function createLibraryEndpoints(session: BackendSession) {
  function getCloudLibraryStatus(): Promise<CloudLibraryStatus> {
    return session.request('/api/library/status');
  }

  function listCloudLibraryChanges(cursor?: string, limit = 100): Promise<CloudLibraryChangePage> {
    const query = new URLSearchParams({ limit: String(limit), ...(cursor && { cursor }) });
    return session.request(`/api/library/sync?${query.toString()}`);
  }

  function putCloudLibraryItem(itemId: string, input: CloudLibraryItemInput): Promise<CloudLibraryPutResult> {
    return send('PUT', itemPath(itemId), input);
  }

  function trashCloudLibraryItem(itemId: string): Promise<CloudLibraryItem> {
    return send('DELETE', itemPath(itemId));
  }

  function restoreCloudLibraryItem(itemId: string): Promise<CloudLibraryItem> {
    return send('POST', `${itemPath(itemId)}/restore`);
  }

  async function purgeCloudLibraryItem(itemId: string): Promise<void> {
    await send('DELETE', `${itemPath(itemId)}/permanent`);
  }

  function trashCloudLibraryResultAsset(
    itemId: string,
    resultId: string,
    reference: CloudResultAssetReference,
  ): Promise<CloudResultAssetReceipt> {
    return send('POST', `${resultPath(itemId, resultId)}/trash`, reference);
  }

  function restoreCloudLibraryResultAsset(
    itemId: string,
    resultId: string,
    reference: CloudResultAssetReference,
  ): Promise<CloudResultAssetReceipt> {
    return send('POST', `${resultPath(itemId, resultId)}/restore`, reference);
  }

  function purgeCloudLibraryResultAsset(
    itemId: string,
    resultId: string,
    reference: CloudResultAssetReference,
  ): Promise<CloudResultAssetReceipt> {
    return send('DELETE', `${resultPath(itemId, resultId)}/permanent`, reference);
  }

  /** All three steps are one user's: a file never lands in the library of whoever has signed in meanwhile. */
  async function uploadCloudLibraryAsset(
    filePath: string,
    upload: CloudLibraryUploadInput,
  ): Promise<CloudLibraryAsset> {
    await session.takeFreshSession();
    const assertSameUser = session.watchAccount('账号已切换，请重新操作。');
    const sha256 = await sha256File(filePath);
    // Read while it is sent: a video may be larger than what the app should hold.
    const content = await openAsBlob(filePath, { type: upload.mimeType });
    assertSameUser();
    const receipt = await send<PresignedUploadReceipt>('POST', '/api/library/assets/uploads', {
      ...upload,
      originalName: upload.originalName ?? basename(filePath),
      sizeBytes: content.size,
      sha256,
    });
    assertSameUser();
    if (!(await putPresigned(session.fetchImpl, receipt, content))) {
      throw new Error('云端文件上传失败，请检查网络后重试。');
    }
    assertSameUser();
    const endpoint = `/api/library/assets/${encodeURIComponent(receipt.assetId)}/complete`;
    return send('POST', endpoint, { uploadToken: receipt.uploadToken });
  }

  async function downloadCloudLibraryAsset(assetId: string): Promise<DownloadedCloudAsset> {
    const endpoint = `/api/library/assets/${encodeURIComponent(assetId)}/download`;
    const { url, sizeBytes, sha256, mimeType, originalName } =
      await session.request<CloudAssetDownloadReceipt>(endpoint);
    const size = Number(sizeBytes);
    if (!Number.isInteger(size) || size < 1 || size > maximumAssetBytes) throw new Error('云端文件大小无效。');
    const response = await session.fetchImpl(url, { method: 'GET' });
    if (!response.ok) throw new Error('云端文件下载失败，请稍后重试。');
    const createDamageError = (): Error => new Error('云端文件完整性校验失败。');
    const bytes = await readResponseBytesWithLimit(response, size, undefined, createDamageError);
    const isWhole = bytes.length === size && createHash('sha256').update(bytes).digest('hex') === sha256;
    if (!isWhole) throw createDamageError();
    return { bytes, sha256, mimeType, originalName };
  }

  function send<Answer>(method: string, endpoint: string, body?: unknown): Promise<Answer> {
    const options: BackendRequestOptions = { method, body };
    return session.request(endpoint, options);
  }

  return {
    getCloudLibraryStatus,
    listCloudLibraryChanges,
    putCloudLibraryItem,
    trashCloudLibraryItem,
    restoreCloudLibraryItem,
    purgeCloudLibraryItem,
    trashCloudLibraryResultAsset,
    restoreCloudLibraryResultAsset,
    purgeCloudLibraryResultAsset,
    uploadCloudLibraryAsset,
    downloadCloudLibraryAsset,
  };
}
