import { listOf, name, number, or, readAnswer, record } from '../cloud/answerReaders.ts';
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

/** Without a revision nobody can tell whether an item is news. */
const comparableItem = record<CloudLibraryItem>({
  revision: number,
  assets: or(listOf(record<CloudLibraryAsset>({ id: name })), []),
});
const readItem = (item: CloudLibraryItem): CloudLibraryItem => readReceivedItem(readAnswer(item, comparableItem));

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
    // Of other kinds only a later version knows what they are.
    const items = (listOf(comparableItem)(page.items) ?? []).filter(({ kind }) => Object.hasOwn(payloadShapes, kind));
    return { ...page, items: items.map(readReceivedItem) };
  }

  async putCloudLibraryItem(itemId: string, input: CloudLibraryItemInput): Promise<CloudLibraryPutResult> {
    const { item, current, ...answer } = await this.#client.putCloudLibraryItem(itemId, input);
    return { ...answer, item: readItem(item), ...(current && { current: readItem(current) }) };
  }

  async trashCloudLibraryItem(itemId: string): Promise<CloudLibraryItem> {
    return readItem(await this.#client.trashCloudLibraryItem(itemId));
  }

  async restoreCloudLibraryItem(itemId: string): Promise<CloudLibraryItem> {
    return readItem(await this.#client.restoreCloudLibraryItem(itemId));
  }

  uploadCloudLibraryAsset(filePath: string, upload: CloudLibraryUploadInput): Promise<CloudLibraryAsset> {
    return this.#client.uploadCloudLibraryAsset(filePath, upload);
  }
}
