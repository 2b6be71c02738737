import type { GenerationJob } from '../../shared/records/generation.ts';
import { resolveComparablePath } from '../../shared/node/resolveComparablePath.ts';

export interface JobResultFile {
  filePath: string;
  mediaType: 'image' | 'video';
}

/** Every file that a job made, each once; those of results in the recycle bin too. */
export function collectJobResultFiles(job: GenerationJob): JobResultFile[] {
  const isVideo = job.mediaType === 'video'; // jobs from before there were videos don't say what they are
  const paths = isVideo
    ? job.results.map(({ videoPath }) => videoPath)
    : [...job.results, ...(job.trashedResults ?? []).map(({ result }) => result)].map(({ imagePath }) => imagePath);
  const files = new Map<string, JobResultFile>();
  for (const filePath of paths.filter(Boolean)) {
    const file = resolveComparablePath(filePath);
    if (!files.has(file)) files.set(file, { filePath, mediaType: isVideo ? 'video' : 'image' });
  }
  return [...files.values()];
}
