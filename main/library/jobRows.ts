import type { GenerationJob } from '../../shared/records/generation.ts';
import type { LibraryStore } from './LibraryStore.ts';
import { normalizeStoredJob } from './normalizeStoredJob.ts';
import type { Row } from '../../shared/node/sqliteEngine.ts';

// Single steps on the rows of jobs. Their callers write the file.

export function readJob(row: Row): GenerationJob {
  return normalizeStoredJob(JSON.parse(String(row.payload_json)) as GenerationJob);
}

export function findJob(store: LibraryStore, jobId: string, userId: string): GenerationJob | null {
  const [row] = store.rows('SELECT payload_json FROM product_jobs WHERE id = ? AND user_id = ?', [jobId, userId]);
  return row ? readJob(row) : null;
}

/** The job that has made a file. */
export function findMaker(store: LibraryStore, filePath: string, userId: string): GenerationJob | undefined {
  const select = 'SELECT payload_json FROM product_jobs WHERE user_id = ? AND instr(payload_json, ?)';
  return store
    .rows(`${select} AND json_valid(payload_json)`, [userId, JSON.stringify(filePath)])
    .map(readJob)
    .find(({ results }) =>
      results.some((result) => ('videoPath' in result ? result.videoPath : result.imagePath) === filePath),
    );
}

/** False when its user has no such job any more. */
export function updateJob(store: LibraryStore, job: GenerationJob): boolean {
  const { id, userId, request, status, sourceImagePath, updatedAt } = job;
  const changed = store.run(
    `UPDATE product_jobs SET provider_id = ?, status = ?, source_image_path = ?, updated_at = ?, payload_json = ?
     WHERE id = ? AND user_id = ?`,
    [request.providerId, status, sourceImagePath, updatedAt, JSON.stringify(job), id, userId],
  );
  return changed > 0;
}

export function addTrashMark(store: LibraryStore, jobId: string, userId: string): void {
  store.run(
    `INSERT INTO product_job_trash (job_id, deleted_at)
     SELECT id, ? FROM product_jobs WHERE id = ? AND user_id = ?
     ON CONFLICT (job_id) DO UPDATE SET deleted_at = excluded.deleted_at`,
    [new Date().toISOString(), jobId, userId],
  );
}

export function removeTrashMark(store: LibraryStore, jobId: string, userId: string): void {
  store.run(
    'DELETE FROM product_job_trash WHERE job_id IN (SELECT id FROM product_jobs WHERE id = ? AND user_id = ?)',
    [jobId, userId],
  );
}

export function deleteJob(store: LibraryStore, jobId: string, userId: string): void {
  removeTrashMark(store, jobId, userId);
  store.run('DELETE FROM product_jobs WHERE id = ? AND user_id = ?', [jobId, userId]);
}
