/*
 * Draws the spending analysis for a range of days: a toolbar with range and refresh, then the
 * figures, a loading line or an empty state. The range, the selected day and the data belong to
 * the caller and change through callbacks; only the chosen metric is kept here. Data passes
 * through completeUsageAnalytics before any chart sees it, so the parts below can read lists and
 * counts without checking for gaps. The metric steers the trend chart and the model ranking, while
 * the cards, the donut and the table show the same whatever is chosen.
 */
import { RefreshCw } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import type { UsageAnalytics } from '../../../shared/records/wallet.ts';
import { Button } from '../../ui/Button.tsx';
import { EmptyState } from '../../ui/EmptyState.tsx';
import { PartError } from '../../ui/PartError.tsx';
import { PartLoading } from '../../ui/PartLoading.tsx';
import { Segments } from '../../ui/Segments.tsx';
import styles from './UsageAnalyticsPanel.module.css';
import { completeUsageAnalytics } from './completeUsageAnalytics.ts';
import { UsageCompositionDonut } from './UsageCompositionDonut.tsx';
import { UsageDailyTable } from './UsageDailyTable.tsx';
import { findUsageMetric, formatCount, type UsageMetricId, usageMetricOptions } from './usageMetrics.ts';
import { UsageModelRanking } from './UsageModelRanking.tsx';
import { UsageSummaryCards } from './UsageSummaryCards.tsx';
import { UsageTrendChart } from './UsageTrendChart.tsx';

interface UsageAnalyticsPanelProps {
  analytics: UsageAnalytics | null;
  loading: boolean;
  error: string;
  rangeDays: number;
  /**
   * Compared as a string with the `date` of each day, so it has to be written the same way; a
   * value that matches no day marks nothing.
   */
  selectedDate: string;
  onRangeChange: (days: number) => void;
  onSelectDate: (date: string) => void;
  onRetry: () => void;
  resolveModelLabel: (providerId: string | null | undefined, modelId: string | null | undefined) => string;
}

/**
 * Strings, because the segments compare them with String(rangeDays); the chosen one is turned back
 * into a number for onRangeChange.
 */
const ranges = ['7', '30', '90'] as const;

/** What was spent, on what, and on which day. Days are days in Beijing. */
export function UsageAnalyticsPanel(props: UsageAnalyticsPanelProps) {
  // Data that is there stays on screen during a refresh and below an error, as `analytics` is
  // checked before `loading`. The empty state therefore needs both no data and no loading, and can
  // stand below an error. The completed analytics are built anew at each render, so their lists
  // are no stable dependencies for an effect.
  const { analytics, loading, error, rangeDays, onRangeChange, onRetry } = props;
  return (
    <section aria-label="积分消费分析" className={styles.panel}>
      <header className={styles.toolbar}>
        <div>
          <h2>每日消费分析</h2>
          <p className="quiet">按北京时间统计，点击趋势点或表格行查看当天完整流水</p>
        </div>
        <Segments
          label="统计日期范围"
          value={String(rangeDays)}
          options={ranges.map((days) => ({ value: days, label: `近 ${days} 天` }))}
          onChange={(days) => onRangeChange(Number(days))}
        />
        <Button icon={RefreshCw} title="刷新消费分析" isBusy={loading} disabled={loading} onClick={onRetry}>
          刷新
        </Button>
      </header>
      {analytics?.partial && (
        <p role="status" className={styles.note}>
          当前服务端暂不支持完整统计，以下结果由最近 500 笔流水和本机作品临时汇总，数据可能不完整。
        </p>
      )}
      {error && <PartError text={error} onRetry={onRetry} />}
      {analytics ? (
        <Analysis {...props} analytics={completeUsageAnalytics(analytics)} />
      ) : loading ? (
        <PartLoading text="正在汇总每日消费…" />
      ) : (
        <EmptyState title="暂时没有可展示的消费数据" hint="完成生成或提示词服务消费后，这里会按天展示趋势。" />
      )}
    </section>
  );
}

/**
 * The caller spreads all its props and then overrides `analytics` with the completed object, which
 * is why null is ruled out in the type here.
 */
function Analysis({
  analytics,
  selectedDate,
  onSelectDate,
  resolveModelLabel,
}: UsageAnalyticsPanelProps & { analytics: UsageAnalytics }) {
  // Lives as long as this component: when the analytics become null it is unmounted, and the next
  // data starts with points again.
  const [metric, setMetric] = useState<UsageMetricId>('points');
  const { label, read } = findUsageMetric(metric);
  const { days, range } = analytics;
  // The 0 covers an empty list, for which Math.max would give -Infinity. Days with 3, 12 and 5
  // give a peak of 12.
  const peak = Math.max(0, ...days.map(read));
  return (
    <>
      <UsageSummaryCards analytics={analytics} />
      <Segments
        label="趋势统计指标"
        value={metric}
        options={usageMetricOptions.map((option) => ({ value: option.id, label: option.label }))}
        className={styles.metrics}
        onChange={setMetric}
      />
      <Part
        title={`${label}趋势`}
        note={
          <>
            {range.startDate} 至 {range.endDate} <strong>{formatCount(peak)} 单日峰值</strong>
          </>
        }
      >
        <UsageTrendChart days={days} selectedDate={selectedDate} metric={metric} onSelectDate={onSelectDate} />
      </Part>
      <div className={styles.columns}>
        <Part title="消费构成" note="按积分区分图片、视频及其他服务">
          <UsageCompositionDonut analytics={analytics} />
        </Part>
        <Part title="模型消耗排行" note="按当前指标排序，最多展示 8 个模型">
          <UsageModelRanking items={analytics.modelBreakdown} metric={metric} resolveModelLabel={resolveModelLabel} />
        </Part>
      </div>
      <Part title="每日统计" note="无消费日期已补零">
        <UsageDailyTable days={days} selectedDate={selectedDate} onSelectDate={onSelectDate} />
      </Part>
    </>
  );
}

function Part({ title, note, children }: { title: string; note: ReactNode; children: ReactNode }) {
  return (
    <section className={styles.part}>
      <header>
        <h3>{title}</h3>
        <p className="quiet">{note}</p>
      </header>
      {children}
    </section>
  );
}
