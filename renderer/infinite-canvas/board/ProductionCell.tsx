/*
 * Renders what one node made of one product, as a button with a result area, a status label and a
 * line of facts. The status decides first: a cell that is apart is only a label. Otherwise the
 * result area shows text, a status icon, a video's file name or pictures, and the facts add the
 * number of results, the cost and the error.
 */
import { Clapperboard, Crosshair } from 'lucide-react';
import { formatCredits } from '../../../shared/creditPricing.ts';
import { toFileUrl } from '../../utils/toFileUrl.ts';
import { classNames } from '../../ui/classNames.ts';
import { Picture } from '../../ui/Picture.tsx';
import type { ProductionBoardCell } from './buildProductionBoardRows.ts';
import styles from './ProductionCell.module.css';
import { productionCellStatusLabel, productionStatusIcon } from './productionStatus.tsx';

const mostPreviews = 4;

/**
 * Splits at both kinds of slash, so Windows paths work, too. A path that ends in a slash has an
 * empty last part, and || then gives the fallback name.
 */
export const videoResultDisplayName = (path: string): string => path.split(/[/\\]/).at(-1) || '视频结果';

interface ProductionCellProps {
  cell: ProductionBoardCell;
  onOpen: () => void;
}

/** What a node made of a product. A click shows it on the stage. */
export function ProductionCell({ cell, onOpen }: ProductionCellProps) {
  const { nodeTitle, status, selectedPath, textOutput, error } = cell;
  const label = productionCellStatusLabel(status);
  // The product doesn't pass through this node, so there is nothing to open and no button.
  if (status === 'apart') return <span className={styles.apart}>{label}</span>;
  // The error replaces the usual tooltip. The explained style applies only if there is an error
  // and no path to show.
  return (
    <button
      type="button"
      title={error || `${nodeTitle}：${label}`}
      className={classNames(styles.cell, error && !selectedPath && styles.explained)}
      onClick={onOpen}
    >
      <CellResults cell={cell} />
      <span className={classNames(styles.status, styles[status])}>{label}</span>
      <CellFacts cell={cell} />
      {(selectedPath || textOutput) && <Crosshair size={14} className={styles.marker} aria-hidden />}
    </button>
  );
}

function CellResults({
  cell: { nodeKind, nodeTitle, status, previewPaths, textOutput },
}: {
  cell: ProductionBoardCell;
}) {
  const [firstPath] = previewPaths;
  // Text wins over paths, and the icon stands in only when there is neither.
  if (textOutput) return <span className={styles.text}>{textOutput}</span>;
  if (!firstPath) return <span className={styles.results}>{productionStatusIcon(status)}</span>;
  if (nodeKind === 'video') {
    return (
      <span className={classNames(styles.results, styles.video)}>
        <Clapperboard size={20} aria-hidden />
        <span className="one-line">{videoResultDisplayName(firstPath)}</span>
      </span>
    );
  }
  // Shows four pictures at most; the facts below still give the full count. The paths serve as
  // keys, so they must differ within a cell.
  return (
    <span className={styles.results}>
      {previewPaths.slice(0, mostPreviews).map((path, index) => (
        <Picture
          key={path}
          src={toFileUrl(path)}
          alt={`${nodeTitle}结果 ${index + 1}`}
          fit="cover"
          className={styles.preview}
        />
      ))}
    </span>
  );
}

function CellFacts({ cell }: { cell: ProductionBoardCell }) {
  const { textOutput, resultCount, chargedPoints, estimatedPoints, error } = cell;
  const result = resultCount > 0 ? `${resultCount} 个结果` : '尚无结果';
  // Compares with undefined, so an estimate of 0 still counts as known.
  const estimate = estimatedPoints === undefined ? undefined : `预计 ${formatCredits(estimatedPoints)}`;
  // Once points were charged, they replace the estimate.
  const cost = chargedPoints === undefined ? estimate : `实扣 ${formatCredits(chargedPoints)}`;
  // The dot before the error belongs to the cost if there is one, otherwise to the error, so it
  // appears exactly once.
  return (
    <small className={styles.facts}>
      {textOutput ? '文本结果' : result}
      {cost && (
        <>
          {' · '}
          <span className={styles.cost}>
            {cost}
            {error && ' ·'}
          </span>
        </>
      )}
      {error && `${cost ? '' : ' ·'} ${error}`}
    </small>
  );
}
