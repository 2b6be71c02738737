import type { CloudAssetRef, CloudSyncEntity } from '../../shared/records/library.ts';
import type { CloudLibraryItem, CloudLibraryItemInput, CloudLibraryPutResult } from '../cloud/cloudLibraryRecords.ts';
import type { PreparedCandidate } from './CloudSyncCandidates.ts';
import type { ReceivedItems } from './ReceivedItems.ts';
import type { SyncedLibrary } from './SyncedLibrary.ts';

/**
 * Of items that could not be sent yet, the ids of their files by role: a workflow has thousands, the line may break at any,
 * and the cloud may refuse the item itself.
 */
export type UploadedFiles = Map<string, Map<string, string>>;

/** Brings records with their files to the cloud. */
export class CandidateUploads {
  readonly #library: SyncedLibrary;
  readonly #receivedItems: ReceivedItems;
  readonly #uploaded: UploadedFiles;

  constructor(library: SyncedLibrary, receivedItems: ReceivedItems, uploaded: UploadedFiles) {
    this.#library = library;
    this.#receivedItems = receivedItems;
    this.#uploaded = uploaded;
  }

  /** Puts the record in the place of what both sides last agreed on. When that has changed, the backend makes a copy. */
  async putCandidate(candidate: PreparedCandidate, link: CloudSyncEntity | null): Promise<CloudLibraryPutResult> {
    const { kind, localId, parts } = candidate;
    const { cloudItemId = localId, assetRefs = [], revision: expectedRevision = 0, status } = link ?? {};
    await this.#library.noteSentState(kind, localId, { parts, isDeleted: status === 'deleted' });
    return this.#put(candidate, cloudItemId, assetRefs, { expectedRevision });
  }

  /** The backend's copy gets the files that belong to it. */
  async completeConflictAssets(candidate: PreparedCandidate, copy: CloudLibraryItem): Promise<CloudLibraryItem> {
    const { id, title, sourceEntityId, revision: expectedRevision } = copy;
    const ready = copy.assets.filter(({ status }) => status === 'ready');
    return (await this.#put(candidate, id, ready, { title, sourceEntityId, expectedRevision }, id)).item;
  }

  /** With its files, most of which the cloud has already. */
  async #put(
    candidate: PreparedCandidate,
    itemId: string,
    known: CloudAssetRef[],
    place: Pick<CloudLibraryItemInput, 'expectedRevision'> & Partial<CloudLibraryItemInput>,
    copyId: string | null = null,
  ): Promise<CloudLibraryPutResult> {
    const { kind, title, mediaType, localId: sourceEntityId, canonicalPayload: payload, files } = candidate;
    const knownIds = new Map(known.map(({ role, id }) => [role, id]));
    const uploadedIds = this.#uploaded.get(itemId) ?? new Map<string, string>();
    this.#uploaded.set(itemId, uploadedIds);
    for (const file of files) {
      if (knownIds.has(file.role) || uploadedIds.has(file.role)) continue;
      const { id } = await this.#library.upload(await this.#receivedItems.recoverFile(file), copyId);
      uploadedIds.set(file.role, id);
    }
    const assetIds = files.map(({ role }) => knownIds.get(role) ?? uploadedIds.get(role)!);
    const input = { kind, title, mediaType, sourceEntityId, payload, assetIds, ...place };
    try {
      const answer = await this.#library.cloud.putCloudLibraryItem(itemId, input);
      this.#uploaded.delete(itemId);
      return answer;
    } catch (error) {
      if ((error as Error).cause !== 404) throw error;
      // A cloud that has got its backup back may not know the files.
      this.#uploaded.delete(itemId);
      if (known.length === 0) throw error;
      return this.#put(candidate, itemId, [], place, copyId);
    }
  }
}
