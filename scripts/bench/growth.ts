// What costs more after ten years than after one, though its work is the same: 32,000 works against 3,200.
import { randomUUID } from 'node:crypto';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { AppDatabase } from '../../main/library/AppDatabase.ts';
import type { ImageGenerationJob } from '../../shared/records/generation.ts';
import { compareTimes, measureTime, type Measurement } from './compareTimes.ts';

const fewWorks = 3200;

export async function measure(): Promise<Measurement[]> {
  const folder = await mkdtemp(join(tmpdir(), 'growth-bench-'));
  try {
    const small = await createLibrary(join(folder, 'small'), fewWorks);
    const large = await createLibrary(join(folder, 'large'), 10 * fewWorks);
    const tasks: [name: string, task: (database: AppDatabase) => unknown][] = [
      ['What an order looks up', lookUpOrder],
      ['A work into the gallery', (database) => database.unsaved.addGalleryItem('user', galleryRequest())],
      ['What lies in the bin', (database) => database.listTrashedJobs('user')],
      ['What a return to the window looks for', (database) => database.listPendingImageJobs('user')],
    ];
    const measurements: Measurement[] = [];
    for (const [name, task] of tasks) {
      const base = await measureTime(() => task(small));
      measurements.push(compareTimes(name, await measureTime(() => task(large)), base, 'a tenth of the library'));
    }
    return measurements;
  } finally {
    await rm(folder, { recursive: true });
  }
}

function lookUpOrder(database: AppDatabase): void {
  database.listImageJobsForDedup('user', randomUUID());
  database.findPictureName('user', '/source-images/cup.png');
}

let shownWorks = 0;

function galleryRequest() {
  shownWorks += 1;
  return { imagePath: `/generated-images/job-${shownWorks}/white.png`, title: '', mediaType: 'image' } as const;
}

async function createLibrary(folder: string, workCount: number): Promise<AppDatabase> {
  const database = new AppDatabase(folder);
  await database.init();
  await Promise.all(Array.from({ length: workCount }, (_, id) => database.upsertJob(createJob(id))));
  return database;
}

/** As large as most are: the prompts of four templates. */
function createJob(id: number): ImageGenerationJob {
  const time = new Date(id * 1e7).toISOString();
  const prompts = ['white', 'scene', 'model', 'detail'].map((preset) => [preset, preset.repeat(300)]);
  return {
    id: `job-${id}`,
    userId: 'user',
    mediaType: 'image',
    request: { providerId: 'cloud', idempotencyKey: randomUUID() } as never,
    sourceImagePath: `/source-images/${id % 500}.png`,
    status: 'completed',
    results: prompts.map(([presetId, promptUsed]) => ({
      resultId: randomUUID(),
      presetId: presetId!,
      providerId: 'cloud',
      modelId: 'model',
      imagePath: `/generated-images/job-${id}/${presetId}.png`,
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
