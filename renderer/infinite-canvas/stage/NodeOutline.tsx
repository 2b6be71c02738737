import { classNames } from '../../ui/classNames.ts';
import corners from '../../ui/corners.module.css';
import { NodeKindIcon } from '../nodes/NodeKindIcon.tsx';
import { useCanvas, useCanvasState } from '../useCanvas.ts';
import styles from './NodeOutline.module.css';
import { deriveStageNodes } from './stageNodes.ts';

/** A card from afar: it can be chosen and moved, and its state be seen. */
export function NodeOutline({ id }: { id: string }) {
  const { stage } = useCanvas();
  const stageNode = useCanvasState((state) => deriveStageNodes(state).get(id));
  const isSelected = useCanvasState(
    ({ selectedNodeId, selectedNodeIds }) => selectedNodeId === id || selectedNodeIds.includes(id),
  );
  if (!stageNode) return null;
  const { node, rect } = stageNode;
  const { title, kind, status } = node;
  return (
    // oxlint-disable-next-line jsx-a11y/click-events-have-key-events, jsx-a11y/no-noninteractive-element-interactions -- a closer view has the controls
    <article
      aria-label={title}
      data-stage-part
      data-status={status}
      className={classNames(styles.outline, corners.around, corners.nodeCard, isSelected && corners.chosen)}
      style={{ width: rect.width, height: rect.height, transform: `translate(${rect.x}px, ${rect.y}px)` }}
      onPointerDown={(event) => stage.startNodeDrag(event, id)}
      onPointerMove={(event) => stage.moveNodeDrag(event, id)}
      onPointerUp={stage.endNodeDrag}
      onPointerCancel={stage.endNodeDrag}
      onLostPointerCapture={stage.endNodeDrag}
      onClick={(event) => {
        if (!stage.shouldSuppressClick()) stage.selectCanvasNode(id, event.ctrlKey || event.metaKey);
      }}
      onContextMenu={(event) => stage.openNodeContextMenu(event, node)}
    >
      <NodeKindIcon kind={kind} size={64} />
      {title}
    </article>
  );
}
