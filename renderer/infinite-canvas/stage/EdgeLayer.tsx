import { useCanvas, useCanvasState } from '../useCanvas.ts';
import styles from './EdgeLayer.module.css';
import { deriveRunningEdgeIds } from './stageEdges.ts';
import { selectEdgesInView } from './stageView.ts';

/** The edges, below the cards. Lines keep their thickness whatever the zoom. */
export function EdgeLayer() {
  const edges = useCanvasState(selectEdgesInView);
  const selectedId = useCanvasState(({ selectedEdgeId }) => selectedEdgeId);
  const runningIds = useCanvasState(deriveRunningEdgeIds);
  return (
    <svg aria-label="工作流连线" className={styles.layer}>
      {Array.from(edges, ({ id, path }) => (
        <Edge key={id} id={id} path={path} isSelected={id === selectedId} isRunning={runningIds.has(id)} />
      ))}
    </svg>
  );
}

interface EdgeProps {
  id: string;
  path: string;
  isSelected: boolean;
  isRunning: boolean;
}

function Edge({ id, path, isSelected, isRunning }: EdgeProps) {
  const { stage } = useCanvas();
  return (
    <>
      <path d={path} className={styles.line} data-selected={isSelected || undefined} />
      {isRunning && <path d={path} className={styles.flow} />}
      {/* oxlint-disable-next-line jsx-a11y/click-events-have-key-events, jsx-a11y/no-static-element-interactions -- edges are made and removed with the pointer */}
      <path
        d={path}
        aria-label="选择连线；右键可删除"
        data-stage-part
        className={styles.hitArea}
        onPointerDown={(event) => event.stopPropagation()}
        onClick={(event) => {
          event.stopPropagation();
          stage.selectCanvasEdge(id);
        }}
        onContextMenu={(event) => stage.openEdgeContextMenu(event, id)}
      />
    </>
  );
}
