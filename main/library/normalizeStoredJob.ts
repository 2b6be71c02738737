import { createHash } from 'node:crypto';
import type { GenerationJob, ImageGenerationResult } from '../../shared/records/generation.ts';

/** A job as its readers expect it: image jobs say so, and each of their results has an id of its own. */
export function normalizeStoredJob(job: GenerationJob): GenerationJob {
  if (job.mediaType === 'video') return job;
  const { trashedResults = [], ...activeJob } = job;
  const usedIds = new Set<string>();
  const nextNumbers = new Map<string, number>();
  const claimId = (result: ImageGenerationResult, ...ids: (string | undefined)[]): string => {
    const id = ids.map((candidate) => candidate?.trim()).find(Boolean) ?? stableResultId(job.id, result);
    let freeId = id;
    let number = nextNumbers.get(id) ?? 2;
    for (; usedIds.has(freeId); number += 1) freeId = `${id}-${number}`;
    nextNumbers.set(id, number);
    usedIds.add(freeId);
    return freeId;
  };
  const results = job.results.map((result) => ({ ...result, resultId: claimId(result, result.resultId) }));
  const trashed = trashedResults.map((entry) => {
    const resultId = claimId(entry.result, entry.resultId, entry.result.resultId);
    return { ...entry, resultId, result: { ...entry.result, resultId } };
  });
  return { ...activeJob, mediaType: 'image', results, ...(trashed.length > 0 && { trashedResults: trashed }) };
}

/** The same id on every read, for results from before they had ids. */
export function stableResultId(jobId: string, result: Partial<ImageGenerationResult>): string {
  const { imagePath, createdAt, presetId, providerId, modelId } = result;
  const identity = [jobId, imagePath, createdAt, presetId, providerId, modelId].join('\0');
  return `legacy-${createHash('sha256').update(identity).digest('hex').slice(0, 32)}`;
}
