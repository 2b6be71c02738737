/*
 * Renders the production board as a table with one row for each queue item and one column for each
 * node, framed by a product column and an action column. The facts pass through to
 * buildProductionBoardRows, which works out the cells; the components here only arrange them.
 * Nothing is kept in local state: clicks go to the caller's callbacks, and the board changes when
 * new props arrive. If there are no queue items or no nodes, a hint takes the place of the table.
 */
import type { CSSProperties } from 'react';
import type { CanvasQueueItem, CanvasWorkflowRun } from '../../../shared/records/workflow.ts';
import { Button } from '../../ui/Button.tsx';
import { classNames } from '../../ui/classNames.ts';
import { EmptyState } from '../../ui/EmptyState.tsx';
import { buildProductionBoardRows, type ProductionBoardFacts } from './buildProductionBoardRows.ts';
import styles from './InfiniteProductionBoard.module.css';
import { ProductCell } from './ProductCell.tsx';
import { ProductionCell } from './ProductionCell.tsx';

/**
 * Shared by the board, which passes them through, and by the actions of a row, which call them
 * with the whole queue item.
 */
interface QueueItemActions {
  onCancelQueueItem: (queueItem: CanvasQueueItem) => void;
  onRetryQueueItem: (queueItem: CanvasQueueItem) => void;
  onRemoveQueueItem: (queueItem: CanvasQueueItem) => void;
}

interface InfiniteProductionBoardProps extends ProductionBoardFacts, QueueItemActions {
  runs: readonly CanvasWorkflowRun[];
  selectedQueueItemId: string | null | undefined;
  onOpenCell: (queueItemId: string, nodeId: string) => void;
  onSelectQueueItem: (queueItemId: string) => void;
  /**
   * Takes both ids, because the choice of a run is kept for each queue item.
   */
  onSelectRun: (queueItemId: string, runId: string) => void;
}

/** All products of a workflow and what its nodes have made of them. */
export function InfiniteProductionBoard({
  runs,
  selectedQueueItemId,
  onOpenCell,
  onSelectQueueItem,
  onSelectRun,
  onCancelQueueItem,
  onRetryQueueItem,
  onRemoveQueueItem,
  ...facts
}: InfiniteProductionBoardProps) {
  // The rest object holds just the fields of ProductionBoardFacts. A prop added to the board alone
  // must be taken out above, or it ends up in the facts.
  const { queueItems, nodes, selectedRunIdByQueueItemId } = facts;
  // Checked before the nodes, so a board that lacks both asks for pictures first.
  if (queueItems.length === 0) {
    return (
      <EmptyState
        className={classNames('surface', styles.empty)}
        title="生产看板等待商品图片"
        hint="从图片队列节点添加图片后，这里会按“商品 × 节点”显示执行状态。"
      />
    );
  }
  if (nodes.length === 0) {
    return (
      <EmptyState
        className={classNames('surface', styles.empty)}
        title="生产看板等待可执行节点"
        hint="添加文本、生图或视频节点后，这里会形成执行矩阵。"
      />
    );
  }
  // The number of nodes goes to the stylesheet as the custom property --nodes. The cast is needed
  // because CSSProperties doesn't know custom properties.
  return (
    <section aria-label="无限画布生产看板" className={classNames('surface', styles.board)}>
      <header className={styles.introduction}>
        <h2>生产看板</h2>
        <p>
          每行代表一个商品任务，每列代表一个可执行节点；这里集中显示文本、图片、视频、运行状态、结果数量、积分和失败原因。
        </p>
      </header>
      <div
        role="table"
        aria-label="商品 × 节点"
        className={styles.table}
        style={{ '--nodes': nodes.length } as CSSProperties}
      >
        <div role="row" className={styles.head}>
          <span role="columnheader">商品 / 进度</span>
          {nodes.map(({ id, title }) => (
            <span key={id} role="columnheader" title={title}>
              {title}
            </span>
          ))}
          <span role="columnheader">操作</span>
        </div>
        {buildProductionBoardRows(facts).map((row) => {
          // The cells come in the order of nodes, the same array that the header is built from.
          // That is what keeps each cell under its title.
          const { queueItem, cells } = row;
          const { id } = queueItem;
          return (
            <div key={id} role="row" className={styles.row}>
              <ProductCell
                row={row}
                isSelected={id === selectedQueueItemId}
                runs={runs.filter(({ queueItemId }) => queueItemId === id)}
                selectedRunId={selectedRunIdByQueueItemId[id]}
                onSelect={() => onSelectQueueItem(id)}
                onSelectRun={(runId) => onSelectRun(id, runId)}
              />
              {cells.map((cell) => (
                <div key={cell.nodeId} role="cell" className={styles.cell}>
                  <ProductionCell cell={cell} onOpen={() => onOpenCell(id, cell.nodeId)} />
                </div>
              ))}
              <RowActions
                queueItem={queueItem}
                onCancelQueueItem={onCancelQueueItem}
                onRetryQueueItem={onRetryQueueItem}
                onRemoveQueueItem={onRemoveQueueItem}
              />
            </div>
          );
        })}
      </div>
    </section>
  );
}

/**
 * Offers what the status of the queue item allows. A pending item can be canceled or removed, a
 * running one only canceled, a failed one retried or removed, and a completed one only removed.
 */
function RowActions({
  queueItem,
  onCancelQueueItem,
  onRetryQueueItem,
  onRemoveQueueItem,
}: QueueItemActions & { queueItem: CanvasQueueItem }) {
  const { status } = queueItem;
  // A running item has no remove button, so it has to be canceled or come to its end before its
  // record can go.
  return (
    <div role="cell" className={styles.actions}>
      {(status === 'running' || status === 'pending') && (
        <Button size="small" className={styles.cancel} onClick={() => onCancelQueueItem(queueItem)}>
          取消
        </Button>
      )}
      {['failed', 'partial', 'blocked', 'canceled'].includes(status) && (
        <Button size="small" variant="tonal" className={styles.retry} onClick={() => onRetryQueueItem(queueItem)}>
          重试
        </Button>
      )}
      {status !== 'running' && (
        <Button
          size="small"
          variant="plain-danger"
          className={styles.remove}
          onClick={() => onRemoveQueueItem(queueItem)}
        >
          移除队列记录
        </Button>
      )}
    </div>
  );
}
