/*
 * Stands between the backend client and the sync, so that items are checked before sync code works
 * with them. Single items and pages take the same two steps, first knownItem, then
 * readReceivedItem. Status and uploaded assets hold no items and pass straight through. Nothing is
 * kept between calls except the client.
 */
import { listOf, name, number, oneOf, or, record } from '../../shared/node/recordReaders.ts';
import type { CloudSyncKind } from '../../shared/records/library.ts';
import { readAnswer } from '../cloud/readAnswer.ts';
import type { BackendClient } from '../cloud/BackendClient.ts';
import type {
  CloudLibraryAsset,
  CloudLibraryChangePage,
  CloudLibraryItem,
  CloudLibraryItemInput,
  CloudLibraryPutResult,
  CloudLibraryStatus,
  CloudLibraryUploadInput,
} from '../cloud/cloudLibraryRecords.ts';
import { readReceivedItem } from './readReceivedItem.ts';
import { payloadShapes } from './receivedShapes.ts';

/**
 * Without a revision nobody can tell whether an item is news, nor what it is without its kind. Of other kinds only a later
 * version knows that.
 */
const knownItem = record<CloudLibraryItem>({
  revision: number,
  kind: oneOf(Object.keys(payloadShapes)),
  assets: or(listOf(record<CloudLibraryAsset>({ id: name })), []),
});
const readItem = (item: CloudLibraryItem): CloudLibraryItem => readReceivedItem(readAnswer(item, knownItem));

/** The backend's calls for the sync. Every item that they answer has been read. */
export class CloudLibrary {
  readonly #client: BackendClient;

  constructor(client: BackendClient) {
    this.#client = client;
  }

  getCloudLibraryStatus(): Promise<CloudLibraryStatus> {
    return this.#client.getCloudLibraryStatus();
  }

  async listCloudLibraryChanges(cursor: string | undefined, limit: number): Promise<CloudLibraryChangePage> {
    const page = await this.#client.listCloudLibraryChanges(cursor, limit);
    // The cursor and hasMore stay as they came. When no list can be read the page counts as empty,
    // and CloudFeed then stops at that page's nextCursor.
    return { ...page, items: (listOf(knownItem)(page.items) ?? []).map(readReceivedItem) };
  }

  /**
   * A rejection passes through unchanged: CandidateUploads looks for 404 in its cause before it
   * uploads known files again.
   */
  async putCloudLibraryItem(itemId: string, input: CloudLibraryItemInput): Promise<CloudLibraryPutResult> {
    const { item, current, ...answer } = await this.#client.putCloudLibraryItem(itemId, input);
    const { kind } = input;
    // The kind that was sent comes last in the spread and so wins over one in the answer. Without
    // a current item the key is left out, not set to undefined.
    return {
      ...answer,
      item: readItem({ ...item, kind }),
      ...(current && { current: readItem({ ...current, kind }) }),
    };
  }

  /**
   * The caller's kind replaces the answer's, so it must be the item's real one.
   */
  async trashCloudLibraryItem(itemId: string, kind: CloudSyncKind): Promise<CloudLibraryItem> {
    return readItem({ ...(await this.#client.trashCloudLibraryItem(itemId)), kind });
  }

  async restoreCloudLibraryItem(itemId: string, kind: CloudSyncKind): Promise<CloudLibraryItem> {
    return readItem({ ...(await this.#client.restoreCloudLibraryItem(itemId)), kind });
  }

  uploadCloudLibraryAsset(filePath: string, upload: CloudLibraryUploadInput): Promise<CloudLibraryAsset> {
    return this.#client.uploadCloudLibraryAsset(filePath, upload);
  }
}
