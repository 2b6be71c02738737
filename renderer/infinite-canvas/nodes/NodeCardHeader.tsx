/*
 * Draws the head of a node's card: kind icon, title or rename field, status line and cost. The
 * cost estimate is derived from the canvas state and everything else comes from the displayed
 * node. A new title goes out through nodes.changeNode and is not kept here, so the heading shows
 * it once the node prop brings it back. The one piece of local state says whether TitleInput
 * stands in place of the heading and its pencil button.
 */
import { Pencil } from 'lucide-react';
import { createElement, useEffect, useRef, useState } from 'react';
import { formatCredits } from '../../../shared/creditPricing.ts';
import type { NodeCostEstimate } from '../../../shared/infiniteCanvas/estimateInfiniteCanvasNodeCost.ts';
import type { WorkflowNodeStatus } from '../../../shared/records/workflow.ts';
import { IconButton } from '../../ui/IconButton.tsx';
import type { DisplayedCanvasNode } from '../runs/displayedNodes.ts';
import { deriveNodeCosts } from '../runs/nodeCosts.ts';
import { useCanvas, useCanvasState } from '../useCanvas.ts';
import { getInfiniteNodeKindIcon } from './infiniteNodePalette.ts';
import styles from './NodeCardHeader.module.css';
import { isRunnableNodeKind } from './nodeKinds.ts';
import { nodeStatusLabel } from './statusLabels.ts';

export function NodeCardHeader({ node }: { node: DisplayedCanvasNode }) {
  const { nodes } = useCanvas();
  // Undefined if the derived map has no entry for this node; describeCost then falls back on what
  // the node itself carries.
  const costEstimate = useCanvasState((state) => deriveNodeCosts(state).get(node.id));
  const { kind, title, stale } = node;
  const status = findShownStatus(node);
  const [isRenaming, setIsRenaming] = useState(false);
  const cost = describeCost(node, costEstimate);
  // Enter and leaving the field both end here. Blank or unchanged text writes nothing but still
  // closes the field: " Cover " trims to "Cover", and if that is the title already, the node is
  // left alone.
  const rename = (text: string): void => {
    const newTitle = text.trim();
    if (newTitle && newTitle !== title) nodes.changeNode(node.id, { title: newTitle });
    setIsRenaming(false);
  };
  return (
    <header className={styles.header}>
      <span className={styles.icon}>
        {createElement(getInfiniteNodeKindIcon(kind), { size: 14, 'aria-hidden': true })}
      </span>
      <div className={styles.names}>
        {isRenaming ? (
          <TitleInput title={title} onCommit={rename} onCancel={() => setIsRenaming(false)} />
        ) : (
          <div className={styles.title}>
            <h3 title={title} className="one-line">
              {title}
            </h3>
            <IconButton
              data-card-action
              icon={Pencil}
              iconSize={11}
              label="重命名节点"
              aria-label={`重命名${title}`}
              className={styles.rename}
              onClick={() => setIsRenaming(true)}
            />
          </div>
        )}
        <p className={styles.status} data-status={status}>
          {nodeStatusLabel(status)}
          {stale && isRunnableNodeKind(kind) && ' · 待更新'}
        </p>
      </div>
      {cost && (
        <span className={styles.cost} title={costEstimate?.formula}>
          {cost}
        </span>
      )}
    </header>
  );
}

/** What only holds pictures is never run: it is done as soon as it has some. */
function findShownStatus({ kind, status, queueImagePaths, resultPath }: DisplayedCanvasNode): WorkflowNodeStatus {
  if (isRunnableNodeKind(kind)) return status;
  // An empty queue has length 0 and so counts as no pictures, which leaves the decision to
  // resultPath.
  return queueImagePaths?.length || resultPath ? 'done' : 'idle';
}

interface TitleInputProps {
  title: string;
  onCommit: (title: string) => void;
  onCancel: () => void;
}

/** What is typed stays, whatever happens to the node's title meanwhile. */
function TitleInput({ title, onCommit, onCancel }: TitleInputProps) {
  const inputRef = useRef<HTMLInputElement>(null);
  // Runs on mount only. Selecting again on a later render would let the next key replace what has
  // been typed so far.
  useEffect(() => inputRef.current?.select(), []);
  return (
    <input
      ref={inputRef}
      data-card-action
      aria-label="节点名称"
      maxLength={80}
      defaultValue={title}
      className={styles.input}
      onBlur={(event) => onCommit(event.currentTarget.value)}
      onKeyDown={(event) => {
        // While an input method is composing, Enter and Escape belong to it. Without this,
        // confirming Chinese characters with Enter would commit a half-written title.
        if (event.nativeEvent.isComposing) return;
        if (event.key === 'Enter') {
          event.preventDefault(); // else it presses the button that takes the field's place
          onCommit(event.currentTarget.value);
        }
        if (event.key === 'Escape') onCancel();
      }}
    />
  );
}

/** What was charged, else what the run or the price list expects. */
function describeCost(
  { kind, chargedPoints, estimatedPoints }: DisplayedCanvasNode,
  costEstimate: NodeCostEstimate | undefined,
): string | null {
  // Compared with undefined, so a charge of 0 is still shown as charged.
  if (chargedPoints !== undefined) return `实扣 ${formatCredits(chargedPoints)}`;
  const isTextNode = kind === 'promptExtract';
  const estimate = costEstimate?.estimatedPoints;
  // A promptExtract node prefers the derived estimate, other kinds the node's own number. With 12
  // on the node and 10 derived, promptExtract shows 10 and the rest show 12. A 0 counts as a
  // number on either side.
  const points = isTextNode ? (estimate ?? estimatedPoints) : (estimatedPoints ?? estimate);
  if (points === undefined) return null;
  return `${isTextNode ? '预留' : '预计'} ${formatCredits(points)}`;
}
