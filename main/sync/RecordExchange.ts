import type { CloudSyncEntity, CloudSyncKind } from '../../shared/records/library.ts';
import type { CloudLibraryItem } from '../cloud/cloudLibraryRecords.ts';
import type { RecordState } from './recordParts.ts';
import type { CandidateUploads } from './CandidateUploads.ts';
import { entityFromItem, isNews, localIdForCloudItem, readHistoryJob } from './cloudPayloads.ts';
import type { PreparedCandidate } from './CloudSyncCandidates.ts';
import { type Agreement, decideExchange, type Exchange } from './decideExchange.ts';
import { findAgreement } from './findAgreement.ts';
import { mergeCanvases } from './mergeCanvases.ts';
import { mergeWorks } from './mergeWorks.ts';
import type { ReceivedItems } from './ReceivedItems.ts';
import { describeParts, hasNews, isSameState } from './recordParts.ts';
import type { SyncedLibrary } from './SyncedLibrary.ts';

/** How often others may be faster, before a record waits for the next run. */
const mostTries = 4;

/** Brings a record here and its item in the cloud together, by what both sides last agreed on. */
export class RecordExchange {
  readonly #library: SyncedLibrary;
  readonly #receivedItems: ReceivedItems;
  readonly #uploads: CandidateUploads;

  constructor(library: SyncedLibrary, receivedItems: ReceivedItems, uploads: CandidateUploads) {
    this.#library = library;
    this.#receivedItems = receivedItems;
    this.#uploads = uploads;
  }

  /** For an item that has changed in the cloud. What has changed here is only sent by `send`. */
  async receive(item: CloudLibraryItem, { isComplete = true } = {}): Promise<void> {
    const library = this.#library;
    const localId = localIdForCloudItem(item);
    if (this.#isLeftover(item)) return library.agreeOn(await this.#trashItem(item));
    let own = await library.readCandidate(item.kind, localId);
    if (own?.unknownFiles.length) own = await library.identifyFiles(own, item);
    if (own && !isComplete && !item.deletedAt) own = await this.#receivedItems.hydrateCanvas(item, own);
    const agreed = this.#findAgreement(item, own);
    const exchange = agreed ? decide(item, own, agreed) : 'take';
    if (exchange === 'take' || (exchange === 'agree' && own?.hasLostWorks)) {
      return this.#receivedItems.applyRemoteItem(item, own);
    }
    if (own && exchange === 'merge') return this.#merge(item, own, agreed!);
    if (own && exchange === 'divide') {
      // What both last agreed on is no longer there: the backend makes the copy.
      await this.#put(own, { ...entityFromItem(library.userId, localId, item), revision: 0 });
      return;
    }
    await library.agreeOn(item);
    if (!own && exchange === 'send') await this.sendDeletion(library.findEntity(item.kind, localId)!);
  }

  /** For a record that is not what its link says. */
  async send(kind: CloudSyncKind, localId: string): Promise<void> {
    for (let tries = 0; tries < mostTries; tries += 1) {
      const own = await this.#library.readCandidate(kind, localId);
      if (!own || own.isBusy || (await this.#sendStep(own))) return;
    }
  }

  /** True when nothing is left to do. */
  async #sendStep(own: PreparedCandidate): Promise<boolean> {
    const library = this.#library;
    const { kind, localId, deleted, contentHash } = own;
    const link = library.findEntity(kind, localId);
    const isMoved = link !== null && (link.status === 'deleted') !== deleted;
    const agreed = link && library.findAgreedParts(link, own);
    if (isMoved && (!deleted || (agreed && !hasNews(stateOf(own), agreed)))) {
      const item = await this.#moveItem(link, deleted);
      const { revision, updatedAt: lastCloudUpdatedAt } = item;
      // The answer may tell nothing of the record.
      if (agreed && revision === link.revision + 1 && Object.keys(item.payload as object).length === 0) {
        const status = deleted ? 'deleted' : 'synced';
        await library.storeEntity({ ...link, revision, status, lastCloudUpdatedAt }, agreed);
      } else await this.receive(item);
      return deleted;
    }
    if (!agreed || hasNews(stateOf(own), agreed)) return (await this.#put(own, link)) && !deleted;
    if (link.contentHash !== contentHash) await library.storeEntity({ ...link, contentHash }, agreed);
    return true;
  }

  /** For a link whose record has gone. What somebody else has changed meanwhile undoes the deletion. */
  async sendDeletion(link: CloudSyncEntity): Promise<void> {
    const agreed = this.#library.findAgreedParts(link);
    const trashed = await this.#moveItem(link, true);
    // A copy that a conflict left is not written here as in the cloud, but nobody else has changed it.
    const isOnlyChange = trashed.revision <= link.revision + 1;
    const isSeen = isOnlyChange || agreed?.content === describeParts(link.kind, trashed.payload).content;
    if (isSeen || !agreed) await this.#library.agreeOn(trashed);
    else await this.receive(await this.#library.cloud.restoreCloudLibraryItem(link.cloudItemId, link.kind));
  }

  /** Into the cloud's recycle bin, or out of it. */
  async #moveItem(link: CloudSyncEntity, isDeleted: boolean): Promise<CloudLibraryItem> {
    const { cloud, userId, records } = this.#library;
    const { kind, localId, cloudItemId } = link;
    const parts = this.#library.findAgreedParts(link);
    if (parts) await this.#library.noteSentState(kind, localId, { parts, isDeleted });
    try {
      return await (isDeleted
        ? cloud.trashCloudLibraryItem(cloudItemId, kind)
        : cloud.restoreCloudLibraryItem(cloudItemId, kind));
    } catch (error) {
      // A cloud that has got its backup back may not know the item. The next run begins anew with a record that is here.
      if ((error as Error).cause === 404) {
        if (this.#library.isDeleted(kind, localId)) await records.upsertCloudSyncEntity({ ...link, status: 'deleted' });
        else await records.deleteCloudSyncEntity(userId, kind, localId);
      }
      throw error;
    }
  }

  /** False when somebody else was faster: then the two versions have been brought together here. */
  async #put(own: PreparedCandidate, link: CloudSyncEntity | null): Promise<boolean> {
    const library = this.#library;
    const { kind, localId, parts, contentHash, updatedAt } = own;
    const { item, conflict, current } = await this.#uploads.putCandidate(own, link);
    if (conflict) {
      await this.#settleConflict(own, item, current);
      return false;
    }
    const entity = entityFromItem(library.userId, localId, item, contentHash);
    await library.storeEntity({ ...entity, lastLocalUpdatedAt: updatedAt }, parts);
    if (library.hasChangedSince(own) && library.isDeleted(kind, localId)) await this.sendDeletion(entity);
    else if (kind === 'canvas_project') {
      const hasVersions = 'versions' in own.canonicalPayload;
      await library.records.markCloudCanvasExtensionsHydrated(library.userId, localId, hasVersions);
    }
    return true;
  }

  /** The backend has kept what is here as a copy beside the newer version. Only a real conflict needs it. */
  async #settleConflict(
    { kind, localId }: PreparedCandidate,
    copy: CloudLibraryItem,
    current: CloudLibraryItem | undefined,
  ): Promise<void> {
    const library = this.#library;
    if (current && !isNews(current, library.findEntity(kind, localId))) {
      // The cloud has got its backup back. What it has was here before, and the next try goes over it.
      await this.#trashItem(copy);
      return library.agreeOn(current);
    }
    const own = await library.readCandidate(kind, localId);
    const agreed = current && this.#findAgreement(current, own);
    if (own && agreed && decide(current, own, agreed) === 'divide') {
      return this.#divide(own, copy, current, agreed);
    }
    await this.#trashItem(copy);
    if (current) await this.receive(current);
  }

  /** The record here takes the cloud's version; what was here comes back as a record of its own. */
  async #divide(
    own: PreparedCandidate,
    copy: CloudLibraryItem,
    current: CloudLibraryItem,
    agreed: Agreement,
  ): Promise<void> {
    const library = this.#library;
    // The photos that were added here belong into both.
    const version = own.kind === 'canvas_project' ? (mergeVersions(current, own, agreed) ?? current) : current;
    const completed = await this.#uploads.completeConflictAssets(own, copy);
    const payload = await this.#receivedItems.resolveCloudPaths(version, own);
    const copyPayload = await this.#receivedItems.resolveCloudPaths(completed, own);
    library.assertSession();
    library.assertUnchanged(own);
    // From here on nothing waits, or the file could hold the one without the other.
    const link = library.findEntity(own.kind, own.localId);
    const isTaken = await this.#receivedItems.materialize(current, payload);
    await this.#receivedItems.materialize(completed, copyPayload);
    if (isTaken) await library.agreeOn(current);
    else {
      // Should the cloud's version not be usable here, every further run would make another copy.
      const entity = entityFromItem(library.userId, own.localId, current, own.contentHash);
      await library.storeEntity({ ...entity, revision: link?.revision ?? 0 }, own.parts);
    }
    library.copyIds[own.localId] = completed.id;
    await library.agreeOnTaken(completed);
  }

  async #merge(item: CloudLibraryItem, own: PreparedCandidate, agreed: Agreement): Promise<void> {
    const version = mergeVersions(item, own, agreed);
    if (!version) return;
    if (isSameState(stateOfItem(version), stateOf(own)) && !own.hasLostWorks) await this.#library.agreeOn(item);
    else await this.#receivedItems.applyRemoteItem(item, own, version);
  }

  #findAgreement(item: CloudLibraryItem, own: PreparedCandidate | undefined): Agreement | undefined {
    const library = this.#library;
    const { kind, payload, revision } = item;
    const localId = localIdForCloudItem(item);
    const link = library.findEntity(kind, localId);
    const parts = link ? library.findAgreedParts(link, own, payload) : undefined;
    const isDeleted = link?.status === 'deleted';
    const agreedRevision = link?.revision ?? 0;
    const isAnew = revision <= agreedRevision && isNews(item, link);
    // A cloud that has got its backup back knows neither what the link says nor what was sent since.
    const isKnown = revision >= agreedRevision && !isAnew;
    // Nor may those who went on with the backup: a canvas that is here stays beside theirs, all else goes together.
    const forgotten = isAnew && parts && !(own && kind === 'canvas_project') ? [{ parts, isDeleted }] : [];
    return findAgreement({
      kind,
      here: own && stateOf(own),
      isDeletedHere: library.isDeleted(kind, localId),
      there: stateOfItem(item),
      linked: link && isKnown ? { parts, isDeleted } : undefined,
      sent: isKnown ? library.findSentStates(kind, localId) : forgotten,
    });
  }

  /** A copy that the backend made of what this computer sent, and whose answer was lost. */
  #isLeftover({ kind, id, conflictOfId, sourceEntityId, payload }: CloudLibraryItem): boolean {
    if (!conflictOfId || this.#library.findEntity(kind, id)) return false;
    const [, origin = conflictOfId] = /^(.+?):conflict:/s.exec(sourceEntityId) ?? [];
    return this.#library.hasSent(kind, origin, describeParts(kind, payload));
  }

  async #trashItem(item: CloudLibraryItem): Promise<CloudLibraryItem> {
    return item.deletedAt ? item : this.#library.cloud.trashCloudLibraryItem(item.id, item.kind);
  }
}

const stateOf = ({ parts, deleted }: PreparedCandidate): RecordState => ({ parts, isDeleted: deleted });

const stateOfItem = ({ kind, payload, deletedAt }: CloudLibraryItem): RecordState => ({
  parts: describeParts(kind, payload),
  isDeleted: Boolean(deletedAt),
});

function decide(item: CloudLibraryItem, own: PreparedCandidate | undefined, agreed: Agreement): Exchange {
  const here = own && stateOf(own);
  if (here && item.kind === 'history_job' && !readHistoryJob(item.payload)) {
    // Only a later version can merge it.
    return agreed.parts && !hasNews(here, agreed.parts) ? 'take' : 'divide';
  }
  return decideExchange(item.kind, agreed, here, stateOfItem(item));
}

/** The item with what was changed here. Undefined for what only a later version can read. */
function mergeVersions(
  item: CloudLibraryItem,
  own: PreparedCandidate,
  agreed: Agreement,
): CloudLibraryItem | undefined {
  const payload = item.payload as object;
  if (item.kind === 'canvas_project') {
    const here = { parts: own.parts, payload: own.canonicalPayload };
    const { queue } = own.canonicalPayload as { queue?: unknown };
    return {
      ...item,
      payload: mergeCanvases(agreed.parts, here, { ...stateOfItem(item), payload: { queue, ...payload } }),
    };
  }
  const [mine, theirs] = [readHistoryJob(own.canonicalPayload), readHistoryJob(payload)];
  if (!mine || !theirs) return undefined;
  const { job, isDeleted } = mergeWorks(agreed, { ...stateOf(own), job: mine }, { ...stateOfItem(item), job: theirs });
  return {
    ...item,
    payload: { ...payload, job },
    deletedAt: isDeleted ? (item.deletedAt ?? item.updatedAt) : undefined,
  };
}
