import type {
  GenerationJob,
  ImageGenerationJob,
  ImageGenerationResult,
  ImageJobWithoutPrompts,
} from '../../shared/records/generation.ts';

// What models are told is the longest text there is, and each result repeats that of its job.

/** For the library's file. */
export const omitRepeatedPrompts = (job: GenerationJob): GenerationJob =>
  job.mediaType === 'video'
    ? job
    : mapResults(job, (result, prompt) =>
        result.promptUsed === prompt ? { ...result, promptUsed: undefined } : result,
      );

export const restoreRepeatedPrompts = (job: GenerationJob): GenerationJob =>
  job.mediaType === 'video'
    ? job
    : mapResults(job, (result, prompt) =>
        result.promptUsed === undefined ? { ...result, promptUsed: prompt } : result,
      );

/** For lists, which show none. */
export function omitPrompts(job: GenerationJob): GenerationJob | ImageJobWithoutPrompts {
  if (job.mediaType === 'video') return job;
  const { promptSnapshots: _, ...listed } = mapResults(job, (result) => ({ ...result, promptUsed: '' }));
  return { ...listed, arePromptsOmitted: true };
}

type SentResult = Omit<ImageGenerationResult, 'promptUsed'> & { promptUsed?: string | undefined };

function mapResults(
  job: ImageGenerationJob,
  change: (result: SentResult, prompt: string | undefined) => SentResult,
): ImageGenerationJob {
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
