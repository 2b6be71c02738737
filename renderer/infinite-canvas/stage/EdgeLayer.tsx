import { Fragment } from 'react';
import { useCanvas, useCanvasState } from '../useCanvas.ts';
import styles from './EdgeLayer.module.css';
import { deriveRunningEdgeIds } from './stageEdges.ts';
import { selectEdgesInView, selectIsFromAfar } from './stageView.ts';

/** The edges, below the cards. Lines keep their thickness whatever the zoom. */
export function EdgeLayer() {
  const edges = useCanvasState(selectEdgesInView);
  const selectedId = useCanvasState(({ selectedEdgeId }) => selectedEdgeId);
  const runningIds = useCanvasState(deriveRunningEdgeIds);
  const isFromAfar = useCanvasState(selectIsFromAfar);
  return (
    <svg aria-label="工作流连线" className={styles.layer}>
      {Array.from(edges, ({ id, path }) => (
        <Fragment key={id}>
          <path d={path} className={styles.line} data-selected={id === selectedId || undefined} />
          {runningIds.has(id) && <path d={path} className={styles.flow} />}
          {!isFromAfar && <EdgeControl id={id} path={path} />}
        </Fragment>
      ))}
    </svg>
  );
}

/** What the pointer takes hold of; wider than the line. */
function EdgeControl({ id, path }: { id: string; path: string }) {
  const { stage } = useCanvas();
  return (
    // oxlint-disable-next-line jsx-a11y/click-events-have-key-events, jsx-a11y/no-static-element-interactions -- edges are made and removed with the pointer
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
  );
}
