import { createElement } from 'react';
import { getInfiniteNodeKindIcon } from '../nodes/infiniteNodePalette.ts';
import type { DisplayedCanvasNode } from '../runs/displayedNodes.ts';
import type { CanvasState } from '../CanvasState.ts';
import { useCanvas } from '../useCanvas.ts';
import styles from './NodeOutline.module.css';

interface NodeOutlineProps {
  node: DisplayedCanvasNode;
  width: number;
  height: number;
  isSelected: boolean;
  hasIcon: boolean;
}

const iconSize = 72;
/** On the screen; a smaller one is a mere dot, which takes as long to draw. */
const smallestIcon = 8;

/** Asked once for all: hundreds of listeners would slow down every change. */
export const selectHasIcons = ({ viewport }: CanvasState): boolean => iconSize * viewport.zoom >= smallestIcon;

/** A card from afar: it can be chosen and moved, and its state be seen. */
export function NodeOutline({ node, width, height, isSelected, hasIcon }: NodeOutlineProps) {
  const { stage } = useCanvas();
  const { id, title, status, kind } = node;
  return (
    // oxlint-disable-next-line jsx-a11y/click-events-have-key-events, jsx-a11y/no-noninteractive-element-interactions -- a closer view has the controls
    <article
      aria-label={title}
      data-stage-part
      data-status={status}
      data-selected={isSelected || undefined}
      className={styles.outline}
      style={{ width, height }}
      onPointerDown={(event) => {
        if (event.button === 0 && (event.ctrlKey || event.metaKey)) stage.selectCanvasNode(id, true);
        stage.startNodeDrag(event, id);
      }}
      onClick={({ ctrlKey, metaKey }) => {
        if (!ctrlKey && !metaKey && !stage.shouldSuppressClick()) stage.selectCanvasNode(id, false);
      }}
      onContextMenu={(event) => stage.openNodeContextMenu(event, node)}
    >
      {hasIcon && createElement(getInfiniteNodeKindIcon(kind), { size: iconSize, 'aria-hidden': true })}
      {title}
    </article>
  );
}
