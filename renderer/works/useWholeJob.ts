import { useEffect, useState } from 'react';
import type { GenerationJob, ImageGenerationJob } from '../../shared/records/generation.ts';
import { isImageJob, lacksPrompts } from './jobRecords.ts';

/** A job with the prompts that the page's list of jobs lacks; undefined until they have come. */
export function useWholeJob(job: ImageGenerationJob | undefined): ImageGenerationJob | undefined {
  const [found, setFound] = useState<ImageGenerationJob>();
  useEffect(() => {
    if (!lacksPrompts(job)) return undefined;
    let isWanted = true;
    const take = (answer: GenerationJob | null): void => {
      if (isWanted) setFound(answer && isImageJob(answer) ? answer : job); // one that is gone is shown as far as it is known
    };
    window.lensmora.getHistoryJob(job.id).then(take, () => take(null));
    return () => {
      isWanted = false;
    };
  }, [job]);
  if (!lacksPrompts(job)) return job;
  return found?.id === job.id ? found : undefined;
}
