/*
 * Draws one metric per day as an SVG line with a filled area, a scale and date labels. Each day
 * becomes a point in viewBox units first; line, area, circles and click targets are all built from
 * these points. Every day is a group that acts as a button and reports its date, while the
 * selection itself is held by the caller.
 */
import type { UsageAnalytics } from '../../../shared/records/wallet.ts';
import { activateOnEnterOrSpace } from './activateOnEnterOrSpace.ts';
import { findUsageMetric, formatCount, type UsageMetricId } from './usageMetrics.ts';
import styles from './UsageTrendChart.module.css';

/**
 * In units of the 920 by 230 viewBox: the plot runs from 46 to 902 across and from 20 to 195 down.
 * The scale stands in the room on the left, the dates below.
 */
const plot = { left: 46, top: 20, width: 856, height: 175 };
const right = plot.left + plot.width;
const bottom = plot.top + plot.height;
/**
 * Fractions from the top down: 0 is the line of the maximum, 1 the zero line.
 */
const gridSteps = [0, 0.25, 0.5, 0.75, 1];
/**
 * Sets the spacing and is no strict limit, as the last day is labelled in addition.
 */
const labelCount = 6;

interface UsageTrendChartProps {
  days: UsageAnalytics['days'];
  selectedDate: string;
  metric: UsageMetricId;
  onSelectDate: (date: string) => void;
}

export function UsageTrendChart({ days, selectedDate, metric, onSelectDate }: UsageTrendChartProps) {
  const { label, shortLabel, read } = findUsageMetric(metric);
  // At least 1, so that days without any use lie on the zero line instead of dividing by zero.
  const max = Math.max(1, ...days.map(read));
  const points = days.map((day, index) => {
    const value = read(day);
    // Three days stand at 46, 474 and 902. A single day goes to the middle, as the divisor would
    // be 0.
    const x = days.length > 1 ? plot.left + (index * plot.width) / (days.length - 1) : plot.left + plot.width / 2;
    return { date: day.date, value, x, y: bottom - (value / max) * plot.height };
  });
  const line = points.map(({ x, y }) => `${x},${y}`).join(' ');
  // 30 days give a step of 5: indexes 0 to 25 in fives, and the last one, 29.
  const labelStep = Math.max(1, Math.ceil(days.length / labelCount));
  // The transparent rectangle makes the whole column of a day clickable, not just its small
  // circle. For 30 days it is about 28.5 wide; the minimum of 8 takes effect beyond 107 days,
  // where neighbours begin to overlap.
  const hitWidth = Math.max(8, plot.width / Math.max(1, days.length));
  return (
    <svg viewBox="0 0 920 230" role="group" aria-label={`${label}每日趋势图`} className={styles.chart}>
      {gridSteps.map((step) => {
        // SVG counts y downwards, so the label takes 1 - step. A maximum of 10 is labelled 10, 8,
        // 5, 3 and 0, halves being rounded up.
        const y = plot.top + step * plot.height;
        return (
          <g key={step}>
            <line x1={plot.left} x2={right} y1={y} y2={y} className={styles.grid} />
            <text x={37} y={y + 4} textAnchor="end">
              {Math.floor(max * (1 - step) + 0.5)}
            </text>
          </g>
        );
      })}
      <polygon
        points={`${points[0]?.x ?? plot.left},${bottom} ${line} ${points.at(-1)?.x ?? right},${bottom}`}
        className={styles.area}
      />
      <polyline points={line} className={styles.line} />
      {points.map(({ date, value, x, y }, index) => {
        const isSelected = date === selectedDate;
        const isLabelled = index % labelStep === 0 || index === days.length - 1;
        return (
          <g
            key={date}
            role="button"
            tabIndex={0}
            aria-label={`${date}，${label} ${value} ${shortLabel}`}
            className={styles.day}
            onClick={() => onSelectDate(date)}
            onKeyDown={(event) => activateOnEnterOrSpace(event, () => onSelectDate(date))}
          >
            <title>{`${date}：${formatCount(value)} ${shortLabel}`}</title>
            {isSelected && <line x1={x} x2={x} y1={plot.top} y2={bottom} className={styles.mark} />}
            <rect x={x - hitWidth / 2} y={plot.top} width={hitWidth} height={plot.height} fill="transparent" />
            <circle cx={x} cy={y} r={isSelected ? 5 : days.length > 30 ? 2 : 3.5} />
            {isLabelled && (
              <text x={x} y={219} textAnchor="middle">
                {date.slice(5)}
              </text>
            )}
          </g>
        );
      })}
    </svg>
  );
}
