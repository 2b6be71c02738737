/*
 * Ranks the models by the chosen metric and draws a bar for each, measured against the leader.
 * Sorting works on a copy, and both the figures and the bars go through the metric's `read`.
 */
import type { UsageAnalytics } from '../../../shared/records/wallet.ts';
import { classNames } from '../../ui/classNames.ts';
import { findUsageMetric, formatCount, type UsageMetricId } from './usageMetrics.ts';
import styles from './UsageModelRanking.module.css';

/**
 * The note above the ranking in UsageAnalyticsPanel names this number too, so the two change
 * together.
 */
const shownCount = 8;

interface UsageModelRankingProps {
  items: UsageAnalytics['modelBreakdown'];
  metric: UsageMetricId;
  resolveModelLabel: (providerId: string | null | undefined, modelId: string | null | undefined) => string;
}

export function UsageModelRanking({ items, metric, resolveModelLabel }: UsageModelRankingProps) {
  const { shortLabel, read } = findUsageMetric(metric);
  const shown = items.toSorted((a, b) => read(b) - read(a)).slice(0, shownCount);
  // Also true of an empty list, so no models and only zeros end in the same text.
  if (shown.every((item) => read(item) === 0)) return <p className="muted">当前指标暂无模型数据</p>;
  // The leader's bar is full: with 200 and 50 the widths are 100% and 25%. The 1 keeps the divisor
  // above zero.
  const largest = Math.max(1, ...shown.map(read));
  return (
    <ol className={styles.ranking}>
      {shown.map((item, index) => {
        const label = resolveModelLabel(item.providerId, item.modelId);
        return (
          <li key={`${item.providerId}:${item.modelId}`}>
            <span>{index + 1}</span>
            <span title={label} className={classNames('one-line', styles.name)}>
              {label}
            </span>
            <strong>
              {formatCount(read(item))} {shortLabel}
            </strong>
            <span className={styles.bar} style={{ width: `${(read(item) / largest) * 100}%` }} />
          </li>
        );
      })}
    </ol>
  );
}
