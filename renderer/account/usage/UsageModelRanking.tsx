import type { UsageAnalytics } from '../../../shared/records/wallet.ts';
import { formatCount, type UsageMetric } from './usageMetrics.ts';
import styles from './UsageModelRanking.module.css';

const shownCount = 8;

interface UsageModelRankingProps {
  items: UsageAnalytics['modelBreakdown'];
  metric: UsageMetric;
  resolveModelLabel: (providerId: string | null | undefined, modelId: string | null | undefined) => string;
}

export function UsageModelRanking({ items, metric, resolveModelLabel }: UsageModelRankingProps) {
  const shown = items.toSorted((a, b) => metric.read(b) - metric.read(a)).slice(0, shownCount);
  if (shown.every((item) => metric.read(item) === 0)) return <p className={styles.empty}>当前指标暂无模型数据</p>;
  const largest = Math.max(1, ...shown.map(metric.read));
  return (
    <ol className={styles.ranking}>
      {shown.map((item, index) => {
        const label = resolveModelLabel(item.providerId, item.modelId);
        return (
          <li key={`${item.providerId}:${item.modelId}`}>
            <span>{index + 1}</span>
            <span title={label} className={styles.name}>
              {label}
            </span>
            <strong>
              {formatCount(metric.read(item))} {metric.shortLabel}
            </strong>
            <span className={styles.bar} style={{ width: `${(metric.read(item) / largest) * 100}%` }} />
          </li>
        );
      })}
    </ol>
  );
}
