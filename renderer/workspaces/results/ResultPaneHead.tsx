/*
 * Draws the bar above the results: the heading, an error count, what holds up further results, and
 * the buttons to clear and export. It keeps no state; the caller supplies the flags and does the
 * work.
 */
import { Download } from 'lucide-react';
import type { Obstacle } from '../../../shared/obstacles.ts';
import { uiTexts } from '../../ui/uiTexts.ts';
import { Button } from '../../ui/Button.tsx';
import { Tag } from '../../ui/Tag.tsx';
import { WaitingNotice } from '../queue/WaitingNotice.tsx';
import styles from './ResultPaneHead.module.css';

interface ResultPaneHeadProps {
  errorCount: number;
  /** What keeps further results waiting. */
  obstacle?: Obstacle | null | undefined;
  /**
   * Governs only the clear button; exporting has its own flag, so the two can be disabled
   * independently.
   */
  isEmpty: boolean;
  canExport: boolean;
  /**
   * Disables the export button besides showing it busy, so a second click cannot start another
   * export.
   */
  isExporting: boolean;
  /** Only hides: nothing is deleted. */
  onClear: () => void;
  onExportAll: () => void;
}

export function ResultPaneHead({
  errorCount,
  obstacle,
  isEmpty,
  canExport,
  isExporting,
  onClear,
  onExportAll,
}: ResultPaneHeadProps) {
  // The error tag is left out at zero, whereas `WaitingNotice` is rendered in any case and
  // receives the obstacle even when it is null.
  return (
    <header className={styles.head}>
      <h2>生成结果</h2>
      {errorCount > 0 && (
        <Tag tone="danger">
          {errorCount} {uiTexts.errors}
        </Tag>
      )}
      <WaitingNotice obstacle={obstacle} className={styles.notice} />
      <span className={styles.space} />
      <Button
        size="small"
        variant="plain"
        title="仅清空当前结果区显示，不删除历史作品或本地文件"
        disabled={isEmpty}
        onClick={onClear}
      >
        全部清空
      </Button>
      <Button
        size="small"
        icon={Download}
        isBusy={isExporting}
        disabled={!canExport || isExporting}
        onClick={onExportAll}
      >
        全部导出
      </Button>
    </header>
  );
}
