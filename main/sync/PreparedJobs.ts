import { createHash } from 'node:crypto';
import { dirname, join } from 'node:path';
import type { GenerationJob } from '../../shared/records/generation.ts';
import type { AppDatabase } from '../library/AppDatabase.ts';
import type { KnownCandidate, PreparedCandidate } from './CloudSyncCandidates.ts';
import { entityKey } from './cloudPayloads.ts';
import { isPlaceholder } from './filePlaceholders.ts';
import { JournaledMap } from './JournaledMap.ts';
import type { LocalFiles } from './LocalFiles.ts';
import { listFileUses, type SharedFiles } from './SharedFiles.ts';
import type { SyncStates } from './SyncStates.ts';

interface StoredJob {
  /** The same as long as neither the job nor one of its files changes. */
  state: string;
  deleted: boolean;
  /** The files that others may name too. */
  files: [use: 'work' | 'source', sha256: string, path: string][];
}

/**
 * What came of preparing jobs, for the next starts: to prepare ten years of work anew takes the processor a minute. It only
 * saves time: an entry counts as long as the job is what it was, and both sides still agree on that.
 */
export class PreparedJobs {
  readonly #database: AppDatabase;
  readonly #files: LocalFiles;
  readonly #states: SyncStates;
  readonly #jobs: JournaledMap<[key: string, state: string, contentHash: string]>;

  constructor(database: AppDatabase, files: LocalFiles, states: SyncStates) {
    this.#database = database;
    this.#files = files;
    this.#states = states;
    this.#jobs = new JournaledMap(join(dirname(database.dbPath), 'prepared-jobs.jsonl'));
  }

  async load(): Promise<void> {
    await Promise.all([this.#jobs.load(), this.#files.load()]);
  }

  async save(): Promise<void> {
    await this.#jobs.save().catch(() => undefined);
  }

  recall(
    userId: string,
    id: string,
    sharedFiles: SharedFiles,
  ): Pick<KnownCandidate, 'deleted' | 'contentHash' | 'parts'> | undefined {
    const key = keyOf(userId, id);
    const [, state, contentHash = ''] = this.#jobs.get(key) ?? [];
    const parts = state && this.#states.findAgreed(key, contentHash);
    const job = parts && this.#read(userId, id);
    if (!job || job.state !== state) return undefined;
    for (const [use, sha256, path] of job.files) sharedFiles.add(userId, use, sha256, path);
    return { deleted: job.deleted, contentHash, parts };
  }

  /** Right after the job was prepared, and only when nothing about it is open. */
  remember(userId: string, { localId, contentHash, isBusy, hasLostWorks, unknownFiles }: PreparedCandidate): void {
    const job = isBusy || hasLostWorks || unknownFiles.length > 0 ? undefined : this.#read(userId, localId);
    if (job) this.#jobs.set([keyOf(userId, localId), job.state, contentHash]);
  }

  /** Undefined for a job with a file that must be looked into, or with results in the recycle bin. */
  #read(userId: string, id: string): StoredJob | undefined {
    const [row] = this.#database.rows(
      `SELECT payload_json, deleted_at FROM product_jobs LEFT JOIN product_job_trash ON job_id = id
       WHERE id = ? AND user_id = ?`,
      [id, userId],
    );
    if (!row) return undefined;
    const text = String(row.payload_json);
    const job = JSON.parse(text) as GenerationJob;
    if ('trashedResults' in job) return undefined;
    const deleted = row.deleted_at !== null;
    const hash = createHash('sha256').update(`${deleted} ${text}`);
    const files: StoredJob['files'] = [];
    for (const [path, use] of listFileUses('history_job', { job })) {
      if (isPlaceholder(path)) continue;
      const file = this.#files.recognize(path);
      if (!file) return undefined;
      hash.update(` ${file.sha256} ${file.isLost}`);
      files.push([use, file.sha256, path]);
    }
    return { state: hash.digest('base64'), deleted, files };
  }
}

const keyOf = (userId: string, id: string): string => `${userId} ${entityKey('history_job', id)}`;
