/*
 * Rebuilds usage statistics from two sources: ledger entries give points and usage counts, jobs
 * with results give pictures, videos and tasks. Both go through one counting step, which finds the
 * Beijing day of the instant and adds the same numbers to that day, to the media type and to the
 * model. Whatever falls outside the range is dropped there for all three. The summary is added up
 * from the days at the end.
 */
import type { GenerationJob } from '../../shared/records/generation.ts';
import type { UsageAnalytics, UsageStats, WalletTransaction } from '../../shared/records/wallet.ts';
import { beijingDateKey, beijingDayStart, dayLength, usageTimeZone } from '../utils/beijingDays.ts';

export const emptyUsageSummary = (): UsageStats => ({
  usedPoints: 0,
  usageCount: 0,
  imageCount: 0,
  videoCount: 0,
  imageTaskCount: 0,
  videoTaskCount: 0,
  taskCount: 0,
});
const addCounts = (target: UsageStats, added: Partial<UsageStats>): void => {
  // A key that is present but undefined would turn the sum into NaN, so callers leave out what
  // they don't count.
  for (const [name, value] of Object.entries(added)) target[name as keyof UsageStats] += value;
};
/**
 * usageCount alone isn't enough: a ledger entry of 0 points makes neither a day active nor a model
 * listed.
 */
const isUsed = ({ usedPoints, imageCount, videoCount, taskCount }: UsageStats): boolean =>
  usedPoints > 0 || imageCount > 0 || videoCount > 0 || taskCount > 0;

/** The time at which a job's newest result was made. */
function findResultTime(job: GenerationJob, now: number): number {
  // An unreadable date parses to NaN, which is falsy and so gives way to the next best time.
  const fallback = Date.parse(job.updatedAt) || now;
  // Without results this would be -Infinity; the caller skips such jobs.
  return Math.max(...job.results.map(({ createdAt }) => Date.parse(createdAt) || fallback));
}

/** The statistics of the last days from the ledger and the history at hand, for when the server has none. */
export function buildFallbackUsageAnalytics(
  transactions: readonly WalletTransaction[],
  jobs: readonly GenerationJob[],
  days: number,
  at: Date | number = Date.now(),
): UsageAnalytics {
  const now = Number(at);
  const today = beijingDayStart(now);
  // Today is one of the days: with 7 days the range starts 6 days before today.
  const start = today - (days - 1) * dayLength;
  const end = today + dayLength;
  // Days without use are there from the start, in order of date, and so appear as zeros.
  const dayCounts = new Map(
    Array.from({ length: days }, (_, index) => [beijingDateKey(start + index * dayLength), emptyUsageSummary()]),
  );
  const mediaCounts = { image: emptyUsageSummary(), video: emptyUsageSummary(), other: emptyUsageSummary() };
  const modelCounts = new Map<string, UsageAnalytics['modelBreakdown'][number]>();

  const count = (
    instant: number,
    mediaType: keyof typeof mediaCounts,
    { providerId = null, modelId = null }: { providerId?: string | null; modelId?: string | null },
    added: Partial<UsageStats>,
  ): void => {
    const day = dayCounts.get(beijingDateKey(instant));
    if (!day) return;
    // The separator keeps the pairs 'a', 'bc' and 'ab', 'c' apart.
    const key = `${providerId ?? ''}\0${modelId ?? ''}`;
    const model = modelCounts.get(key) ?? { providerId, modelId, ...emptyUsageSummary() };
    modelCounts.set(key, model);
    for (const counts of [day, mediaCounts[mediaType], model]) addCounts(counts, added);
  };

  // A ledger entry may name a job by either of its two ids, so the job is entered under both.
  const jobsById = new Map(jobs.flatMap((job) => [job.id, job.remoteJobId].flatMap((id) => (id ? [[id, job]] : []))));
  for (const entry of transactions) {
    if (entry.type !== 'usage') continue;
    const job = jobsById.get(entry.jobId ?? '');
    const mediaType = job ? (job.mediaType === 'video' ? 'video' : 'image') : 'other';
    const model = {
      providerId: entry.providerId ?? job?.request.providerId,
      modelId: entry.modelId ?? job?.request.modelId,
    };
    // Only what was taken counts: -250 gives 250 points, while +100 gives 0 and still raises
    // usageCount.
    const usedPoints = Math.abs(Math.min(0, entry.amountCents));
    count(Date.parse(entry.createdAt) || now, mediaType, model, { usedPoints, usageCount: 1 });
  }
  for (const job of jobs) {
    if (job.results.length === 0) continue;
    const made = job.results.length;
    const added =
      job.mediaType === 'video' ? { videoCount: made, videoTaskCount: 1 } : { imageCount: made, imageTaskCount: 1 };
    // A job counts as a whole on the day of its newest result, even if the others were made the
    // day before.
    count(findResultTime(job, now), job.mediaType === 'video' ? 'video' : 'image', job.request, {
      ...added,
      taskCount: 1,
    });
  }

  const summary = { ...emptyUsageSummary(), activeDays: [...dayCounts.values()].filter(isUsed).length };
  for (const counts of dayCounts.values()) addCounts(summary, counts);
  return {
    timezone: usageTimeZone,
    source: 'fallback',
    partial: true,
    range: {
      days,
      startDate: beijingDateKey(start),
      endDate: beijingDateKey(today),
      startAt: new Date(start).toISOString(),
      endAt: new Date(end).toISOString(),
    },
    summary,
    days: [...dayCounts].map(([date, counts]) => ({ date, ...counts })),
    mediaBreakdown: (['image', 'video', 'other'] as const).map((mediaType) => ({
      mediaType,
      ...mediaCounts[mediaType],
    })),
    modelBreakdown: [...modelCounts.values()]
      .filter(isUsed)
      .toSorted(
        (a, b) =>
          b.usedPoints - a.usedPoints || b.taskCount - a.taskCount || (a.modelId ?? '').localeCompare(b.modelId ?? ''),
      ),
  };
}
