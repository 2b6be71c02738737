/*
 * Fills a folder with a library of finished image jobs and canvas projects, all owned by one user,
 * so that benches can open something large. Job ids, times and paths follow from a running number,
 * so two libraries of the same size differ only in their random UUIDs. Jobs are stored at once,
 * projects one after another, and a last persist ends the work. The caller gets nothing back and
 * opens the folder with a database of its own.
 */
import { randomUUID } from 'node:crypto';
import { mkdir } from 'node:fs/promises';
import { AppDatabase } from '../../main/library/AppDatabase.ts';
import type { ImageGenerationJob } from '../../shared/records/generation.ts';
import type { WorkflowNode } from '../../shared/records/workflow.ts';

/**
 * What a shop has made after years, with a workflow for every hundred works, and before there was a sync. All works show
 * the picture; without one, theirs are missing.
 */
export async function createGrownLibrary(
  folder: string,
  userId: string,
  workCount: number,
  picture?: string,
): Promise<void> {
  await mkdir(folder, { recursive: true });
  const database = new AppDatabase(folder);
  await database.init();
  await Promise.all(Array.from({ length: workCount }, (_, id) => database.upsertJob(createJob(id, userId, picture))));
  // The bound may be a fraction: 3,200 works give 32 projects, 250 works give 3, as 2 is still
  // below 2.5.
  for (let count = 0; count < workCount / 100; count += 1) {
    await database.unsaved.saveCanvasProject(userId, {
      canvasKind: 'infinite',
      title: `workflow-${count}`,
      width: 1000,
      height: 1000,
      background: '',
      nodes: [],
      workflowNodes: Array.from({ length: 50 }, (_, id) => createNode(`node-${count}-${id}`)),
    });
  }
  await database.persist();
}

/**
 * A prompt is 500 characters long, so the 50 nodes of a project hold 25,000.
 */
const createNode = (id: string): WorkflowNode =>
  ({ id, kind: 'prompt', title: id, x: 0, y: 0, status: 'idle', prompt: 'scene'.repeat(100) }) as never;

/** As large as most are: the prompts of four templates. */
function createJob(id: number, userId: string, picture?: string): ImageGenerationJob {
  // Jobs lie 10,000 seconds apart, counted from 1970: 3,200 of them span about 370 days, 32,000
  // about ten years.
  const time = new Date(id * 1e7).toISOString();
  // Three prompts have 1,500 characters and 'detail' has 1,800. A job holds these 6,300 twice, in
  // its results and in its snapshots.
  const prompts = ['white', 'scene', 'model', 'detail'].map((preset) => [preset, preset.repeat(300)]);
  return {
    id: `job-${id}`,
    userId,
    mediaType: 'image',
    request: { providerId: 'cloud', idempotencyKey: randomUUID() } as never,
    sourceImagePath: `/source-images/${id % 500}.png`,
    status: 'completed',
    results: prompts.map(([presetId, promptUsed]) => ({
      resultId: randomUUID(),
      presetId: presetId!,
      providerId: 'cloud',
      modelId: 'model',
      imagePath: picture ?? `/generated-images/job-${id}/${presetId}.png`,
      promptUsed: promptUsed!,
      dimensions: { width: 1024, height: 1024 },
      warnings: [],
      createdAt: time,
    })),
    errors: [],
    promptSnapshots: Object.fromEntries(prompts) as Record<string, string>,
    createdAt: time,
    updatedAt: time,
  };
}
