/*
 * Shows how the spent points divide among images, videos and other services, as a ring and as a
 * list. The total is added up from the media entries themselves, so ring and shares refer to the
 * same sum. Colours, labels and count texts are all looked up by `mediaType`.
 */
import type { UsageAnalytics } from '../../../shared/records/wallet.ts';
import styles from './UsageCompositionDonut.module.css';
import { formatCount, usageMediaColors, usageMediaLabels } from './usageMetrics.ts';

const emptyColor = '#eee6dd';

/**
 * Shares between 0 and 1 percent keep one decimal, so that a small use doesn't read as none: 1 of
 * 300 gives 0.3%, 1 of 3 gives 33%. Each share is rounded by itself, so the list may not add up to
 * 100.
 */
function formatShare(points: number, total: number): string {
  const share = total > 0 ? (points / total) * 100 : 0;
  return `${share.toFixed(share > 0 && share < 1 ? 1 : 0)}%`;
}

function describeGradient(parts: UsageAnalytics['mediaBreakdown'], total: number): string {
  // Dividing by a total of 0 would put NaN into the gradient.
  if (total === 0) return emptyColor;
  // Each slice starts where the one before ended, so the entries must be walked in order: 30, 50
  // and 20 points give 0–30%, 30–80% and 80–100%.
  let end = 0;
  const stops = parts.map(({ mediaType, usedPoints }) => {
    const start = end;
    end += (usedPoints / total) * 100;
    return `${usageMediaColors[mediaType]} ${start}% ${end}%`;
  });
  return `conic-gradient(${stops.join(', ')})`;
}

type MediaUsage = UsageAnalytics['mediaBreakdown'][number];
const countTexts = {
  image: ({ imageCount }: MediaUsage) => `${imageCount} 张`,
  video: ({ videoCount }: MediaUsage) => `${videoCount} 条`,
  other: ({ usageCount }: MediaUsage) => `${usageCount} 笔`,
};

export function UsageCompositionDonut({ analytics: { mediaBreakdown } }: { analytics: UsageAnalytics }) {
  const total = mediaBreakdown.reduce((sum, { usedPoints }) => sum + usedPoints, 0);
  return (
    <div className={styles.composition}>
      <div
        role="img"
        aria-label={`总消耗 ${total} 积分`}
        className={styles.donut}
        style={{ background: describeGradient(mediaBreakdown, total) }}
      >
        <div>
          <strong>{formatCount(total)}</strong>
          <small>总积分</small>
        </div>
      </div>
      <ul>
        {mediaBreakdown.map((entry) => (
          <li key={entry.mediaType}>
            <span className={styles.swatch} style={{ background: usageMediaColors[entry.mediaType] }} />
            <span>{usageMediaLabels[entry.mediaType]}</span>
            <small>{countTexts[entry.mediaType](entry)}</small>
            <strong>{formatCount(entry.usedPoints)}积分</strong>
            <span>{formatShare(entry.usedPoints, total)}</span>
          </li>
        ))}
      </ul>
    </div>
  );
}
