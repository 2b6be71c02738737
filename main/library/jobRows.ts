import { basename, dirname } from 'node:path';
import type { GenerationJob } from '../../shared/records/generation.ts';
import { createDeletions } from './createDeletions.ts';
import type { LibraryStore } from './LibraryStore.ts';
import { normalizeStoredJob } from './normalizeStoredJob.ts';
import type { Row } from '../../shared/node/sqliteEngine.ts';

// Single steps on the rows of jobs. Their callers write the file.

export const readJob = (row: Row): GenerationJob =>
  normalizeStoredJob(JSON.parse(String(row.payload_json)) as GenerationJob);

export function findJob(store: LibraryStore, jobId: string, userId: string): GenerationJob | null {
  const [row] = store.rows('SELECT payload_json FROM product_jobs WHERE id = ? AND user_id = ?', [jobId, userId]);
  return row ? readJob(row) : null;
}

/** Nobody has made imported photos and their copies. Only as a source can they have a job. */
const importedFiles = /[\\/](source|derived)-images[\\/]/;

/**
 * The jobs that name a file, oldest first. Works lie in a folder called after their job, and those from other computers
 * in the cache: only for files elsewhere the text of all jobs is searched, which takes long after some years.
 */
export function listJobsNaming(store: LibraryStore, filePath: string, userId: string): GenerationJob[] {
  const find = (condition: string, value: string): GenerationJob[] =>
    store
      .rows(
        `SELECT payload_json FROM product_jobs
         WHERE ${condition} AND +user_id = ?1 AND instr(payload_json, ?3) AND json_valid(payload_json)
         ORDER BY +created_at`,
        [userId, value, JSON.stringify(filePath)],
      )
      .map(readJob);
  const steps: [condition: string, value: string][] = [
    ['id = ?2', basename(dirname(filePath))],
    [
      `id IN (SELECT local_id FROM cloud_asset_cache AS file JOIN cloud_sync_entities AS link
         ON link.user_id = file.user_id AND cloud_item_id = item_id WHERE file.user_id = ?1 AND local_path = ?2)`,
      filePath,
    ],
    importedFiles.test(filePath) ? ['user_id = ?1 AND source_image_path = ?2', filePath] : ['TRUE', ''],
  ];
  for (const step of steps) {
    const jobs = find(...step);
    if (jobs.length > 0) return jobs;
  }
  return [];
}

/** The job that has made a file. */
export const findMaker = (store: LibraryStore, filePath: string, userId: string): GenerationJob | undefined =>
  listJobsNaming(store, filePath, userId).find(({ results }) =>
    results.some((result) => ('videoPath' in result ? result.videoPath : result.imagePath) === filePath),
  );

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
  const removed = store.run('DELETE FROM product_jobs WHERE id = ? AND user_id = ?', [jobId, userId]);
  if (removed > 0) createDeletions(store).noteDeletion(userId, 'history_job', jobId);
}
