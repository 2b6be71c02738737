import { expect, test } from 'vitest';
import { type GenerationWorkspaceSnapshot } from '../../../../renderer/page/generationWorkspaceSnapshot.ts';
import {
  parseGenerationWorkspace,
  serializeGenerationWorkspace,
  stripWorkspacePreviews,
} from '../../../../renderer/page/generationWorkspaceText.ts';

test.for([
  ['a draft', { status: 'draft' }, 'draft'],
  ['one that lacked credits', { status: 'draft', errorMessage: '积分余额不足', attempt: 1 }, 'draft'],
  [
    'a finished entry that was open for adjusting',
    { status: 'draft', completedAt: '2026', resultCount: 2 },
    'completed',
  ],
  ['a failed one', { status: 'draft', completedAt: '2026', resultCount: 0, errorMessage: '超时' }, 'failed'],
  ['one that the cloud was making', { status: 'draft', jobId: 'a' }, 'queued'],
  ['a running one', { status: 'running' }, 'failed'],
])('%s comes back so that nothing is ordered twice', ([, item, status]) => {
  const queue = [{ ...(item as object), snapshot: { sourceImage: null, referenceImages: [] } }];
  const text = JSON.stringify({ version: 1, savedAt: '', image: { queue }, video: { queue } });
  const { image, video } = parseGenerationWorkspace(text, String)!;
  expect([...image.queue, ...video.queue].map((entry) => entry.status)).toEqual([status, status]);
});

test('a workspace of which parts were written before has the same text as one written whole', () => {
  const text = JSON.stringify({
    version: 1,
    savedAt: '2026',
    image: {
      prompt: '杯子 "A"\n😀',
      sessionResults: [{ resultId: 'a', warnings: ['x'] }, { resultId: 'b' }],
      importedImages: [{ sourceImagePath: '/a.png', previewDataUrl: 'data:' }],
      activeJob: null,
      queue: [],
    },
    video: { enableAudio: false, durationSeconds: 5, queue: [] },
  });
  const first = parseGenerationWorkspace(text, String)!;
  const { image } = first;
  const next: GenerationWorkspaceSnapshot = {
    ...first,
    image: {
      ...image,
      prompt: '椅子',
      activeImagePath: undefined as never,
      sessionResults: [{ ...image.sessionResults[1]!, modelId: 'm' }, image.sessionResults[0]!],
    },
  };
  for (const snapshot of [first, next]) {
    expect(serializeGenerationWorkspace(snapshot)).toBe(JSON.stringify(stripWorkspacePreviews(snapshot)));
  }
});
