import type { UsageAnalytics } from '../../../shared/records/wallet.ts';
import { emptyUsageSummary } from '../../page/buildFallbackUsageAnalytics.ts';

/** The backend may leave out what it doesn't count; that counts as none. */
export function completeUsageAnalytics(analytics: Partial<UsageAnalytics>): UsageAnalytics {
  const { range, summary, days, mediaBreakdown, modelBreakdown } = analytics;
  const none = emptyUsageSummary();
  return {
    ...(analytics as UsageAnalytics),
    range: complete({ startDate: '', endDate: '' }, range),
    summary: complete({ ...none, activeDays: 0 }, summary),
    days: (days ?? []).map((day) => complete(none, day)),
    mediaBreakdown: (mediaBreakdown ?? []).map((media) => complete(none, media)),
    modelBreakdown: (modelBreakdown ?? []).map((model) => complete(none, model)),
  };
}

/** Null says no more than a missing member. */
function complete<Entry extends object>(none: Partial<Entry>, sent: Entry | undefined): Entry {
  const told = Object.entries(sent ?? {}).filter(([, value]) => value !== undefined && value !== null);
  return { ...none, ...Object.fromEntries(told) } as Entry;
}
