/*
 * Draws the button that runs a node or cancels its run, with a note on how much a press would
 * order. The run control state picks the label and icon and decides whether the derived order
 * counts at all. A click goes to runCanvasNode in either case, and tellFailure receives what that
 * returns.
 */
import { type LucideIcon, Play, Square } from 'lucide-react';
import { formatCredits } from '../../../shared/creditPricing.ts';
import { Button } from '../../ui/Button.tsx';
import type { NodeRunButtonState } from '../runs/localNodeRuns.ts';
import { deriveNodeOrders, type NodeOrderEstimate } from '../runs/nodeCosts.ts';
import { nameFile } from '../runs/productResults.ts';
import { deriveQueueImageNames } from '../runs/queueNodeImages.ts';
import { useCanvas, useCanvasState } from '../useCanvas.ts';
import styles from './NodeRunButton.module.css';

/**
 * A state without an icon is drawn busy and disabled, so giving 'canceling' or 'running' an icon
 * would also make it clickable.
 */
const looks: Readonly<Record<NodeRunButtonState, { label: string; icon?: LucideIcon }>> = {
  run: { label: '运行', icon: Play },
  cancel: { label: '取消', icon: Square },
  canceling: { label: '取消中' },
  running: { label: '工作流运行中' },
};

/**
 * Used when the node can't be run now or has no derived order; it leads to no note.
 */
const oneOrder: NodeOrderEstimate = { requestCount: 1, isRest: false };

/** Orders what the node makes, or calls the order off. The card's head names the cost of one request. */
export function NodeRunButton({ id }: { id: string }) {
  const { runs, tellFailure } = useCanvas();
  const state = useCanvasState(() => runs.findRunControl(id));
  const order = useCanvasState((canvas) => deriveNodeOrders(canvas).get(id));
  const { label, icon } = looks[state];
  // ownPoints has to be taken out before mendingPoints, whose default reads it. With points 30 and
  // mendingPoints 12 the note says 12, without mendingPoints 30.
  const {
    requestCount,
    isRest,
    otherPhoto,
    points: ownPoints,
    mendingPoints: points = ownPoints,
  } = (state === 'run' && order) || oneOrder;
  const photoName = useCanvasState((canvas) => deriveQueueImageNames(canvas)[nameFile(otherPhoto)]);
  // Three requests at a known price give the count and the sum, and a rest is marked as such even
  // when it is a single one. Otherwise the note names the other photo, or is left out if there is
  // none.
  const scope =
    (requestCount > 1 || isRest) && points !== undefined
      ? `${isRest ? '还差 ' : ''}${requestCount} 张商品 · ${formatCredits(points)}`
      : otherPhoto && `只做 ${photoName ?? '勾选的商品图'}`;
  return (
    <Button
      data-card-action
      data-state={state}
      icon={icon}
      isBusy={!icon}
      disabled={!icon}
      title={scope}
      className={styles.button}
      onClick={({ detail }) => {
        // Whoever clicks twice out of habit doesn't mean to cancel.
        if (detail < 2) tellFailure(runs.runCanvasNode(id));
      }}
    >
      {label}
      {scope && <small aria-hidden>{scope}</small>}
    </Button>
  );
}
