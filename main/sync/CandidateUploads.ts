import type { CloudAssetRef, CloudSyncEntity } from '../../shared/records/library.ts';
import type { CloudLibraryItem, CloudLibraryItemInput, CloudLibraryPutResult } from '../cloud/cloudLibraryRecords.ts';
import type { PreparedCandidate } from './CloudSyncCandidates.ts';
import type { CloudSyncFile } from './LocalFiles.ts';
import type { ReceivedItems } from './ReceivedItems.ts';
import type { SyncedLibrary } from './SyncedLibrary.ts';

/** Of records that could not be sent yet, by item and role: a workflow has thousands, and the line may break at any. */
export type UploadedFiles = Map<string, string>;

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
    const library = this.#library;
    const { kind, localId, parts } = candidate;
    const revision = link?.revision ?? 0;
    const assetIds = await this.#uploadFiles(candidate, link?.assetRefs ?? [], null);
    await library.noteSentState(kind, localId, { parts, isDeleted: link?.status === 'deleted' });
    const input = createInput(candidate, assetIds, revision);
    return library.cloud.putCloudLibraryItem(link?.cloudItemId ?? localId, input);
  }

  /** The backend's copy gets the files that belong to it. */
  async completeConflictAssets(candidate: PreparedCandidate, copy: CloudLibraryItem): Promise<CloudLibraryItem> {
    const ready = copy.assets.filter(({ status }) => status === 'ready');
    const assetIds = await this.#uploadFiles(candidate, ready, copy.id);
    const { title, sourceEntityId, revision } = copy;
    const input = { ...createInput(candidate, assetIds, revision), title, sourceEntityId };
    return (await this.#library.cloud.putCloudLibraryItem(copy.id, input)).item;
  }

  /** The ids of the candidate's files in the cloud, where most of them are already. */
  async #uploadFiles({ files }: PreparedCandidate, known: CloudAssetRef[], itemId: string | null): Promise<string[]> {
    const ids: string[] = [];
    const knownIds = new Map(known.map(({ role, id }) => [role, id]));
    const upload = async (file: CloudSyncFile): Promise<string> => {
      const key = `${itemId} ${file.role}`;
      const id =
        this.#uploaded.get(key) ?? (await this.#library.upload(await this.#receivedItems.recoverFile(file), itemId)).id;
      this.#uploaded.set(key, id);
      return id;
    };
    for (const file of files) ids.push(knownIds.get(file.role) ?? (await upload(file)));
    this.#uploaded.clear(); // from here on they belong to the record
    return ids;
  }
}

function createInput(
  { kind, title, mediaType, localId, canonicalPayload }: PreparedCandidate,
  assetIds: string[],
  expectedRevision: number,
): CloudLibraryItemInput {
  const item = { kind, title, mediaType, sourceEntityId: localId };
  return { ...item, expectedRevision, payload: canonicalPayload, assetIds };
}
