import { basename, parse } from 'node:path';
import type { CloudSyncEntity, CloudSyncKind } from '../../shared/records/library.ts';
import { queueImageFolder } from '../files/canvasAssetNames.ts';
import { hasErrorCode } from '../../shared/node/hasErrorCode.ts';
import type { AppDatabase } from '../library/AppDatabase.ts';
import type { CloudLibraryAsset, CloudLibraryItem } from '../cloud/cloudLibraryRecords.ts';
import type { BackendClient } from '../cloud/BackendClient.ts';
import { CloudLibrary } from './CloudLibrary.ts';
import { entityFromItem, localIdForCloudItem } from './cloudPayloads.ts';
import type { CloudSyncFile, LocalFiles } from './LocalFiles.ts';
import type { CloudSyncCandidates, PreparedCandidate } from './CloudSyncCandidates.ts';
import type { GalleryPlaces } from './GalleryPlaces.ts';
import { hashJson } from './hashJson.ts';
import { matchFiles } from './matchFiles.ts';
import { describeParts, type RecordParts, type RecordState } from './recordParts.ts';
import type { SharedFiles } from './SharedFiles.ts';
import { nameStates, type SyncStates } from './SyncStates.ts';

export interface SyncedLibraryDependencies {
  database: AppDatabase;
  backendClient: BackendClient;
  candidates: CloudSyncCandidates;
  states: SyncStates;
  isStopped: () => boolean;
}

/** One user's library here and in the cloud, and what ties them together, for the time of one run. */
export class SyncedLibrary {
  readonly userId: string;
  /** The library's operations; the file is written at certain points of the run only. */
  readonly records: AppDatabase['unsaved'];
  /** The records that the cloud has changed here, until somebody is told. */
  readonly receivedIds: string[] = [];
  /** Of these, the ids of the copies that hold what was here before, by the ids that they had. */
  copyIds: Record<string, string> = {};
  readonly #dependencies: SyncedLibraryDependencies;
  readonly #cloud: CloudLibrary;

  constructor(userId: string, dependencies: SyncedLibraryDependencies) {
    this.userId = userId;
    this.records = dependencies.database.unsaved;
    this.#dependencies = dependencies;
    this.#cloud = new CloudLibrary(dependencies.backendClient);
  }

  /** The backend, as long as the account is signed in that the run began with. */
  get cloud(): CloudLibrary {
    this.assertSession();
    return this.#cloud;
  }

  assertSession(): void {
    const { backendClient, isStopped } = this.#dependencies;
    if (isStopped() || backendClient.getSession()?.userId !== this.userId) throw new AccountChangedError();
  }

  get states(): SyncStates {
    return this.#dependencies.states;
  }

  get localFiles(): LocalFiles {
    return this.#dependencies.candidates.localFiles;
  }

  get sharedFiles(): SharedFiles {
    return this.#dependencies.candidates.sharedFiles;
  }

  get galleryPlaces(): GalleryPlaces {
    return this.#dependencies.candidates.galleryPlaces;
  }

  async upload({ filePath, role, mimeType, isLost }: CloudSyncFile, itemId: string | null): Promise<CloudLibraryAsset> {
    try {
      if (isLost) throw new Error(`A file has vanished: ${filePath}`);
      return await this.cloud.uploadCloudLibraryAsset(filePath, { itemId, role, mimeType });
    } catch (error) {
      // The next run sends the record without it.
      if (isLost || hasErrorCode(error, 'ENOENT')) this.localFiles.forget(filePath);
      throw error;
    }
  }

  /** The record as it is now. */
  readCandidate(kind: CloudSyncKind, localId: string): Promise<PreparedCandidate | undefined> {
    return this.#dependencies.candidates.readCandidate(this.userId, kind, localId);
  }

  /**
   * Photos in the queues of workflows are called after their content. Of all other missing files, the cache knows what it
   * has fetched, or the cloud's item tells what they were.
   */
  async identifyFiles(own: PreparedCandidate, item?: CloudLibraryItem): Promise<PreparedCandidate | undefined> {
    const digests = matchFiles(own.payload, item?.payload);
    for (const path of own.unknownFiles) {
      const { dir, name } = parse(path);
      const entries = [name, basename(dir)].map((assetId) => this.records.getCloudAssetCacheEntry(assetId));
      const fetched = entries.find((entry) => entry?.localPath === path);
      const photo = path.includes(queueImageFolder) ? name : undefined;
      await this.localFiles.identify(path, photo ?? fetched?.sha256 ?? digests.get(path));
    }
    return this.readCandidate(own.kind, own.localId);
  }

  hasChangedSince(candidate: PreparedCandidate): boolean {
    return this.#dependencies.candidates.hasChangedSince(candidate);
  }

  /** What the user has done since the record was read is no part of what was decided about it. The next run sees it. */
  assertUnchanged(candidate: PreparedCandidate): void {
    if (this.hasChangedSince(candidate)) throw new Error('The record was changed during the sync.');
  }

  isDeleted(kind: CloudSyncKind, localId: string): boolean {
    return this.records.isDeleted(this.userId, kind, localId);
  }

  findEntity(kind: CloudSyncKind, localId: string): CloudSyncEntity | null {
    return this.records.getCloudSyncEntity(this.userId, kind, localId);
  }

  /** The link, and what both sides agree on with it. */
  async storeEntity(entity: CloudSyncEntity, parts: RecordParts): Promise<void> {
    const { kind, localId } = entity;
    const before = this.findEntity(kind, localId);
    if (entity.revision !== before?.revision) this.states.agree(this.#keyOf(kind, localId), entity);
    await this.records.upsertCloudSyncEntity(entity, parts);
  }

  /** The item as it is in the cloud now is what both sides agree on. */
  agreeOn(item: CloudLibraryItem): Promise<void> {
    const entity = entityFromItem(this.userId, localIdForCloudItem(item), item);
    return this.storeEntity(entity, describeParts(item.kind, item.payload));
  }

  /** Like `agreeOn`, for a record that was just stored: what is kept otherwise here, as a copy's own ids, is no change. */
  async agreeOnTaken(item: CloudLibraryItem): Promise<void> {
    await this.agreeOn(item);
    const localId = localIdForCloudItem(item);
    const own = await this.readCandidate(item.kind, localId);
    const link = this.findEntity(item.kind, localId);
    if (own && link && link.contentHash !== own.contentHash)
      await this.storeEntity({ ...link, contentHash: own.contentHash }, own.parts);
  }

  /** Where another app has left only the hash, the state is known as long as one of the sides still has it. */
  findAgreedParts(link: CloudSyncEntity, own?: PreparedCandidate, payload?: unknown): RecordParts | undefined {
    const agreed = this.records.getAgreedParts(this.userId, link.kind, link.localId);
    if (agreed) return agreed as RecordParts;
    if (own?.contentHash === link.contentHash) return own.parts;
    return hashJson(payload) === link.contentHash ? describeParts(link.kind, payload) : undefined;
  }

  findSentStates(kind: CloudSyncKind, localId: string): RecordState[] {
    return this.states.findSent(this.#keyOf(kind, localId), this.findEntity(kind, localId));
  }

  /** Whether the cloud may have made a copy of this, as the answer to it was lost. */
  hasSent(kind: CloudSyncKind, localId: string, parts: RecordParts): boolean {
    return this.states.hasSent(this.#keyOf(kind, localId), this.findEntity(kind, localId), parts);
  }

  hasEverSent(kind: CloudSyncKind, localId: string): boolean {
    return this.states.hasEverSent(this.#keyOf(kind, localId));
  }

  /**
   * Written down before the cloud is asked for anything, so that this computer knows its own change again when the answer
   * is lost.
   */
  async noteSentState(kind: CloudSyncKind, localId: string, state: RecordState): Promise<void> {
    if (this.states.send(this.#keyOf(kind, localId), state, this.findEntity(kind, localId))) await this.#write();
  }

  async save(): Promise<void> {
    await this.galleryPlaces.arrangeReceived(this.userId);
    await this.#write();
  }

  /** The library first: after a crash the states must not tell of anything that it doesn't know. */
  async #write(): Promise<void> {
    await this.#dependencies.database.persist();
    await this.states.save();
  }

  #keyOf(kind: CloudSyncKind, localId: string): string {
    return nameStates(this.userId, kind, localId);
  }
}

export class AccountChangedError extends Error {
  constructor() {
    super('Cloud library sync stopped because the active account changed.');
  }
}
