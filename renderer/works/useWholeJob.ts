import { useEffect, useState } from 'react';
import type { GenerationJob, ImageGenerationJob } from '../../shared/records/generation.ts';
import { isImageJob, lacksPrompts } from './jobRecords.ts';

/** A job with the prompts that the page's list of jobs lacks; undefined until they have come. */
export function useWholeJob(job: ImageGenerationJob | undefined): ImageGenerationJob | undefined {
  const [found, setFound] = useState<ImageGenerationJob>();
  useEffect(() => {
    if (!lacksPrompts(job)) return undefined;
    let isWanted = true;
    const take = (jobs: GenerationJob[]): void => {
      const whole = jobs.find(({ id }) => id === job.id);
      if (isWanted) setFound(whole && isImageJob(whole) ? whole : job); // one that is gone is shown as far as it is known
    };
    window.lensmora.listHistory({ jobId: job.id }).then(take, () => take([]));
    return () => {
      isWanted = false;
    };
  }, [job]);
  if (!lacksPrompts(job)) return job;
  return found?.id === job.id ? found : undefined;
}
