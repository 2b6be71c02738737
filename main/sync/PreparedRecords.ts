import { createHash } from 'node:crypto';
import { join } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import type { Row } from '../../shared/node/sqliteEngine.ts';
import type { CloudSyncKind } from '../../shared/records/library.ts';
import type { AppDatabase } from '../library/AppDatabase.ts';
import { mapGalleryRow } from '../library/createGalleryRecords.ts';
import type { KnownCandidate, PreparedCandidate } from './CloudSyncCandidates.ts';
import { isPlaceholder } from './filePlaceholders.ts';
import type { GalleryPlaces } from './GalleryPlaces.ts';
import { JournaledMap } from './JournaledMap.ts';
import type { LocalFiles } from './LocalFiles.ts';
import { listFileUses, type SharedFiles } from './SharedFiles.ts';
import type { RecordParts } from './recordParts.ts';
import { nameStates } from './SyncStates.ts';

const recordsAtOnce = 100;

/** Of a canvas, too much would have to be read to know it again. */
const sources = {
  history_job: `payload_json, deleted_at
    FROM product_jobs AS record LEFT JOIN product_job_trash ON job_id = id`,
  gallery_item: 'record.* FROM personal_gallery AS record',
};
type PreparedKind = keyof typeof sources;

export const isRemembered = (kind: CloudSyncKind): kind is PreparedKind => kind in sources;

interface StoredRecord {
  id: string;
  /** The same as long as neither the record nor one of its files changes. */
  state: string;
  deleted: boolean;
  /** The files that others may name too. */
  files: [use: 'work' | 'source', sha256: string, path: string, isMissing: boolean][];
  /** What both sides last agreed on. */
  agreedHash: string;
  agreedParts: string;
}

/**
 * What came of preparing records, for the next starts: to prepare ten years of work anew takes the processor a minute. It
 * only saves time: an entry counts as long as the record is what it was, and both sides still agree on that.
 */
export class PreparedRecords {
  readonly #database: AppDatabase;
  readonly #files: LocalFiles;
  readonly #galleryPlaces: GalleryPlaces;
  readonly #records: JournaledMap<[key: string, state: string, contentHash: string]>;

  constructor(userDataPath: string, database: AppDatabase, files: LocalFiles, galleryPlaces: GalleryPlaces) {
    this.#database = database;
    this.#files = files;
    this.#galleryPlaces = galleryPlaces;
    this.#records = new JournaledMap(join(userDataPath, 'prepared-jobs.jsonl'));
  }

  async save(): Promise<void> {
    await this.#records.save().catch(() => undefined);
  }

  /** Those of the records of which everything is known. Their files are shared with others at once. */
  async recall(
    userId: string,
    kind: PreparedKind,
    ids: string[],
    sharedFiles: SharedFiles,
  ): Promise<Map<string, KnownCandidate>> {
    await Promise.all([this.#records.load(), this.#files.load()]);
    const recalled = new Map<string, KnownCandidate>();
    for (let start = 0; start < ids.length; start += recordsAtOnce) {
      for (const record of this.#read(userId, kind, ids.slice(start, start + recordsAtOnce))) {
        const { id, deleted } = record;
        const [, state, contentHash] = this.#records.get(nameStates(userId, kind, id)) ?? [];
        if (record.state !== state || record.agreedHash !== contentHash) continue;
        const parts = JSON.parse(record.agreedParts) as RecordParts;
        for (const [use, sha256, path] of record.files) {
          if (sha256) sharedFiles.add(userId, use, sha256, path);
        }
        const change = this.#database.recordChanges.numberOf(kind, id);
        const place = this.#galleryPlaces.numberOf(id);
        const known = { kind, localId: id, deleted, isBusy: false, hasLostWorks: false, change, place } as const;
        recalled.set(id, { ...known, contentHash, parts });
      }
      await nextTurn(); // the page waits for answers
    }
    return recalled;
  }

  /** Right after the record was prepared, and only when nothing about it is open. */
  remember(userId: string, candidate: PreparedCandidate): void {
    const { kind, localId, contentHash, isBusy, hasLostWorks, unknownFiles } = candidate;
    if (!isRemembered(kind) || isBusy || hasLostWorks || unknownFiles.length > 0) return;
    for (const { id, state } of this.#read(userId, kind, [localId]))
      this.#records.set([nameStates(userId, kind, id), state, contentHash]);
  }

  #read(userId: string, kind: PreparedKind, ids: string[]): StoredRecord[] {
    return this.#database
      .rows(
        `SELECT id, agreed_hash, agreed_parts_json, ${sources[kind]}
         LEFT JOIN cloud_sync_entities AS link ON (link.user_id, kind, local_id) = (?2, '${kind}', id)
         WHERE id IN (SELECT value FROM json_each(?1)) AND +record.user_id = ?2`,
        [JSON.stringify(ids), userId],
      )
      .flatMap((row) => {
        try {
          return this.#describe(kind, row) ?? [];
        } catch {
          return []; // prepared by itself, a damaged record stops no other
        }
      });
  }

  /** Undefined for a job with results in the recycle bin, or with a file that must be looked into. */
  #describe(kind: PreparedKind, row: Row): StoredRecord | undefined {
    const { id, deleted_at: deletedAt = null, ...link } = row;
    const sortOrder = this.#galleryPlaces.numberOf(String(id));
    const text = kind === 'history_job' ? row.payload_json : JSON.stringify({ ...mapGalleryRow(row), sortOrder });
    const record = JSON.parse(String(text)) as object;
    const files = 'trashedResults' in record ? undefined : this.#listFiles(kind, record);
    if (!files) return undefined;
    const hash = createHash('sha256').update(JSON.stringify([text, deletedAt, files]));
    return {
      id: String(id),
      state: hash.digest('base64'),
      deleted: deletedAt !== null,
      files,
      agreedHash: String(link.agreed_hash),
      agreedParts: String(link.agreed_parts_json),
    };
  }

  #listFiles(kind: PreparedKind, record: object): StoredRecord['files'] | undefined {
    const files: StoredRecord['files'] = [];
    for (const [path, use] of listFileUses(kind, kind === 'history_job' ? { job: record } : { item: record })) {
      if (isPlaceholder(path)) continue;
      const file = this.#files.recognize(path);
      if (!file) return undefined;
      files.push([use, file.sha256, path, file.isMissing]);
    }
    return files;
  }
}
