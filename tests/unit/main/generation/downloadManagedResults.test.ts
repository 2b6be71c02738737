import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import sharp from 'sharp';
import { expect, onTestFinished, test } from 'vitest';
import { adoptResultPlaces } from '../../../../main/generation/adoptResultPlaces.ts';
import { downloadManagedResults } from '../../../../main/generation/downloadManagedResults.ts';
import type { ImageGenerationJob } from '../../../../shared/records/generation.ts';

test('a paid picture stays when the job is stopped just as it has come in', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'tovira-results-'));
  onTestFinished(() => rm(folder, { recursive: true }));
  const request = { presetIds: ['scene'], aspectRatio: '1:1' };
  const job = { mediaType: 'image', request, results: [] } as unknown as ImageGenerationJob;
  const stored = structuredClone(job);
  const bytes = await sharp({ create: { width: 9, height: 9, channels: 3, background: 'teal' } })
    .png()
    .toBuffer();
  const artifacts = [{ id: 'made', presetId: 'scene', mimeType: 'image/png', sizeBytes: bytes.length }];
  await downloadManagedResults(job, { id: 'job', status: 'completed', artifacts } as never, {
    folder,
    fetchArtifact: async () => bytes,
    signal: new AbortController().signal,
    clock: {
      now: () => {
        queueMicrotask(() => adoptResultPlaces(job, stored));
        return 0;
      },
      delay: async () => {},
    },
  });
  expect(job.results).toMatchObject([{ dimensions: { width: 9, height: 9 } }]);
});
