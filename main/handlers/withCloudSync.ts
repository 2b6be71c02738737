import type { CloudWork } from '../CloudWork.ts';

/** Lets the cloud library hear of a change, once it is made and before the page knows. */
export async function withCloudSync<Answer>(
  cloudWork: Pick<CloudWork, 'queueCloudLibrarySync'>,
  change: Promise<Answer>,
): Promise<Answer> {
  const answer = await change;
  cloudWork.queueCloudLibrarySync();
  return answer;
}
