import type { GenerationJob } from '../../shared/records/generation.ts';

/**
 * While a job goes on, the user can throw away what an earlier attempt has brought, or take it back. Where that is now
 * only the record knows; the job adds what is new. True when the job lies in the bin only for want of results, and has
 * some again.
 */
export function adoptResultPlaces(job: GenerationJob, stored: GenerationJob | undefined): boolean {
  if (job.mediaType !== 'image' || stored?.mediaType !== 'image') return false;
  const { results, trashedResults = [] } = stored;
  const knownIds = new Set([...results, ...trashedResults].map(({ resultId }) => resultId));
  job.results = [...results, ...job.results.filter(({ resultId }) => !knownIds.has(resultId))];
  const comesOut = job.results.length > 0 && trashedResults.some(({ autoTrashedJob }) => autoTrashedJob);
  const entries = comesOut ? trashedResults.map((entry) => ({ ...entry, autoTrashedJob: undefined })) : trashedResults;
  if (entries.length > 0) job.trashedResults = entries;
  else delete job.trashedResults;
  return comesOut;
}
