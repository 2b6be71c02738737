import type { GenerationJob } from '../../shared/records/generation.ts';
import { isPendingStatus } from './isPendingStatus.ts';

/**
 * Each wish gets pictures of its own. While an equal order is unfinished, a new one is answered by that one's job, lest
 * a repeated wish is paid twice. A job under another key is another wish's answer: once it has ended, `place` is called
 * again. A wish that is repeated under its own key is known by that.
 */
export async function placeOwnOrder<Job extends GenerationJob>(
  idempotencyKey: string | undefined,
  place: () => Promise<Job>,
): Promise<Job> {
  const key = idempotencyKey?.trim();
  const others = new Set<string>();
  for (;;) {
    const job = await place();
    const answeredKey = (job.request as Job['request'] | undefined)?.idempotencyKey;
    const isOwn = !key || !answeredKey || answeredKey === key;
    if (isOwn || isPendingStatus(job.status) || others.has(job.id)) return job;
    others.add(job.id);
  }
}
