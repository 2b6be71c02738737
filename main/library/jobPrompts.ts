import type { GenerationJob, ImageGenerationResult, ImageJobWithoutPrompts } from '../../shared/records/generation.ts';

/** For lists, which show none. What models are told is the longest text there is. */
export function omitPrompts(job: GenerationJob): GenerationJob | ImageJobWithoutPrompts {
  if (job.mediaType === 'video') return job;
  const { promptSnapshots: _, results, trashedResults, ...listed } = job;
  const omit = (result: ImageGenerationResult) => ({ ...result, promptUsed: '' });
  return {
    ...listed,
    results: results.map(omit),
    ...(trashedResults && {
      trashedResults: trashedResults.map((entry) => ({ ...entry, result: omit(entry.result) })),
    }),
    arePromptsOmitted: true,
  };
}
