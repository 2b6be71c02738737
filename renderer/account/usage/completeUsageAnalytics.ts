import type { UsageAnalytics, UsageStats } from '../../../shared/records/wallet.ts';
import { emptyUsageSummary } from '../../page/buildFallbackUsageAnalytics.ts';

type Sent<Value> = { [Name in keyof Value]?: Value[Name] | undefined };

/** The backend may leave out what it doesn't count; that counts as none. */
export function completeUsageAnalytics(analytics: Sent<UsageAnalytics>): UsageAnalytics {
  const { range, summary, days, mediaBreakdown, modelBreakdown } = analytics;
  return {
    ...(analytics as UsageAnalytics),
    range: { ...range, startDate: range?.startDate ?? '', endDate: range?.endDate ?? '' } as UsageAnalytics['range'],
    summary: { ...addCounts(summary), activeDays: summary?.activeDays ?? 0 },
    days: (days ?? []).map(addCounts),
    mediaBreakdown: (mediaBreakdown ?? []).map(addCounts),
    modelBreakdown: (modelBreakdown ?? []).map(addCounts),
  };
}

function addCounts<Entry extends Sent<UsageStats>>(entry?: Entry): Entry & UsageStats {
  const sent = Object.entries(entry ?? {}).filter(([, value]) => (value ?? undefined) !== undefined);
  return { ...emptyUsageSummary(), ...Object.fromEntries(sent) } as Entry & UsageStats;
}
