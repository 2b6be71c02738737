import type { CloudLibraryItem } from '../cloud/cloudLibraryRecords.ts';
import type { CloudSyncEntity } from '../../shared/records/library.ts';
import { entityFromItem, entityKey, localIdForCloudItem } from './cloudPayloads.ts';
import { describeParts } from './recordParts.ts';
import type { SyncedLibrary } from './SyncedLibrary.ts';

/** An item of the cloud's changes, and the position from which it must come again. */
export interface FeedMark {
  from?: string;
  id: string;
  revision: number;
  updatedAt: string;
}

/** Whether the cloud tells of this change no more, nor of a later one of the same item. */
export async function isLost(mark: FeedMark, library: SyncedLibrary, pageSize: number): Promise<boolean> {
  const isKnown = ({ id, revision, updatedAt }: CloudLibraryItem): boolean =>
    id === mark.id && (revision > mark.revision || updatedAt === mark.updatedAt);
  for (let cursor = mark.from; ;) {
    const page = await library.cloud.listCloudLibraryChanges(cursor, pageSize);
    if (page.items.some(isKnown)) return false;
    if (!page.hasMore || page.nextCursor === cursor) return true;
    cursor = page.nextCursor;
  }
}

/** Whether a later change has no higher revision than the one that is known here, which the cloud has lost then. */
export const isCountedAnew = ({ revision, updatedAt }: CloudLibraryItem, link: CloudSyncEntity | null): boolean =>
  link !== null && revision <= link.revision && updatedAt > (link.lastCloudUpdatedAt ?? updatedAt);

/**
 * A cloud that has got its backup back: it has lost the newest works, and counts revisions and positions anew from there.
 * What each link says becomes what the cloud has now, so that everything else is sent again, deletions too.
 */
export class RewoundCloud {
  readonly #library: SyncedLibrary;
  readonly #toldKeys = new Set<string>();

  constructor(library: SyncedLibrary) {
    this.#library = library;
  }

  /** True for an item that is not what the link says. */
  isChanged(item: CloudLibraryItem, link: CloudSyncEntity | null): boolean {
    this.#toldKeys.add(entityKey(item.kind, localIdForCloudItem(item)));
    return item.updatedAt !== link?.lastCloudUpdatedAt;
  }

  /** True for an item that is older than what was agreed on. What others have done since then is news. */
  async rewind(item: CloudLibraryItem): Promise<boolean> {
    const library = this.#library;
    const localId = localIdForCloudItem(item);
    const link = library.findEntity(item.kind, localId);
    const own = await library.readCandidate(item.kind, localId);
    const isDeleted = !own && (link?.status === 'deleted' || library.isDeleted(item.kind, localId));
    const isOlder = link ? isBefore(item, link) : isDeleted;
    if (!isOlder || !(own || isDeleted)) return false;
    if (isDeleted) library.records.noteDeletion(library.userId, item.kind, localId);
    library.forgetStates(item.kind, localId);
    const entity = { ...entityFromItem(library.userId, localId, item), assetRefs: [] };
    await library.storeEntity(entity, describeParts(item.kind, item.payload));
    return true;
  }

  /** After all items: the cloud doesn't know the others. */
  async rewindOthers(): Promise<void> {
    const { userId, records } = this.#library;
    for (const link of records.listCloudSyncEntities(userId)) {
      const { kind, localId } = link;
      if (this.#toldKeys.has(entityKey(kind, localId))) continue;
      this.#library.forgetStates(kind, localId);
      const own = await this.#library.readCandidate(kind, localId);
      if (!own) await records.deleteCloudSyncEntity(userId, kind, localId);
      else
        await records.upsertCloudSyncEntity({ ...link, revision: 0, contentHash: '', assetRefs: [], status: 'synced' });
    }
  }
}

const isBefore = ({ updatedAt }: CloudLibraryItem, { lastCloudUpdatedAt = '' }: CloudSyncEntity): boolean =>
  updatedAt < lastCloudUpdatedAt;
