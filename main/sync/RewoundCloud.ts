import type { CloudLibraryItem } from '../cloud/cloudLibraryRecords.ts';
import type { CloudSyncEntity, CloudSyncKind } from '../../shared/records/library.ts';
import { describeAgreed } from './canvasPast.ts';
import type { CloudFeed, Landmark } from './CloudFeed.ts';
import { entityFromItem, entityKey, localIdForCloudItem } from './cloudPayloads.ts';
import type { SyncedLibrary } from './SyncedLibrary.ts';

// A cloud that has got its backup back has lost its newest changes, and counts revisions and positions anew from there.
// What both sides had agreed on stays so: the cloud only needs it again.

type Version = Pick<CloudLibraryItem, 'revision' | 'updatedAt'>;

/** Whether somebody has changed the item since. A cloud that counts anew may give the change a revision that is known. */
export const isNewer = ({ revision, updatedAt }: Version, link: CloudSyncEntity | null): boolean =>
  !link || revision > link.revision || updatedAt > (link.lastCloudUpdatedAt ?? updatedAt);

const isOlder = (item: Version, link: CloudSyncEntity): boolean =>
  !isNewer(item, link) && item.updatedAt < timeOf(link);

const timeOf = ({ lastCloudUpdatedAt = '' }: CloudSyncEntity): string => lastCloudUpdatedAt;

/** In a page: they are read often, and a canvas can be large. */
const fewItems = 25;

/** Whether the cloud still has everything that the links say. Its changes since the landmark are enough to tell. */
export async function isAsKnown(library: SyncedLibrary, feed: CloudFeed, landmark: Landmark): Promise<boolean> {
  const links = library.records.listCloudSyncEntities(library.userId);
  const told = new Map<string, Version>();
  const note = (items: CloudLibraryItem[]): void => {
    for (const { id, revision, updatedAt } of items) told.set(id, { revision, updatedAt });
  };
  await feed.read(landmark.position, note, fewItems);
  const isUnchanged = (link: CloudSyncEntity): boolean =>
    timeOf(link) <= landmark.updatedAt && told.get(link.cloudItemId)?.updatedAt === timeOf(link);
  const isLost = (link: CloudSyncEntity): boolean => {
    const version = told.get(link.cloudItemId);
    return !version || isOlder(version, link);
  };
  // Up to this one, the cloud has the past that is known here.
  const [common] = links.filter(isUnchanged).map(timeOf).toSorted();
  return common !== undefined && !links.some((link) => timeOf(link) > common && isLost(link));
}

/** Makes the links say what the cloud has now, so that everything else is sent again, deletions too. */
export async function rewindLinks(library: SyncedLibrary, feed: CloudFeed): Promise<void> {
  const links = library.records.listCloudSyncEntities(library.userId);
  const lost = new Map(links.map(({ kind, localId }) => [entityKey(kind, localId), { kind, localId }]));
  await feed.read(undefined, async (items) => {
    for (const item of items) {
      lost.delete(entityKey(item.kind, localIdForCloudItem(item)));
      await takeBack(library, item);
    }
  });
  for (const { kind, localId } of lost.values()) await rewindLink(library, kind, localId);
}

/** False for an item that is no older than what both sides had agreed on. */
export async function takeBack(library: SyncedLibrary, item: CloudLibraryItem): Promise<boolean> {
  const localId = localIdForCloudItem(item);
  const link = library.findEntity(item.kind, localId);
  const isBack = link ? isOlder(item, link) : library.isDeleted(item.kind, localId);
  if (isBack) {
    library.hasMetOlderItem = true;
    await rewindLink(library, item.kind, localId, item);
  }
  return isBack;
}

/** Without an item, the cloud doesn't know the record. */
async function rewindLink(
  library: SyncedLibrary,
  kind: CloudSyncKind,
  localId: string,
  item?: CloudLibraryItem,
): Promise<void> {
  const { userId, records } = library;
  const link = library.findEntity(kind, localId);
  const isHere = (await library.readCandidate(kind, localId)) !== undefined;
  if (!isHere && link?.status === 'deleted') records.noteDeletion(userId, kind, localId);
  if (!isHere && !library.isDeleted(kind, localId)) return records.deleteCloudSyncEntity(userId, kind, localId);
  if (item) {
    const { lastLocalUpdatedAt } = link ?? {};
    const entity = { ...entityFromItem(userId, localId, item), assetRefs: [], lastLocalUpdatedAt };
    return library.rewindEntity(entity, describeAgreed(item));
  }
  const status = isHere ? 'synced' : 'deleted';
  const nothing = { revision: 0, contentHash: '', assetRefs: [], lastCloudUpdatedAt: undefined };
  if (link) await library.rewindEntity({ ...link, ...nothing, status });
}
