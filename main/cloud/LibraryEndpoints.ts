/*
 * Reads and changes the user's library on the backend and moves its files both ways. Changes to
 * items and results are single requests through `#send`. An upload registers the file's size and
 * hash, puts the bytes at the presigned address and then reports completion. A download asks for a
 * receipt, fetches from the address in it and hands the bytes out only if they match its size and
 * hash. File contents travel through `fetchImpl`, everything else through the session's `request`.
 */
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

/**
 * 536,870,912 bytes. It bounds downloads, which are held in memory as a whole.
 */
const maximumAssetBytes = 512 * 1024 * 1024;
/**
 * Escaping keeps an id within one segment of the path: `a/b` becomes `a%2Fb` and can't lead to
 * another endpoint.
 */
const itemPath = (itemId: string): string => `/api/library/items/${encodeURIComponent(itemId)}`;
const resultPath = (itemId: string, resultId: string): string =>
  `${itemPath(itemId)}/results/${encodeURIComponent(resultId)}`;

/** The backend's copy of a user's works. */
export class LibraryEndpoints {
  readonly #session: BackendSession;

  constructor(session: BackendSession) {
    this.#session = session;
  }

  getCloudLibraryStatus(): Promise<CloudLibraryStatus> {
    return this.#session.request('/api/library/status');
  }

  listCloudLibraryChanges(cursor?: string, limit = 100): Promise<CloudLibraryChangePage> {
    // Without a cursor, or with an empty one, the spread adds nothing and the query is just
    // `limit=100`.
    const query = new URLSearchParams({ limit: String(limit), ...(cursor && { cursor }) });
    return this.#session.request(`/api/library/sync?${query.toString()}`);
  }

  putCloudLibraryItem(itemId: string, input: CloudLibraryItemInput): Promise<CloudLibraryPutResult> {
    return this.#send('PUT', itemPath(itemId), input);
  }

  trashCloudLibraryItem(itemId: string): Promise<CloudLibraryItem> {
    return this.#send('DELETE', itemPath(itemId));
  }

  restoreCloudLibraryItem(itemId: string): Promise<CloudLibraryItem> {
    return this.#send('POST', `${itemPath(itemId)}/restore`);
  }

  async purgeCloudLibraryItem(itemId: string): Promise<void> {
    await this.#send('DELETE', `${itemPath(itemId)}/permanent`);
  }

  trashCloudLibraryResultAsset(
    itemId: string,
    resultId: string,
    reference: CloudResultAssetReference,
  ): Promise<CloudResultAssetReceipt> {
    return this.#send('POST', `${resultPath(itemId, resultId)}/trash`, reference);
  }

  restoreCloudLibraryResultAsset(
    itemId: string,
    resultId: string,
    reference: CloudResultAssetReference,
  ): Promise<CloudResultAssetReceipt> {
    return this.#send('POST', `${resultPath(itemId, resultId)}/restore`, reference);
  }

  purgeCloudLibraryResultAsset(
    itemId: string,
    resultId: string,
    reference: CloudResultAssetReference,
  ): Promise<CloudResultAssetReceipt> {
    return this.#send('DELETE', `${resultPath(itemId, resultId)}/permanent`, reference);
  }

  /** All three steps are one user's: a file never lands in the library of whoever has signed in meanwhile. */
  async uploadCloudLibraryAsset(filePath: string, upload: CloudLibraryUploadInput): Promise<CloudLibraryAsset> {
    // Comes before the watch, so that the account watched is the one whose session has just been
    // taken.
    await this.#session.takeFreshSession();
    const assertSameUser = this.#session.watchAccount('账号已切换，请重新操作。');
    const sha256 = await sha256File(filePath);
    // Read while it is sent: a video may be larger than what the app should hold.
    const content = await openAsBlob(filePath, { type: upload.mimeType });
    // Hashing a large file takes time, so the account is checked again after it, and likewise
    // after each later wait and before the next step.
    assertSameUser();
    // Size and hash stand after the spread, so the measured values win over any that `upload`
    // might carry. The name falls back to that of the file.
    const receipt = await this.#send<PresignedUploadReceipt>('POST', '/api/library/assets/uploads', {
      ...upload,
      originalName: upload.originalName ?? basename(filePath),
      sizeBytes: content.size,
      sha256,
    });
    assertSameUser();
    if (!(await putPresigned(this.#session.fetchImpl, receipt, content))) {
      throw new Error('云端文件上传失败，请检查网络后重试。');
    }
    assertSameUser();
    // Reached only when the bytes have arrived: a failed put throws above, and no completion is
    // sent for it.
    const endpoint = `/api/library/assets/${encodeURIComponent(receipt.assetId)}/complete`;
    return this.#send('POST', endpoint, { uploadToken: receipt.uploadToken });
  }

  async downloadCloudLibraryAsset(assetId: string): Promise<DownloadedCloudAsset> {
    const endpoint = `/api/library/assets/${encodeURIComponent(assetId)}/download`;
    const { url, sizeBytes, sha256, mimeType, originalName } =
      await this.#session.request<CloudAssetDownloadReceipt>(endpoint);
    // Accepts a number sent as text, such as `"1024"`. A missing size becomes NaN and null becomes
    // 0, and both are refused below, as is a fraction.
    const size = Number(sizeBytes);
    if (!Number.isInteger(size) || size < 1 || size > maximumAssetBytes) throw new Error('云端文件大小无效。');
    const response = await this.#session.fetchImpl(url, { method: 'GET' });
    if (!response.ok) throw new Error('云端文件下载失败，请稍后重试。');
    const createDamageError = (): Error => new Error('云端文件完整性校验失败。');
    // The size from the receipt, already bounded above, serves as the limit for reading.
    const bytes = await readResponseBytesWithLimit(response, size, undefined, createDamageError);
    // An answer that is too short stays within the limit and is caught only here. The hash is
    // compared as lower-case hex, character by character.
    const isWhole = bytes.length === size && createHash('sha256').update(bytes).digest('hex') === sha256;
    if (!isWhole) throw createDamageError();
    return { bytes, sha256, mimeType, originalName };
  }

  #send<Answer>(method: string, endpoint: string, body?: unknown): Promise<Answer> {
    // `body` stays undefined for calls that need nothing but their path, such as trashing an item.
    const options: BackendRequestOptions = { method, body };
    return this.#session.request(endpoint, options);
  }
}
