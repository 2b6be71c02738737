import { createHash } from 'node:crypto';
import { dirname, join } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import type { Row } from '../../shared/node/sqliteEngine.ts';
import type { GenerationJob } from '../../shared/records/generation.ts';
import { queueImageFolder } from '../files/canvasAssetNames.ts';
import type { AppDatabase } from '../library/AppDatabase.ts';
import type { KnownCandidate, PreparedCandidate } from './CloudSyncCandidates.ts';
import { isPlaceholder } from './filePlaceholders.ts';
import { JournaledMap } from './JournaledMap.ts';
import type { LocalFiles } from './LocalFiles.ts';
import { listFileUses, type SharedFiles } from './SharedFiles.ts';
import type { RecordParts } from './recordParts.ts';
import { nameStates } from './SyncStates.ts';

const kind = 'history_job';
const jobsAtOnce = 100;

interface StoredJob {
  id: string;
  /** The same as long as neither the job nor one of its files changes. */
  state: string;
  deleted: boolean;
  /** The files that others may name too. */
  files: [use: 'work' | 'source', sha256: string, path: string, isMissing: boolean][];
  /** What both sides last agreed on. */
  agreedHash: string;
  agreedParts: string;
}

/**
 * What came of preparing jobs, for the next starts: to prepare ten years of work anew takes the processor a minute. It only
 * saves time: an entry counts as long as the job is what it was, and both sides still agree on that.
 */
export class PreparedJobs {
  readonly #database: AppDatabase;
  readonly #files: LocalFiles;
  readonly #jobs: JournaledMap<[key: string, state: string, contentHash: string]>;

  constructor(database: AppDatabase, files: LocalFiles) {
    this.#database = database;
    this.#files = files;
    this.#jobs = new JournaledMap(join(dirname(database.dbPath), 'prepared-jobs.jsonl'));
  }

  async save(): Promise<void> {
    await this.#jobs.save().catch(() => undefined);
  }

  /** Those of the jobs of which everything is known. Their files are shared with other records at once. */
  async recall(userId: string, ids: string[], sharedFiles: SharedFiles): Promise<Map<string, KnownCandidate>> {
    await Promise.all([this.#jobs.load(), this.#files.load()]);
    const recalled = new Map<string, KnownCandidate>();
    for (let start = 0; start < ids.length; start += jobsAtOnce) {
      for (const job of this.#read(userId, ids.slice(start, start + jobsAtOnce))) {
        const { id, deleted } = job;
        const [, state, contentHash] = this.#jobs.get(nameStates(userId, kind, id)) ?? [];
        if (job.state !== state || job.agreedHash !== contentHash) continue;
        const parts = JSON.parse(job.agreedParts) as RecordParts;
        for (const [use, sha256, path] of job.files) {
          if (sha256 && !path.includes(queueImageFolder)) sharedFiles.add(userId, use, sha256, path);
        }
        const change = this.#database.recordChanges.numberOf(kind, id);
        const known = { kind, localId: id, deleted, isBusy: false, hasLostWorks: false, change } as const;
        recalled.set(id, { ...known, contentHash, parts });
      }
      await nextTurn(); // the page waits for answers
    }
    return recalled;
  }

  /** Right after the job was prepared, and only when nothing about it is open. */
  remember(userId: string, { localId, contentHash, isBusy, hasLostWorks, unknownFiles }: PreparedCandidate): void {
    if (isBusy || hasLostWorks || unknownFiles.length > 0) return;
    for (const { id, state } of this.#read(userId, [localId]))
      this.#jobs.set([nameStates(userId, kind, id), state, contentHash]);
  }

  #read(userId: string, ids: string[]): StoredJob[] {
    return this.#database
      .rows(
        `SELECT id, payload_json, deleted_at, agreed_hash, agreed_parts_json
         FROM product_jobs LEFT JOIN product_job_trash ON job_id = id
         LEFT JOIN cloud_sync_entities AS link ON (link.user_id, kind, local_id) = (?2, '${kind}', id)
         WHERE id IN (SELECT value FROM json_each(?1)) AND +product_jobs.user_id = ?2`,
        [JSON.stringify(ids), userId],
      )
      .flatMap((row) => {
        try {
          return this.#describe(row) ?? [];
        } catch {
          return []; // prepared by itself, a damaged job stops no other
        }
      });
  }

  /** Undefined for a job with results in the recycle bin, or with a file that must be looked into. */
  #describe({ id, payload_json: text, deleted_at: deletedAt, ...link }: Row): StoredJob | undefined {
    const job = JSON.parse(String(text)) as GenerationJob;
    const files = 'trashedResults' in job ? undefined : this.#listFiles(job);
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

  #listFiles(job: GenerationJob): StoredJob['files'] | undefined {
    const files: StoredJob['files'] = [];
    for (const [path, use] of listFileUses(kind, { job })) {
      if (isPlaceholder(path)) continue;
      const file = this.#files.recognize(path);
      if (!file) return undefined;
      files.push([use, file.sha256, path, file.isMissing]);
    }
    return files;
  }
}
