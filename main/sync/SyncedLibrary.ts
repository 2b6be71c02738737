import type { CloudSyncEntity, CloudSyncKind } from '../../shared/records/library.ts';
import { hasErrorCode } from '../../shared/node/hasErrorCode.ts';
import type { AppDatabase } from '../library/AppDatabase.ts';
import type { CloudLibraryAsset } from '../cloud/cloudLibraryRecords.ts';
import type { BackendClient } from '../cloud/BackendClient.ts';
import { entityKey } from './cloudPayloads.ts';
import type { CloudSyncFile } from './LocalFiles.ts';
import type { CloudSyncCandidates, PreparedCandidate } from './CloudSyncCandidates.ts';
import type { SharedFiles } from './SharedFiles.ts';

export interface SyncedLibraryDependencies {
  database: AppDatabase;
  backendClient: BackendClient;
  candidates: CloudSyncCandidates;
  isStopped: () => boolean;
}

/** One user's library here and in the cloud, and what ties them together, for the time of one run. */
export class SyncedLibrary {
  readonly userId: string;
  /** The library's operations; the file is written at certain points of the run only. */
  readonly records: AppDatabase['unsaved'];
  /** The keys of the records that the run has linked. */
  readonly handled = new Set<string>();
  /** The records that the cloud has changed here, until somebody is told. */
  readonly receivedIds: string[] = [];
  readonly #dependencies: SyncedLibraryDependencies;

  constructor(userId: string, dependencies: SyncedLibraryDependencies) {
    this.userId = userId;
    this.records = dependencies.database.unsaved;
    this.#dependencies = dependencies;
  }

  /** The backend, as long as the account is signed in that the run began with. */
  get cloud(): BackendClient {
    this.assertSession();
    return this.#dependencies.backendClient;
  }

  assertSession(): void {
    const { backendClient, isStopped } = this.#dependencies;
    if (isStopped() || backendClient.getSession()?.userId !== this.userId) throw new AccountChangedError();
  }

  get sharedFiles(): SharedFiles {
    return this.#dependencies.candidates.sharedFiles;
  }

  async upload(file: CloudSyncFile, itemId: string | null): Promise<CloudLibraryAsset> {
    const { filePath, role, mimeType } = file;
    try {
      return await this.cloud.uploadCloudLibraryAsset(filePath, { itemId, role, mimeType });
    } catch (error) {
      // The next run sends the record without it.
      if (hasErrorCode(error, 'ENOENT')) this.#dependencies.candidates.forgetFile(filePath);
      throw error;
    }
  }

  /** The record as it is now. */
  readCandidate(kind: CloudSyncKind, localId: string): Promise<PreparedCandidate | undefined> {
    return this.#dependencies.candidates.readCandidate(this.userId, kind, localId);
  }

  /** What the user has done since the record was read is no part of what was decided about it. The next run sees it. */
  assertUnchanged(candidate: PreparedCandidate): void {
    if (this.#dependencies.candidates.hasChangedSince(candidate)) {
      throw new Error('The record was changed during the sync.');
    }
  }

  /** When a canvas was deleted here. */
  findDeletion({ kind, localId }: PreparedCandidate): string | undefined {
    if (kind !== 'canvas_project') return undefined;
    return this.records.getCanvasProjectTombstone(this.userId, localId)?.deletedAt;
  }

  findEntity(kind: CloudSyncKind, localId: string): CloudSyncEntity | null {
    return this.records.getCloudSyncEntity(this.userId, kind, localId);
  }

  async storeEntity(entity: CloudSyncEntity): Promise<void> {
    await this.records.upsertCloudSyncEntity(entity);
    this.handled.add(entityKey(entity.kind, entity.localId));
  }

  /** Moves the record's item into the cloud's recycle bin. */
  async trash(entity: CloudSyncEntity, lastLocalUpdatedAt: string | undefined): Promise<void> {
    const trashed = await this.cloud.trashCloudLibraryItem(entity.cloudItemId);
    const { revision, updatedAt: lastCloudUpdatedAt } = trashed;
    const changes = { revision, lastCloudUpdatedAt, lastLocalUpdatedAt, error: undefined };
    await this.storeEntity({ ...entity, ...changes, status: 'deleted' });
  }
}

export class AccountChangedError extends Error {
  constructor() {
    super('Cloud library sync stopped because the active account changed.');
  }
}
