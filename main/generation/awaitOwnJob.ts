import type { GenerationJob } from '../../shared/records/generation.ts';

/**
 * Each wish gets pictures of its own, and is known by its key. While an equal order is unfinished, the service answers
 * with that one's job: once it has ended, this one is placed. An order without a key takes whatever comes.
 */
export async function awaitOwnJob<Job extends GenerationJob>(
  idempotencyKey: string | undefined,
  order: () => Promise<Job>,
): Promise<Job> {
  const key = idempotencyKey?.trim();
  for (;;) {
    const job = await order();
    const { request }: Partial<Job> = job;
    if (!key || !request?.idempotencyKey || request.idempotencyKey === key) return job;
  }
}
