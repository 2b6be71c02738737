/*
 * Checks that finished pictures reach the job's results when something disturbs the download. The
 * cloud is replaced by a fetchArtifact that returns one small PNG, and the clock by one that never
 * waits. One test changes the job in the middle of the work; the other mixes usable and unusable
 * artifacts.
 */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import sharp from 'sharp';
import { expect, onTestFinished, test } from 'vitest';
import { adoptResultPlaces } from '../../../../main/generation/adoptResultPlaces.ts';
import { downloadManagedResults } from '../../../../main/generation/downloadManagedResults.ts';
import type { ImageGenerationJob } from '../../../../shared/records/generation.ts';

/**
 * This has to be a real picture, because its width and height are read for the result.
 */
const picture = await sharp({ create: { width: 9, height: 9, channels: 3, background: 'teal' } })
  .png()
  .toBuffer();

test('a paid picture stays when the job is stopped just as it has come in', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'tovira-results-'));
  onTestFinished(() => rm(folder, { recursive: true }));
  const request = { presetIds: ['scene'], aspectRatio: '1:1' };
  const job = { mediaType: 'image', request, results: [] } as unknown as ImageGenerationJob;
  // The copy keeps the empty results from before the download, as a stored job would.
  const stored = structuredClone(job);
  const artifacts = [{ id: 'made', presetId: 'scene', mimeType: 'image/png', sizeBytes: picture.length }];
  await downloadManagedResults(job, { id: 'job', status: 'completed', artifacts } as never, {
    folder,
    fetchArtifact: async () => picture,
    signal: new AbortController().signal,
    clock: {
      // Each look at the clock queues a merge of the older stored job into the running one, which
      // happens as soon as the current step yields. A result that is added across such a gap must
      // not get lost.
      now: () => {
        queueMicrotask(() => adoptResultPlaces(job, stored));
        return 0;
      },
      delay: async () => {},
    },
  });
  expect(job.results).toMatchObject([{ dimensions: { width: 9, height: 9 } }]);
});

test('a picture that can not be had keeps none of the others from its owner', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'tovira-results-'));
  onTestFinished(() => rm(folder, { recursive: true }));
  const job = { request: { presetIds: ['scene'] }, results: [] } as unknown as ImageGenerationJob;
  // The sizes -1 and 7 do not match the picture. A size of 0 is accepted although the picture has
  // bytes. The good one comes last, so it is reached only if the failures before it do not end the
  // loop.
  const sizes: Record<string, number> = { odd: -1, spoilt: 7, good: 0 };
  const artifacts = Object.entries(sizes).map(([id, sizeBytes]) => ({ id, mimeType: 'image/png', sizeBytes }));
  const fetching = downloadManagedResults(job, { id: 'job', status: 'completed', artifacts } as never, {
    folder,
    fallbackPresetId: 'scene',
    fetchArtifact: async () => picture,
    signal: new AbortController().signal,
    clock: { now: () => 0, delay: async () => {} },
  });
  // What may still come keeps the job open.
  await expect(fetching).rejects.toThrow('大小与云端产物不一致，请稍后重试');
  // The call rejects, yet the good picture is already in the job.
  expect(job.results).toHaveLength(1);
});
