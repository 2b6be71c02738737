import type { CloudAssetRef, CloudSyncEntity } from '../../shared/records/library.ts';
import type { CloudLibraryItem, CloudLibraryItemInput } from '../cloud/cloudLibraryRecords.ts';
import { entityFromItem, readHistoryJob } from './cloudPayloads.ts';
import type { PreparedCandidate } from './CloudSyncCandidates.ts';
import { hashJson } from './hashJson.ts';
import type { ReceivedItems } from './ReceivedItems.ts';
import type { SyncedLibrary } from './SyncedLibrary.ts';

/** Makes the items in the cloud what the records here are. */
export class CandidateUploads {
  readonly #library: SyncedLibrary;
  readonly #receivedItems: ReceivedItems;

  constructor(library: SyncedLibrary, receivedItems: ReceivedItems) {
    this.#library = library;
    this.#receivedItems = receivedItems;
  }

  async pushCandidate(candidate: PreparedCandidate, entity: CloudSyncEntity | null): Promise<void> {
    const library = this.#library;
    library.assertSession();
    const { kind, localId, contentHash, deleted } = candidate;
    const deletedAt = library.findDeletion(candidate);
    if (deletedAt) {
      if (entity && entity.status !== 'deleted') await library.trash(entity, deletedAt);
      return;
    }
    const isBack = entity?.status === 'deleted' && !deleted;
    const link = isBack ? await this.#restoreItem(candidate, entity) : entity;
    if (link?.contentHash === contentHash) {
      if (deleted && link.status !== 'deleted') await library.trash(link, candidate.updatedAt);
      return;
    }

    const assetIds = await this.#uploadFiles(candidate, link?.assetRefs ?? [], null);
    const revision = link?.revision ?? 0;
    const input = createInput(candidate, assetIds, revision);
    const { item, conflict, current } = await library.cloud.putCloudLibraryItem(link?.cloudItemId ?? localId, input);
    if (conflict) return this.#splitConflict(candidate, revision, item, current);

    const deletion = library.findDeletion(candidate);
    const stored = deleted || deletion ? await library.cloud.trashCloudLibraryItem(item.id) : item;
    await library.storeEntity({
      ...entityFromItem(library.userId, localId, stored, contentHash),
      status: deleted || deletion ? 'deleted' : 'synced',
      lastLocalUpdatedAt: deletion ?? candidate.updatedAt,
    });
    if (kind === 'canvas_project' && !deletion) {
      const hasVersions = 'versions' in candidate.canonicalPayload;
      await library.records.markCloudCanvasExtensionsHydrated(library.userId, localId, hasVersions);
    }
  }

  /** Takes the item out of the cloud's recycle bin. Answers the record's link, which tells whether it is to be sent. */
  async #restoreItem(candidate: PreparedCandidate, link: CloudSyncEntity): Promise<CloudSyncEntity> {
    const { userId, cloud } = this.#library;
    const { localId, contentHash, files, updatedAt } = candidate;
    const restored = await cloud.restoreCloudLibraryItem(link.cloudItemId);
    // Of an item that was deleted for good elsewhere, the files are gone and have to be sent again.
    const isWhole = restored.assets.length >= files.length;
    const isChangedThere = isWhole && ![link.contentHash, contentHash].includes(hashJson(restored.payload));
    if (isChangedThere && link.contentHash === contentHash) {
      await this.#receivedItems.applyRemoteItem(restored, candidate);
      return link;
    }
    const isChangedHere = updatedAt > (readHistoryJob(restored.payload)?.updatedAt ?? updatedAt);
    const isSent = isWhole && !isChangedThere && !isChangedHere;
    // The old revision makes two records of what was changed on both sides.
    const { revision } = isChangedThere ? link : restored;
    const newLink = { ...entityFromItem(userId, localId, restored, isSent ? contentHash : ''), revision };
    await this.#library.storeEntity(newLink);
    return newLink;
  }

  /** The record here takes the cloud's version; what was here comes back as a record of its own. */
  async #splitConflict(
    candidate: PreparedCandidate,
    knownRevision: number,
    copy: CloudLibraryItem,
    current: CloudLibraryItem | undefined,
  ): Promise<void> {
    const library = this.#library;
    const { kind, localId, contentHash } = candidate;
    const deletedAt = library.findDeletion(candidate);
    if (deletedAt) {
      const trashedCopy = await this.#trashItem(copy);
      const trashed = current ? await this.#trashItem(current) : trashedCopy;
      const entity = entityFromItem(library.userId, localId, trashed, contentHash);
      return library.storeEntity({ ...entity, status: 'deleted', lastLocalUpdatedAt: deletedAt });
    }
    if (current && (current.deletedAt || kind === 'gallery_item')) {
      await this.#trashItem(copy);
      if (current.deletedAt && kind === 'canvas_project') await this.#receivedItems.keepAsNewCanvas(candidate);
      return this.#receivedItems.applyRemoteItem(current, candidate);
    }
    // What is here gives way only once all of it is in the cloud.
    const completed = await this.completeConflictAssets(candidate, copy);
    if (current) {
      // Should the cloud's version not be usable here, every further run would make another copy.
      const link = entityFromItem(library.userId, localId, current, contentHash);
      await library.storeEntity({ ...link, revision: knownRevision });
      await this.#receivedItems.applyRemoteItem(current, candidate, { replaces: ['versions'] });
    }
    if (library.findDeletion(candidate)) await this.#trashItem(completed);
    else await this.#receivedItems.applyRemoteItem(completed, candidate);
  }

  async #trashItem(item: CloudLibraryItem): Promise<CloudLibraryItem> {
    return item.deletedAt ? item : this.#library.cloud.trashCloudLibraryItem(item.id);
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
    for (const file of files) {
      const isSame = ({ role, sha256 }: CloudAssetRef): boolean => role === file.role && sha256 === file.sha256;
      const asset = known.find(isSame) ?? (await this.#library.upload(file, itemId));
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
  return { kind, title, mediaType, sourceEntityId: localId, expectedRevision, payload: canonicalPayload, assetIds };
}
