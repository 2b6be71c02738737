/*
 * Keeps one sync state per user and one link per local record, identified by user, kind and local
 * id. The state is created on demand: an update first makes sure that the row exists, then merges
 * the changes into it. A link holds the cloud item's id, revision and content hash, and can also
 * hold the parts that both sides last agreed on. Those parts are tied to the hash they were stored
 * with, so a link that moves on without new parts makes them unreadable rather than stale. Writing
 * methods await `store.persist()` before they resolve.
 */
import type { CloudAssetRef, CloudSyncEntity, CloudSyncKind } from '../../shared/records/library.ts';
import { optionalText, withoutAbsentFields } from './columnValues.ts';
import type { LibraryStore } from './LibraryStore.ts';
import { upsertRow } from './rowWrites.ts';
import type { Row } from '../../shared/node/sqliteEngine.ts';

/** How far a user's library and cloud library have been brought together. */
export interface CloudSyncState {
  userId: string;
  /** Local records from before this time take part only once they are linked. */
  startedAt: string;
  /** Position in the cloud library's change feed. */
  cursor?: string;
  lastSyncAt?: string;
  /**
   * A whole number of at least 0 when written here, because both statements that store it pass it
   * through `toByteCount`.
   */
  cacheLimitBytes: number;
}

export type CloudSyncLink = Pick<CloudSyncEntity, 'kind' | 'localId' | 'revision' | 'contentHash' | 'status'>;

/** A key with null clears the value. */
export interface CloudSyncStateChanges {
  /**
   * The start and the cache limit can't be cleared, only replaced; leaving them out keeps the
   * current values.
   */
  startedAt?: string;
  cursor?: string | null;
  lastSyncAt?: string | null;
  cacheLimitBytes?: number;
}

/**
 * 10 GiB, or 10,737,418,240 bytes. It applies only when a state is created without a limit of its
 * own.
 */
const DEFAULT_CACHE_BYTES = 10 * 1024 ** 3;

/** What ties local records to their items in the cloud library. */
export function createCloudSyncRecords(store: LibraryStore) {
  function getCloudSyncState(userId: string): CloudSyncState | null {
    const [row] = store.rows('SELECT * FROM cloud_sync_state WHERE user_id = ?', [userId]);
    return row ? mapCloudSyncStateRow(row) : null;
  }

  async function ensureCloudSyncState(
    userId: string,
    { startedAt, cacheLimitBytes = DEFAULT_CACHE_BYTES }: Partial<CloudSyncState> = {},
  ): Promise<CloudSyncState> {
    // An existing state wins, and the start and limit passed in are then ignored. No await lies
    // between this check and the INSERT, so overlapping calls in this process can't both find the
    // row absent.
    const existing = getCloudSyncState(userId);
    if (existing) return existing;
    store.run('INSERT INTO cloud_sync_state (user_id, started_at, cache_limit_bytes) VALUES (?, ?, ?)', [
      userId,
      startedAt ?? new Date().toISOString(),
      toByteCount(cacheLimitBytes),
    ]);
    await store.persist();
    // Read back so that the caller gets the state as the table holds it, with the limit already
    // rounded.
    const state = getCloudSyncState(userId);
    if (!state) throw new Error('Cloud sync state could not be initialized.');
    return state;
  }

  return {
    getCloudSyncState,
    ensureCloudSyncState,

    async updateCloudSyncState(userId: string, changes: CloudSyncStateChanges): Promise<CloudSyncState> {
      // Without a wait between reading and writing, changes made at the same time add up.
      const current = getCloudSyncState(userId) ?? (await ensureCloudSyncState(userId));
      const { cursor, lastSyncAt, cacheLimitBytes, startedAt } = current;
      // For the cursor and the last sync, undefined and null differ: with 'p7' stored, a change
      // without `cursor` keeps 'p7', while `cursor: null` clears it. A cache limit of 0 is kept,
      // since `??` replaces only null and undefined.
      const updated = withoutAbsentFields<CloudSyncState>({
        userId,
        startedAt: changes.startedAt ?? startedAt,
        cursor: changes.cursor === undefined ? cursor : (changes.cursor ?? undefined),
        lastSyncAt: changes.lastSyncAt === undefined ? lastSyncAt : (changes.lastSyncAt ?? undefined),
        cacheLimitBytes: toByteCount(changes.cacheLimitBytes ?? cacheLimitBytes),
      });
      store.run(
        'UPDATE cloud_sync_state SET started_at = ?, cursor = ?, last_sync_at = ?, cache_limit_bytes = ? WHERE user_id = ?',
        [updated.startedAt, updated.cursor, updated.lastSyncAt, updated.cacheLimitBytes, userId],
      );
      await store.persist();
      return updated;
    },

    // Null means that the record isn't linked. Canvas snapshots rely on this to tell a new canvas,
    // whose local versions are then sent along.
    getCloudSyncEntity(userId: string, kind: CloudSyncKind, localId: string): CloudSyncEntity | null {
      const [row] = store.rows('SELECT * FROM cloud_sync_entities WHERE user_id = ? AND kind = ? AND local_id = ?', [
        userId,
        kind,
        localId,
      ]);
      return row ? mapCloudSyncEntityRow(row) : null;
    },

    listCloudSyncEntities: (userId: string): CloudSyncEntity[] =>
      store.rows('SELECT * FROM cloud_sync_entities WHERE user_id = ?', [userId]).map(mapCloudSyncEntityRow),

    /** As the entities, but only what tells whether a record has changed: there can be many thousands. */
    listCloudSyncLinks: (userId: string): CloudSyncLink[] =>
      store
        .rows('SELECT kind, local_id, revision, content_hash, sync_status FROM cloud_sync_entities WHERE user_id = ?', [
          userId,
        ])
        .map((row) => ({
          kind: row.kind as CloudSyncKind,
          localId: String(row.local_id),
          revision: Number(row.revision),
          contentHash: String(row.content_hash),
          status: String(row.sync_status),
        })),

    /** What the record was when both sides last agreed. Undefined when nobody knows it any more. */
    getAgreedParts(userId: string, kind: CloudSyncKind, localId: string): unknown {
      // Parts stored with hash A are returned while content_hash is A. Once the link is upserted
      // with hash B and no parts, agreed_hash is still A and no row matches. A NULL agreed_hash
      // never equals anything in SQL, so links without parts give undefined as well.
      const [row] = store.rows(
        `SELECT agreed_parts_json FROM cloud_sync_entities
         WHERE user_id = ? AND kind = ? AND local_id = ? AND agreed_hash = content_hash`,
        [userId, kind, localId],
      );
      return row && (JSON.parse(String(row.agreed_parts_json)) as unknown);
    },

    /** `agreedParts` is what the content hash stands for. Without them the known ones hold as long as the hash does. */
    async upsertCloudSyncEntity(entity: CloudSyncEntity, agreedParts?: object): Promise<void> {
      // The hash and the parts are added together or not at all. Writing the new hash without its
      // parts would make older parts look current.
      const row = {
        user_id: entity.userId,
        kind: entity.kind,
        local_id: entity.localId,
        cloud_item_id: entity.cloudItemId,
        revision: entity.revision,
        content_hash: entity.contentHash,
        asset_refs_json: JSON.stringify(entity.assetRefs),
        sync_status: entity.status,
        last_local_updated_at: entity.lastLocalUpdatedAt,
        last_cloud_updated_at: entity.lastCloudUpdatedAt,
        error: entity.error,
        ...(agreedParts && { agreed_hash: entity.contentHash, agreed_parts_json: JSON.stringify(agreedParts) }),
      };
      upsertRow(store, 'cloud_sync_entities', row, { key: ['user_id', 'kind', 'local_id'] });
      await store.persist();
    },

    async deleteCloudSyncEntity(userId: string, kind: CloudSyncKind, localId: string): Promise<void> {
      // Removes the link together with its agreed parts, not the local record. A record created
      // before the sync's start then no longer takes part in the listings, which admit it only
      // through this table.
      store.run('DELETE FROM cloud_sync_entities WHERE user_id = ? AND kind = ? AND local_id = ?', [
        userId,
        kind,
        localId,
      ]);
      await store.persist();
    },
  };
}

export function mapCloudSyncStateRow(row: Row): CloudSyncState {
  return withoutAbsentFields({
    userId: String(row.user_id),
    startedAt: String(row.started_at),
    cursor: optionalText(row.cursor),
    lastSyncAt: optionalText(row.last_sync_at),
    cacheLimitBytes: Number(row.cache_limit_bytes),
  });
}

export function mapCloudSyncEntityRow(row: Row): CloudSyncEntity {
  // A NULL or empty asset_refs_json becomes an empty list, so `assetRefs` is present on each
  // entity. Other text must be valid JSON, or the mapping throws.
  return withoutAbsentFields({
    userId: String(row.user_id),
    kind: row.kind as CloudSyncKind,
    localId: String(row.local_id),
    cloudItemId: String(row.cloud_item_id),
    revision: Number(row.revision),
    contentHash: String(row.content_hash),
    assetRefs: JSON.parse(String(row.asset_refs_json || '[]')) as CloudAssetRef[],
    status: String(row.sync_status),
    lastLocalUpdatedAt: optionalText(row.last_local_updated_at),
    lastCloudUpdatedAt: optionalText(row.last_cloud_updated_at),
    error: optionalText(row.error),
  });
}

function toByteCount(value: number): number {
  // Rounds down and stops at 0: 1500.9 becomes 1500, and -5 becomes 0.
  return Math.max(0, Math.floor(value));
}
