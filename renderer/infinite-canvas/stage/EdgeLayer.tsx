/*
 * Draws the edges in three groups, by how a gesture affects them: one inside `ChosenLayer`, which
 * shifts it as a whole, and two outside it. Each group takes its edges in view from the canvas
 * state. Near by, every edge is a line with a wide hit area of its own; from afar the lines are
 * joined into bundles, and only selected or running edges are drawn singly as well.
 */
import { Fragment } from 'react';
import { useCanvas, useCanvasState } from '../useCanvas.ts';
import { bundlePaths } from './bundlePaths.ts';
import { ChosenLayer } from './ChosenLayer.tsx';
import styles from './EdgeLayer.module.css';
import { deriveRunningEdgeIds, type EdgeMotion, selectEdgesInView } from './stageEdges.ts';
import { selectIsFromAfar } from './stageView.ts';

/** The edges, below the cards. */
export function EdgeLayer() {
  return (
    <>
      <EdgeLines motion="stretched" />
      <ChosenLayer>
        <EdgeLines motion="moved" />
      </ChosenLayer>
      <EdgeLines motion="still" />
    </>
  );
}

/** Lines keep their thickness whatever the zoom. */
function EdgeLines({ motion }: { motion: EdgeMotion }) {
  // Each motion has its own selector, and `motion` must stay the same for a mounted component, as
  // it does in `EdgeLayer`.
  const edges = useCanvasState(selectEdgesInView[motion]);
  const selectedId = useCanvasState(({ selectedEdgeId }) => selectedEdgeId);
  const runningIds = useCanvasState(deriveRunningEdgeIds);
  const isFromAfar = useCanvasState(selectIsFromAfar);
  // The still group stays even without edges, because it carries the label for all of them. The
  // other two vanish when empty.
  if (motion !== 'still' && edges.size === 0) return null;
  // The bundles hold all edges of the group, the selected and running ones too. Those are drawn
  // again after the bundles, so that their marks lie on top.
  const bundles = isFromAfar ? bundlePaths(edges) : [];
  // With 300 edges, of which one is selected and two others run, the view from afar has three
  // single edges beside the bundles; near by it has all 300 and no bundles.
  const singleEdges = [...edges].filter(({ id }) => !isFromAfar || id === selectedId || runningIds.has(id));
  return (
    <svg aria-label={motion === 'still' ? '工作流连线' : undefined} className={styles.layer} data-motion={motion}>
      {bundles.map(([cell, path]) => (
        <path key={cell} d={path} className={styles.line} />
      ))}
      {singleEdges.map(({ id, path }) => (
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
  // A press stops here, or the stage would handle it as a press on itself. Selecting waits for the
  // click, and the right button opens the menu of the edge. From afar no such path is drawn, so
  // edges can't be taken hold of there.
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
