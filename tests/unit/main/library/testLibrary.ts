/*
 * Gives the library tests a database without a file, temporary folders and ready-made job records.
 * The records belong to the user ann and share one set of defaults, with casts where a test needs
 * no complete record.
 */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { onTestFinished } from 'vitest';
import type { ImageGenerationJob, VideoGenerationJob } from '../../../../shared/records/generation.ts';
import { AppDatabase } from '../../../../main/library/AppDatabase.ts';

/** A library without a file, which tells how often it would have written it. */
class MemoryLibrary extends AppDatabase {
  writeCount = 0;

  /**
   * Counts the write instead of making it. The export is kept although its bytes are dropped, so
   * code that holds on to something across a write meets a reopened database here too.
   */
  override persistSnapshot(): Promise<void> {
    this.writeCount += 1;
    this.requireDb().export(); // This opens the database anew.
    return Promise.resolve();
  }
}

export async function openMemoryLibrary(): Promise<MemoryLibrary> {
  const database = new MemoryLibrary('/nowhere');
  await database.init();
  // Drops whatever init has counted, so each test starts at zero.
  database.writeCount = 0;
  return database;
}

/** An empty folder that goes away with the test. */
export async function createTestFolder(): Promise<string> {
  const folder = await mkdtemp(join(tmpdir(), 'library-'));
  // Vitest accepts this call only while a test runs, so the folder cannot be created at the top of
  // a module.
  onTestFinished(() => rm(folder, { recursive: true }));
  return folder;
}

/**
 * The changes are spread last and replace whole fields. A changed request has to bring its other
 * fields along, which is why callers spread the default one first.
 */
export function createImageJob(id: string, changes: Partial<ImageGenerationJob> = {}): ImageGenerationJob {
  return {
    id,
    userId: 'ann',
    mediaType: 'image',
    request: { providerId: 'cloud', modelId: 'gpt-image-2', idempotencyKey: `key-${id}` } as never,
    sourceImagePath: '/photos/cup.png',
    status: 'completed',
    results: [],
    errors: [],
    createdAt: '2025-03-01T08:00:00.000Z',
    updatedAt: '2025-03-01T08:00:00.000Z',
    ...changes,
  };
}

/**
 * Each ID also gives the file name: "A" becomes /works/A.png, the path that the deletion tests
 * pass in.
 */
export function createImageResults(...ids: string[]): ImageGenerationJob['results'] {
  return ids.map((resultId) => ({ resultId, imagePath: `/works/${resultId}.png` }) as never);
}

export function createVideoJob(id: string, videoPaths: string[]): VideoGenerationJob {
  // The request is taken out because its type differs between images and videos; the image results
  // in the rest are replaced below.
  const { request, ...job } = createImageJob(id);
  return {
    ...job,
    mediaType: 'video',
    request: request as never,
    results: videoPaths.map((videoPath) => ({ videoPath }) as never),
  };
}
