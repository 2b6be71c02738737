import type { GenerationJob, TrashedGenerationJob } from '../../shared/records/generation.ts';
import { optionalText } from './columnValues.ts';
import { addTrashMark, deleteJob, findJob, readJob, removeTrashMark, updateJob } from './jobRows.ts';
import type { LibraryStore } from './LibraryStore.ts';
import { upsertRow } from './rowWrites.ts';
import { hasTrashedResults, isDamaged, isOpen, orderKey } from './schema.ts';
import type { Row } from '../../shared/node/sqliteEngine.ts';

const liveJobs = `FROM product_jobs
  WHERE user_id = ? AND id NOT IN (SELECT job_id FROM product_job_trash) ORDER BY created_at DESC`;

/** The generation history: every job with its results, and the recycle bin for whole jobs. */
export function createJobRecords(store: LibraryStore) {
  /** Oldest first. */
  const listStoredJobs = (userId: string): GenerationJob[] =>
    store.rows('SELECT payload_json FROM product_jobs WHERE user_id = ? ORDER BY created_at', [userId]).map(readJob);

  /**
   * Those whose ids a selection finds, oldest first. The plus signs keep the engine from the index by time, with which it
   * would go through all jobs.
   */
  const listChosenJobs = (selection: string, userId: string, ...values: string[]): GenerationJob[] =>
    store
      .rows(`SELECT payload_json FROM product_jobs WHERE id IN (${selection}) AND +user_id = ?1 ORDER BY +created_at`, [
        userId,
        ...values,
      ])
      .map(readJob);
  const openIds = `SELECT id FROM product_jobs WHERE user_id = ?1 AND ${isOpen}`;
  const listPendingJobs = (userId: string) => listChosenJobs(openIds, userId);

  const unreadableIds = new Set<string>();
  /** One unreadable job must not hide all others. It stays as it is. */
  function readIfPossible(row: Row): GenerationJob[] {
    try {
      return [readJob(row)];
    } catch (error) {
      const id = String(row.id);
      if (!unreadableIds.has(id)) console.warn(`[history] The work ${id} cannot be read and is not shown.`, error);
      unreadableIds.add(id);
      return [];
    }
  }

  return {
    async upsertJob(job: GenerationJob): Promise<void> {
      const row = {
        id: job.id,
        user_id: job.userId,
        provider_id: job.request.providerId,
        status: job.status,
        source_image_path: job.sourceImagePath,
        created_at: job.createdAt,
        updated_at: job.updatedAt,
        payload_json: JSON.stringify(job),
      };
      upsertRow(store, 'product_jobs', row, { key: ['id'], fixed: ['created_at'] });
      await store.persist();
    },

    /** False when the job is gone or another user's: whoever works on it stops then. */
    async updateJobForUser(job: GenerationJob, userId: string): Promise<boolean> {
      if (job.userId && job.userId !== userId) return false;
      if (!updateJob(store, { ...job, userId })) return false;
      await store.persist();
      return true;
    },

    getJobForUser: (jobId: string, userId: string): GenerationJob | null => findJob(store, jobId, userId),

    /** In the same order, with the recycle bin: null for a job that has gone or cannot be read. */
    findJobs(jobIds: string[], userId: string): (GenerationJob | null)[] {
      const rows = store.rows(
        'SELECT id, payload_json FROM product_jobs WHERE id IN (SELECT value FROM json_each(?)) AND +user_id = ?',
        [JSON.stringify(jobIds), userId],
      );
      const jobs = new Map(rows.map((row) => [row.id, readIfPossible(row)[0]]));
      return jobIds.map((id) => jobs.get(id) ?? null);
    },

    jobBelongsToUser: (jobId: string, userId: string): boolean =>
      store.rows('SELECT id FROM product_jobs WHERE id = ? AND user_id = ?', [jobId, userId]).length > 0,

    /** Whether anything was made of the picture. */
    hasJobFrom: (userId: string, sourceImagePath: string): boolean =>
      store.rows('SELECT id FROM product_jobs WHERE user_id = ? AND source_image_path = ? LIMIT 1', [
        userId,
        sourceImagePath,
      ]).length > 0,

    /**
     * Of all users, the pictures without which a work could not be ordered again: copies of a photo can be made anew, but
     * the works of older versions don't know it, and what has not come whole is ordered as it was.
     */
    listNeededSources: (): string[] =>
      store
        .rows(
          `SELECT DISTINCT source_image_path FROM product_jobs
           WHERE status <> 'completed' OR NOT instr(payload_json, '"sourceDerivative":')`,
        )
        .map((row) => String(row.source_image_path)),

    isNamedByOtherJob(userId: string, jobId: string, filePath: string): boolean {
      const named = JSON.stringify(filePath);
      const select = 'SELECT id FROM product_jobs WHERE user_id = ? AND id <> ? AND instr(payload_json, ?) LIMIT 1';
      return store.rows(select, [userId, jobId, named]).length > 0;
    },

    /** Jobs from before there were accounts go to the first user who looks at the history. */
    async claimUnownedJobs(userId: string): Promise<void> {
      store.run("UPDATE product_jobs SET user_id = ? WHERE user_id IS NULL OR user_id = ''", [userId]);
      await store.persist();
    },

    /** Newest first, without the recycle bin. */
    listJobs(userId: string, limit?: number): GenerationJob[] {
      return store
        .rows(`SELECT id, payload_json ${liveJobs} LIMIT ?`, [userId, toCount(limit) ?? -1])
        .flatMap(readIfPossible);
    },

    /** The ids of `listJobs`, without reading the jobs. */
    listJobIds: (userId: string): string[] => store.rows(`SELECT id ${liveJobs}`, [userId]).map(({ id }) => String(id)),

    /** Whether `listJobs` names it. */
    isListed: (jobId: string, userId: string): boolean =>
      store.rows(
        'SELECT 1 FROM product_jobs WHERE id = ?1 AND user_id = ?2 AND id NOT IN (SELECT job_id FROM product_job_trash)',
        [jobId, userId],
      ).length > 0,

    /** Jobs in the bin and jobs with results in it, newest deletion first. */
    listTrashedJobs(userId: string, limit?: number): TrashedGenerationJob[] {
      return store
        .rows(
          `SELECT id, payload_json, deleted_at FROM product_jobs LEFT JOIN product_job_trash ON job_id = id
           WHERE id IN (
             SELECT job_id FROM product_job_trash
             UNION SELECT id FROM product_jobs WHERE user_id = ?1 AND ${hasTrashedResults}
           ) AND +user_id = ?1
           ORDER BY coalesce(deleted_at, updated_at) DESC`,
          [userId],
        )
        .flatMap((row) =>
          readIfPossible(row).flatMap((job) => {
            const trashedAt = latestResultTrashDate(job) ?? optionalText(row.deleted_at);
            return trashedAt ? { trashedAt, job: { ...job, wholeJobTrashed: row.deleted_at !== null } } : [];
          }),
        )
        .toSorted((a, b) => compareTexts(b.trashedAt, a.trashedAt))
        .slice(0, toCount(limit))
        .map(({ job }) => job);
    },

    /** Newest first, with the recycle bin. */
    listAllStoredJobs: (userId: string): GenerationJob[] => listStoredJobs(userId).toReversed(),

    /** Newest first, with the recycle bin. Much faster than reading all. */
    listJobsByIdempotencyKeys: (userId: string, keys: string[]): GenerationJob[] =>
      listChosenJobs(
        `SELECT id FROM product_jobs WHERE user_id = ?1 AND ${orderKey} IN (SELECT value FROM json_each(?2))`,
        userId,
        JSON.stringify(keys),
      ).toReversed(),

    listPendingImageJobs: (userId: string) => listPendingJobs(userId).filter((job) => job.mediaType === 'image'),
    listPendingVideoJobs: (userId: string) => listPendingJobs(userId).filter((job) => job.mediaType === 'video'),

    /**
     * Oldest first, finished and trashed ones too: a key once used never starts a second paid job. With a key, only the
     * unfinished ones, those that were ordered under it, and damaged ones that name it. The first versions stored no key:
     * then the job's id stands for it.
     */
    listImageJobsForDedup: (userId: string, key = '') =>
      (key.trim()
        ? listChosenJobs(
            `SELECT ?2
             UNION ${openIds}
             UNION SELECT id FROM product_jobs WHERE user_id = ?1 AND ${orderKey} = ?2
             UNION SELECT id FROM product_jobs WHERE user_id = ?1 AND ${isDamaged} AND instr(payload_json, ?2)`,
            userId,
            key.trim(),
          )
        : listStoredJobs(userId)
      ).filter((job) => job.mediaType === 'image'),

    hasUnsettledJobForIdempotencyKeys(userId: string, keys: ReadonlySet<string>): boolean {
      if (keys.size === 0) return false;
      return listPendingJobs(userId).some(({ request }) => {
        const key = request.idempotencyKey?.trim();
        return key !== undefined && key !== '' && keys.has(key);
      });
    },

    async trashJob(jobId: string, userId: string): Promise<void> {
      addTrashMark(store, jobId, userId);
      await store.persist();
    },

    async restoreJob(jobId: string, userId: string): Promise<void> {
      removeTrashMark(store, jobId, userId);
      await store.persist();
    },

    /** For one that was never placed: no other computer can know of it. */
    async forgetJob(jobId: string, userId: string): Promise<void> {
      store.run('DELETE FROM product_jobs WHERE id = ? AND user_id = ?', [jobId, userId]);
      await store.persist();
    },

    async deleteJobForever(jobId: string, userId: string): Promise<void> {
      deleteJob(store, jobId, userId);
      await store.persist();
    },
  };
}

/** When the newest of the job's results in the recycle bin went there. */
export function latestResultTrashDate(job: GenerationJob): string | undefined {
  if (job.mediaType === 'video') return undefined;
  return job.trashedResults
    ?.map(({ deletedAt }) => deletedAt)
    .toSorted(compareTexts)
    .at(-1);
}

/** A whole number of 1 or more; anything else sets no limit. */
function toCount(limit = 0): number | undefined {
  return limit >= 1 ? Math.floor(limit) : undefined;
}

function compareTexts(a: string, b: string): number {
  if (a === b) return 0;
  return a < b ? -1 : 1;
}
