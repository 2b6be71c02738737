/*
 * Shows the first cell of a board row: the product's picture and name, its progress and, if it ran
 * more than once, a menu of its runs. Progress is counted from the cells of the row, while the
 * status label comes from the queue item. Both the selection and the chosen run belong to the
 * caller, which hears of changes through the callbacks.
 */
import type { CanvasWorkflowRun } from '../../../shared/records/workflow.ts';
import { toFileUrl } from '../../utils/toFileUrl.ts';
import { classNames } from '../../ui/classNames.ts';
import { Picture } from '../../ui/Picture.tsx';
import { Select } from '../../ui/Select.tsx';
import { type ProductionBoardRow, productionBoardProgress } from './buildProductionBoardRows.ts';
import styles from './ProductCell.module.css';
import { canvasRunStatusLabel } from './productionStatus.tsx';

/** As much as the column shows. */
const shortTime = { month: 'numeric', day: 'numeric', hour: '2-digit', minute: '2-digit' } as const;

interface ProductCellProps {
  row: ProductionBoardRow;
  isSelected: boolean;
  /** Of this product, the newest first. */
  runs: readonly CanvasWorkflowRun[];
  /**
   * Undefined if no run was chosen; the menu then shows the active run, or else the newest.
   */
  selectedRunId: string | undefined;
  onSelect: () => void;
  onSelectRun: (runId: string) => void;
}

/** The product of a row, how far it is, and which of its runs the row shows. */
export function ProductCell({ row, isSelected, runs, selectedRunId, onSelect, onSelectRun }: ProductCellProps) {
  const { sourcePath, displayName, status, activeRunId, error } = row.queueItem;
  const { completed, total } = productionBoardProgress(row);
  // Runs are numbered from the oldest, though the newest comes first: of three runs, index 0 is
  // labelled 3 and index 2 is labelled 1.
  return (
    <div role="rowheader" className={classNames(styles.product, isSelected && styles.selected)}>
      <button type="button" aria-pressed={isSelected} className={styles.name} title={displayName} onClick={onSelect}>
        <Picture src={toFileUrl(sourcePath)} alt="商品输入" fit="cover" className={styles.picture} />
        <strong>{displayName}</strong>
        <span title={error}>{`${completed}/${total} · ${canvasRunStatusLabel(status)}`}</span>
      </button>
      {runs.length > 1 && (
        <Select
          label={`${displayName}的运行记录`}
          className={styles.runs}
          value={selectedRunId ?? activeRunId ?? runs[0]!.id}
          options={runs.map(({ id, createdAt }, index) => ({
            value: id,
            label: `第 ${runs.length - index} 次 · ${new Date(createdAt).toLocaleString('zh-CN', shortTime)}`,
          }))}
          onChange={onSelectRun}
        />
      )}
    </div>
  );
}
