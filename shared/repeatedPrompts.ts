import type { GenerationJob, ImageGenerationResult } from './records/generation.ts';

// Each result repeats the prompt of its job, the longest text there is. In the library, on its way to
// the page and there, one is enough.

export const omitRepeatedPrompts = (job: GenerationJob): GenerationJob =>
  mapResults(job, (result, prompt) => (result.promptUsed === prompt ? { ...result, promptUsed: undefined } : result));

export const restoreRepeatedPrompts = (job: GenerationJob): GenerationJob =>
  mapResults(job, (result, prompt) => (result.promptUsed === undefined ? { ...result, promptUsed: prompt } : result));

type SentResult = Omit<ImageGenerationResult, 'promptUsed'> & { promptUsed?: string | undefined };

function mapResults(
  job: GenerationJob,
  change: (result: SentResult, prompt: string | undefined) => SentResult,
): GenerationJob {
  if (job.mediaType === 'video') return job;
  const { results, trashedResults, promptSnapshots } = job;
  const changeResult = (result: ImageGenerationResult) =>
    change(result, promptSnapshots?.[result.presetId]) as ImageGenerationResult;
  return {
    ...job,
    results: results.map(changeResult),
    ...(trashedResults && {
      trashedResults: trashedResults.map((entry) => ({ ...entry, result: changeResult(entry.result) })),
    }),
  };
}
