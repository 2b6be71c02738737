import { createElement } from 'react';
import { getInfiniteNodeKindIcon } from '../nodes/infiniteNodePalette.ts';
import type { DisplayedCanvasNode } from '../runs/displayedNodes.ts';
import { useCanvas, useCanvasState } from '../useCanvas.ts';
import styles from './NodeOutline.module.css';

interface NodeOutlineProps {
  node: DisplayedCanvasNode;
  width: number;
  height: number;
  isSelected: boolean;
}

const iconSize = 72;
/** On the screen; a smaller one is a mere dot, which takes as long to draw. */
const smallestIcon = 8;

/** A card from afar: it can be chosen and moved, and its state be seen. */
export function NodeOutline({ node, width, height, isSelected }: NodeOutlineProps) {
  const { stage } = useCanvas();
  const { id, title, status, kind } = node;
  const hasIcon = useCanvasState(({ viewport }) => iconSize * viewport.zoom >= smallestIcon);
  return (
    // oxlint-disable-next-line jsx-a11y/click-events-have-key-events, jsx-a11y/no-noninteractive-element-interactions -- a closer view has the controls
    <article
      aria-label={title}
      data-stage-part
      data-status={status}
      data-selected={isSelected || undefined}
      className={styles.outline}
      style={{ width, height }}
      onPointerDown={(event) => stage.startNodeDrag(event, id)}
      {...stage.followNodeDrag(id)}
      onClick={(event) => {
        if (!stage.shouldSuppressClick()) stage.selectCanvasNode(id, event.ctrlKey || event.metaKey);
      }}
      onContextMenu={(event) => stage.openNodeContextMenu(event, node)}
    >
      {hasIcon && createElement(getInfiniteNodeKindIcon(kind), { size: iconSize, 'aria-hidden': true })}
      {title}
    </article>
  );
}
