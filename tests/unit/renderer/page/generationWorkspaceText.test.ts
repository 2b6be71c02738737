/*
 * Compares the text put together by the serializer with what JSON.stringify gives for the same
 * workspace without previews. Any difference in key order, escaping or left-out keys fails the
 * test.
 */
import { expect, test } from 'vitest';
import { type GenerationWorkspaceSnapshot } from '../../../../renderer/page/generationWorkspaceSnapshot.ts';
import {
  parseGenerationWorkspace,
  serializeGenerationWorkspace,
  stripWorkspacePreviews,
} from '../../../../renderer/page/generationWorkspaceText.ts';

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
  // Shares most of its objects with the first snapshot, but swaps the results and replaces one.
  // The undefined path must vanish from the text, as JSON.stringify drops such keys.
  const next: GenerationWorkspaceSnapshot = {
    ...first,
    image: {
      ...image,
      prompt: '椅子',
      activeImagePath: undefined as never,
      sessionResults: [{ ...image.sessionResults[1]!, modelId: 'm' }, image.sessionResults[0]!],
    },
  };
  // The order matters: the first snapshot is written before the one that shares its parts, so text
  // kept for those parts would be used here.
  for (const snapshot of [first, next]) {
    expect(serializeGenerationWorkspace(snapshot)).toBe(JSON.stringify(stripWorkspacePreviews(snapshot)));
  }
});
