/*
 * Checks today's usage in the wallet and the statistics the page builds from ledger entries and
 * local jobs. Both cut days by the backend's clock, eight hours ahead of UTC, so an entry late in
 * the UTC evening belongs to the next date.
 */
import { expect, test } from 'vitest';
import { buildFallbackUsageAnalytics } from '../../../../renderer/page/buildFallbackUsageAnalytics.ts';
import { withTodayUsage } from '../../../../renderer/page/withTodayUsage.ts';
import type { GenerationJob } from '../../../../shared/records/generation.ts';
import type { WalletSummary, WalletTransaction } from '../../../../shared/records/wallet.ts';

/**
 * A use is a negative amount, and its time also serves as its id.
 */
const usage = (createdAt: string, amountCents: number, change: Partial<WalletTransaction> = {}): WalletTransaction => ({
  id: createdAt,
  userId: 'user-a',
  type: 'usage',
  amountCents,
  balanceAfterCents: 0,
  createdAt,
  ...change,
});
const now = Date.parse('2026-03-10T02:00:00Z'); // 10:00 of the backend's tenth

test.each([
  ['what the server says stays, also nothing', { todayUsedPoints: 0, todayUsageCount: 0 }, 0, 0],
  ['what it leaves out is counted from the ledger', {}, 25, 2],
])("today's usage: %s", (_name, said, points, count) => {
  // Two entries count, 20 + 5 = 25 points: 23:30 UTC on the ninth is already 07:30 on the tenth.
  // The recharge and the entry without a readable date are left out.
  const entries = [
    usage('2026-03-09T23:30:00Z', -20),
    usage('2026-03-10T01:00:00Z', -5),
    usage('2026-03-09T15:59:00Z', -100), // still the ninth
    usage('2026-03-10T01:00:00Z', 400, { type: 'recharge' }),
    usage('never', -100),
  ];
  const wallet = withTodayUsage(said as WalletSummary, entries, now);
  expect(wallet).toMatchObject({ usageDate: '2026-03-10', todayUsedPoints: points, todayUsageCount: count });
});

test('the statistics made on the page hold every day, and book entries by the day and the model of their job', () => {
  // The ledger knows this job by its remote id. Its own entry names no model, so provider and
  // model must come from here.
  const job = {
    id: 'local',
    remoteJobId: 'remote',
    mediaType: 'video',
    request: { providerId: 'aliyun', modelId: 'b' },
    results: [{ createdAt: '2026-03-09T10:00:00Z' }, { createdAt: 'never' }],
    updatedAt: '2026-03-09T23:30:00Z',
  } as unknown as GenerationJob;
  const entries = [
    usage('2026-03-09T23:30:00Z', -20, { jobId: 'remote' }),
    usage('2026-03-08T10:00:00Z', -20, { providerId: 'aliyun', modelId: 'a' }),
    usage('2026-01-01T10:00:00Z', -100),
  ];
  const analytics = buildFallbackUsageAnalytics(entries, [job], 30, now);
  expect(analytics.days).toHaveLength(30);
  // Both ends are included: 20 days of February and 10 of March make 30.
  expect(analytics.range).toMatchObject({ startDate: '2026-02-09', endDate: '2026-03-10' });
  // Both results count on the tenth, the day of the ledger entry, although one was made at 18:00
  // on the ninth and the other has no readable date.
  expect(analytics.days.at(-1)).toMatchObject({ date: '2026-03-10', usedPoints: 20, videoCount: 2, taskCount: 1 });
  // The January entry lies before the range, which leaves 20 + 20 points on two days.
  expect(analytics.summary).toMatchObject({ usedPoints: 40, usageCount: 2, activeDays: 2 });
  expect(analytics.modelBreakdown.map(({ modelId }) => modelId)).toEqual(['b', 'a']); // more tasks first
  expect(buildFallbackUsageAnalytics([], [], 7, now).summary.activeDays).toBe(0);
});
