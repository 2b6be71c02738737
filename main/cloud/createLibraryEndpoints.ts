/*
 * Turns calls about a user's cloud library into backend requests. JSON answers come through
 * `send`, which pairs a session request with the reader that shapes its answer. Item calls take a
 * single request, while files take several steps. An upload hashes the file, asks for a presigned
 * address, puts the content there and then reports completion with the token from that receipt. A
 * download asks for an address, collects the pieces and gives out the bytes only once length and
 * hash agree with the receipt.
 */
import { createHash } from 'node:crypto';
import { openAsBlob } from 'node:fs';
import { basename } from 'node:path';
import { sha256File } from '../../shared/node/hashFileIfPresent.ts';
import {
  anything,
  each,
  flag,
  listOf,
  name,
  number,
  type Reader,
  record,
  text,
} from '../../shared/node/recordReaders.ts';
import { readAnswer } from './readAnswer.ts';
import type { BackendSession } from './session/BackendSession.ts';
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
import { joinPieces, limitPieces } from './joinPieces.ts';
import { presignedUpload, putPresigned } from './putPresigned.ts';
import { receiveFile } from './receiveFile.ts';
import type { ImageRetryOptions } from './retryOptions.ts';

/** Of a file, and of a page of changes with all that their canvases hold. */
const maximumBytes = 512 * 1024 * 1024;
/**
 * Encoding keeps an id within one path segment: `a/b` becomes `a%2Fb` and cannot reach another
 * endpoint.
 */
const itemPath = (itemId: string): string => `/api/library/items/${encodeURIComponent(itemId)}`;

const libraryStatus = record<CloudLibraryStatus>({}, { enabled: flag });
const asset = record<CloudLibraryAsset>({ id: name }, each(text, 'role sha256 status'));
const item = record<CloudLibraryItem>(
  { id: name },
  {
    ...each(text, 'kind sourceEntityId conflictOfId title mediaType deletedAt updatedAt'),
    revision: number,
    assets: listOf(asset),
  },
);
const changePage = record<CloudLibraryChangePage>({ items: listOf(item) }, { nextCursor: text, hasMore: flag });
const putResult = record<CloudLibraryPutResult>({ item }, { conflict: flag, current: item });
const resultReceipt = record<CloudResultAssetReceipt>({}, { status: text, itemRevision: number, assetId: text });

/** The backend's copy of a user's works. */
export function createLibraryEndpoints(session: BackendSession, timing: Required<ImageRetryOptions>) {
  function getCloudLibraryStatus(): Promise<CloudLibraryStatus> {
    return send(libraryStatus, 'GET', '/api/library/status');
  }

  function listCloudLibraryChanges(cursor?: string, limit = 100): Promise<CloudLibraryChangePage> {
    // An absent or empty cursor adds no parameter, so a first call with the default sends just
    // `limit=100`.
    const query = new URLSearchParams({ limit: String(limit), ...(cursor && { cursor }) });
    return send(changePage, 'GET', `/api/library/sync?${query.toString()}`);
  }

  function putCloudLibraryItem(itemId: string, input: CloudLibraryItemInput): Promise<CloudLibraryPutResult> {
    return send(putResult, 'PUT', itemPath(itemId), input);
  }

  function trashCloudLibraryItem(itemId: string): Promise<CloudLibraryItem> {
    return send(item, 'DELETE', itemPath(itemId));
  }

  function restoreCloudLibraryItem(itemId: string): Promise<CloudLibraryItem> {
    return send(item, 'POST', `${itemPath(itemId)}/restore`);
  }

  async function purgeCloudLibraryItem(itemId: string): Promise<void> {
    // The answer's content is dropped, but it is awaited so that a refused purge still rejects.
    await send(anything, 'DELETE', `${itemPath(itemId)}/permanent`);
  }

  // Fixes method and action once and returns the function that callers use. With `DELETE` and
  // `permanent`, item `i1` and result `r1` give `/api/library/items/i1/results/r1/permanent`. The
  // reference travels as the body, for `DELETE` too.
  function changeResultAsset(method: string, action: string) {
    return (itemId: string, resultId: string, reference: CloudResultAssetReference): Promise<CloudResultAssetReceipt> =>
      send(resultReceipt, method, `${itemPath(itemId)}/results/${encodeURIComponent(resultId)}/${action}`, reference);
  }

  /** All three steps are one user's: a file never lands in the library of whoever has signed in meanwhile. */
  async function uploadCloudLibraryAsset(
    filePath: string,
    upload: CloudLibraryUploadInput,
  ): Promise<CloudLibraryAsset> {
    await session.takeFreshSession();
    // The watch starts before the hashing, which can take long for a large file. The returned
    // check is repeated after the slow steps below, because each `await` leaves room for an
    // account switch.
    const assertSameUser = session.watchAccount('账号已切换，请重新操作。');
    const sha256 = await sha256File(filePath);
    // Read while it is sent: a video may be larger than what the app should hold.
    const content = await openAsBlob(filePath, { type: upload.mimeType });
    assertSameUser();
    // The measured size and hash stand after the spread, so they win over members of the same name
    // in `upload`. Without an original name, `/tmp/clip.mp4` is registered as `clip.mp4`.
    const receipt = await send(presignedUpload, 'POST', '/api/library/assets/uploads', {
      ...upload,
      originalName: upload.originalName ?? basename(filePath),
      sizeBytes: content.size,
      sha256,
    });
    assertSameUser();
    // A put that reports failure ends here, so completion is never requested for content that did
    // not arrive.
    if (!(await putPresigned(session, receipt, content))) {
      throw new Error('云端文件上传失败，请检查网络后重试。');
    }
    assertSameUser();
    const endpoint = `/api/library/assets/${encodeURIComponent(receipt.assetId)}/complete`;
    // The token belongs to the receipt of this very upload, which ties the completion to the
    // content just sent.
    return send(asset, 'POST', endpoint, { uploadToken: receipt.uploadToken });
  }

  async function downloadCloudLibraryAsset(assetId: string): Promise<DownloadedCloudAsset> {
    const endpoint = `/api/library/assets/${encodeURIComponent(assetId)}/download`;
    // Used for the first address and again whenever the transfer has to be resumed. Its reader
    // describes no fields, so the size is converted and checked below.
    const askForAddress = (): Promise<CloudAssetDownloadReceipt> =>
      send(record<CloudAssetDownloadReceipt>({}), 'GET', endpoint);
    const { url, sizeBytes, sha256, mimeType, originalName } = await askForAddress();
    const size = Number(sizeBytes);
    // A missing size becomes `NaN` and fails the integer test. `"1048576"` passes as 1048576, 0 is
    // refused, and 536870912 is the largest size accepted.
    if (!Number.isInteger(size) || size < 1 || size > maximumBytes) throw new Error('云端文件大小无效。');
    const response = await session.fetchImpl(url, { method: 'GET' });
    if (!response.ok) throw new Error('云端文件下载失败，请稍后重试。');
    const pieces = receiveFile(response, {
      // The first address may have run out by then.
      askAgain: async (headers) => session.fetchImpl((await askForAddress()).url, { method: 'GET', headers }),
      timing,
    });
    // A function, so that each place that finds damage throws an error of its own with its own
    // stack.
    const createDamageError = (): Error => new Error('云端文件完整性校验失败。');
    const bytes = await joinPieces(limitPieces(pieces, size, createDamageError), size);
    // The piece limit deals with too many bytes; the length test here catches too few. The digest
    // is lower-case hex and is compared exactly, so the receipt's hash must be lower-case as well.
    const isWhole = bytes.length === size && createHash('sha256').update(bytes).digest('hex') === sha256;
    if (!isWhole) throw createDamageError();
    return { bytes, sha256, mimeType, originalName };
  }

  async function send<Answer>(
    reader: Reader<Answer>,
    method: string,
    endpoint: string,
    body?: unknown,
  ): Promise<Answer> {
    // The large limit is passed for every JSON answer here, because a page of changes can carry
    // whole canvases.
    return readAnswer(await session.request(endpoint, { method, body, maximumBytes }), reader);
  }

  return {
    getCloudLibraryStatus,
    listCloudLibraryChanges,
    putCloudLibraryItem,
    trashCloudLibraryItem,
    restoreCloudLibraryItem,
    purgeCloudLibraryItem,
    trashCloudLibraryResultAsset: changeResultAsset('POST', 'trash'),
    restoreCloudLibraryResultAsset: changeResultAsset('POST', 'restore'),
    purgeCloudLibraryResultAsset: changeResultAsset('DELETE', 'permanent'),
    uploadCloudLibraryAsset,
    downloadCloudLibraryAsset,
  };
}
