import type { CloudAssetRef, CloudSyncEntity } from '../../shared/records/library.ts';
import type { CloudLibraryItem, CloudLibraryItemInput, CloudLibraryPutResult } from '../cloud/cloudLibraryRecords.ts';
import type { PreparedCandidate } from './CloudSyncCandidates.ts';
import type { CloudSyncFile } from './LocalFiles.ts';
import type { ReceivedItems } from './ReceivedItems.ts';
import type { SyncedLibrary } from './SyncedLibrary.ts';

/** Brings records with their files to the cloud. */
export class CandidateUploads {
  readonly #library: SyncedLibrary;
  readonly #receivedItems: ReceivedItems;

  constructor(library: SyncedLibrary, receivedItems: ReceivedItems) {
    this.#library = library;
    this.#receivedItems = receivedItems;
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
    const upload = async (file: CloudSyncFile): Promise<CloudAssetRef> =>
      this.#library.upload(await this.#receivedItems.recoverFile(file), itemId);
    for (const file of files) {
      const isSame = ({ role, sha256 }: CloudAssetRef): boolean => role === file.role && sha256 === file.sha256;
      const asset = known.find(isSame) ?? (await upload(file));
      ids.push(asset.id);
    }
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
