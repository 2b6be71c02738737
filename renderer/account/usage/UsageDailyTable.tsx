/*
 * Lists the days in a table, in the reverse of the order they come in, and reports the day of a
 * row that is clicked or activated by key. The selection is held by the caller and comes back as
 * `selectedDate`. The trend chart draws from the same list, so the reversal has to work on a copy.
 */
import type { UsageAnalytics } from '../../../shared/records/wallet.ts';
import { activateOnEnterOrSpace } from './activateOnEnterOrSpace.ts';
import styles from './UsageDailyTable.module.css';
import { formatCount, formatDashedDate } from './usageMetrics.ts';

interface UsageDailyTableProps {
  days: UsageAnalytics['days'];
  selectedDate: string;
  /**
   * Receives the date as it stands in the data, not the form with slashes that the cell shows;
   * otherwise the comparison with `selectedDate` would fail.
   */
  onSelectDate: (date: string) => void;
}

/**
 * The date is also the key of a row, so a day may occur only once.
 */
export function UsageDailyTable({ days, selectedDate, onSelectDate }: UsageDailyTableProps) {
  return (
    <div className={styles.scroll}>
      <table className={styles.table}>
        <thead>
          <tr>
            <th scope="col">日期（北京时间）</th>
            <th scope="col">积分</th>
            <th scope="col">扣费</th>
            <th scope="col">图片</th>
            <th scope="col">视频</th>
            <th scope="col">任务</th>
          </tr>
        </thead>
        <tbody>
          {days.toReversed().map(({ date, usedPoints, usageCount, imageCount, videoCount, taskCount }) => (
            <tr
              key={date}
              tabIndex={0}
              aria-selected={date === selectedDate}
              onClick={() => onSelectDate(date)}
              onKeyDown={(event) => activateOnEnterOrSpace(event, () => onSelectDate(date))}
            >
              <td>{formatDashedDate(date)}</td>
              <td>
                <strong>{formatCount(usedPoints)}</strong>
              </td>
              <td>{usageCount} 笔</td>
              <td>{imageCount} 张</td>
              <td>{videoCount} 条</td>
              <td>{taskCount} 次</td>
            </tr>
          ))}
        </tbody>
      </table>
    </div>
  );
}
