/*
 * Puts the canvas screen together around one long-lived canvas object. The object is created on
 * the first render, receives later props through its store and is handed to the parts below by
 * context. Those parts select what they need from the store and call the object's controllers, so
 * an action comes back to the screen as a change of state.
 */
import { useEffect, useLayoutEffect, useState } from 'react';
import { deriveGroupFrames } from './arrangement/groupFrames.ts';
import { InfiniteGroupFrames } from './arrangement/InfiniteGroupFrames.tsx';
import { ProductionBoardView } from './board/ProductionBoardView.tsx';
import type { InfiniteCanvasWorkspaceProps } from './InfiniteCanvasWorkspaceProps.ts';
import { createCanvasWorkspace } from './createCanvasWorkspace.ts';
import styles from './InfiniteCanvasWorkspace.module.css';
import { InfiniteRunConfirmDialog } from './runs/InfiniteRunConfirmDialog.tsx';
import { CanvasStatus } from './screen/CanvasStatus.tsx';
import { CanvasTopBar } from './screen/CanvasTopBar.tsx';
import { EmptyStage } from './screen/EmptyStage.tsx';
import { CanvasStage } from './stage/CanvasStage.tsx';
import { CanvasReference, useCanvas, useCanvasState } from './useCanvas.ts';

/** The node graph of one workflow project, and the board that shows its runs. */
export function InfiniteCanvasWorkspace(props: InfiniteCanvasWorkspaceProps) {
  // The initializer keeps one canvas, with its store, for as long as the component is mounted. The
  // props passed here are only the first ones.
  const [canvas] = useState(() => createCanvasWorkspace(window.lensmora, props));
  // Layout effects run before the effects of the same commit, so the store holds the current props
  // by the time the canvas starts.
  useLayoutEffect(() => canvas.store.set({ props }), [canvas, props]);
  // What `start` returns goes to React as the effect's cleanup. Strict mode runs effects twice in
  // development, so starting has to work again after a cleanup.
  useEffect(() => canvas.start(), [canvas]);
  return (
    <CanvasReference value={canvas}>
      <div className={styles.workspace}>
        <CanvasTopBar />
        <div className={styles.views}>
          <CanvasStage frames={<GroupFrames />}>
            <EmptyStage />
          </CanvasStage>
          <Board />
          <CanvasStatus />
        </div>
      </div>
      <RunConfirmation />
    </CanvasReference>
  );
}

/**
 * Its own component because the context can be read only below the provider that the workspace
 * renders.
 */
function GroupFrames() {
  const { arrangement } = useCanvas();
  const groups = useCanvasState(deriveGroupFrames);
  return (
    <InfiniteGroupFrames
      groups={groups}
      onToggle={arrangement.toggleCanvasGroup}
      onRemove={arrangement.ungroupCanvasNodes}
    />
  );
}

function Board() {
  // Outside the production view the board is unmounted, so whatever it keeps in component state is
  // gone when it returns.
  const isShown = useCanvasState(({ canvasViewMode }) => canvasViewMode === 'production');
  return isShown && <ProductionBoardView />;
}

/** Asks before the whole workflow runs. */
function RunConfirmation() {
  const { runs } = useCanvas();
  const { state, confirming } = useCanvasState(({ runConfirmation, runConfirming }) => ({
    state: runConfirmation,
    confirming: runConfirming,
  }));
  if (!state) return null;
  return (
    <InfiniteRunConfirmDialog
      state={state}
      confirming={confirming}
      onCancel={runs.cancelWorkflowRun}
      onConfirm={() => void runs.confirmWorkflowRun()}
    />
  );
}
