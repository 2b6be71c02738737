import type { CSSProperties } from 'react';
import { useCanvas, useCanvasState } from '../useCanvas.ts';
import styles from './EdgeLayer.module.css';
import { deriveRunningEdgeIds, deriveStageEdges } from './stageEdges.ts';
import { isInView } from './stageView.ts';

/** The edges, below the cards. Lines keep their thickness whatever the zoom. */
export function EdgeLayer() {
  const zoom = useCanvasState(({ viewport }) => viewport.zoom);
  const edges = useCanvasState((state) => deriveStageEdges(state).filter(({ bounds }) => isInView(state, bounds)));
  return (
    <svg aria-label="工作流连线" className={styles.layer} style={{ '--line': `${1 / zoom}px` } as CSSProperties}>
      {edges.map(({ id, path }) => (
        <Edge key={id} id={id} path={path} />
      ))}
    </svg>
  );
}

function Edge({ id, path }: { id: string; path: string }) {
  const { stage } = useCanvas();
  const isSelected = useCanvasState(({ selectedEdgeId }) => selectedEdgeId === id);
  const isRunning = useCanvasState((state) => deriveRunningEdgeIds(state).has(id));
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
