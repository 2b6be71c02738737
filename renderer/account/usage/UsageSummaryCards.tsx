/*
 * Shows four totals of the range as cards, each with its unit and a related count below. The
 * figures are taken from `summary` as it came; nothing is added up from the days here.
 */
import type { UsageAnalytics } from '../../../shared/records/wallet.ts';
import { formatCount } from './usageMetrics.ts';
import styles from './UsageSummaryCards.module.css';

export function UsageSummaryCards({ analytics: { summary } }: { analytics: UsageAnalytics }) {
  return (
    <dl className={styles.cards}>
      <Total name="消耗积分" value={summary.usedPoints} unit="积分" note={`${summary.usageCount} 笔扣费`} />
      <Total name="图片成果" value={summary.imageCount} unit="张" note={`${summary.imageTaskCount} 个图片任务`} />
      <Total name="视频成果" value={summary.videoCount} unit="条" note={`${summary.videoTaskCount} 个视频任务`} />
      <Total name="生成任务" value={summary.taskCount} unit="次" note={`${summary.activeDays} 个活跃日`} />
    </dl>
  );
}

/**
 * Only `value` is formatted, so it has to be a number; the note arrives as finished text.
 */
function Total({ name, value, unit, note }: { name: string; value: number; unit: string; note: string }) {
  return (
    <div>
      <dt className="quiet">{name}</dt>
      <dd>
        {formatCount(value)} <small>{unit}</small>
      </dd>
      <dd className="quiet">{note}</dd>
    </div>
  );
}
