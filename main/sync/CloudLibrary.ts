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
    const items = page.items.filter(({ kind }) => Object.hasOwn(payloadShapes, kind));
    return { ...page, items: items.map(readReceivedItem) };
  }

  async putCloudLibraryItem(itemId: string, input: CloudLibraryItemInput): Promise<CloudLibraryPutResult> {
    const { item, current, ...answer } = await this.#client.putCloudLibraryItem(itemId, input);
    return { ...answer, item: readReceivedItem(item), ...(current && { current: readReceivedItem(current) }) };
  }

  async trashCloudLibraryItem(itemId: string): Promise<CloudLibraryItem> {
    return readReceivedItem(await this.#client.trashCloudLibraryItem(itemId));
  }

  async restoreCloudLibraryItem(itemId: string): Promise<CloudLibraryItem> {
    return readReceivedItem(await this.#client.restoreCloudLibraryItem(itemId));
  }

  uploadCloudLibraryAsset(filePath: string, upload: CloudLibraryUploadInput): Promise<CloudLibraryAsset> {
    return this.#client.uploadCloudLibraryAsset(filePath, upload);
  }
}
