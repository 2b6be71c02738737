import type { CSSProperties, ReactNode } from 'react';
import { isRestoringActiveProject } from '../project/isRestoringActiveProject.ts';
import { useCanvas, useCanvasState } from '../useCanvas.ts';
import styles from './CanvasStage.module.css';
import { EdgeLayer } from './EdgeLayer.tsx';
import { createImageDropTarget } from './imageDrags.ts';
import { Minimap } from './Minimap.tsx';
import { NodeLayer } from './NodeLayer.tsx';
import { ScrolledSheet } from './ScrolledSheet.tsx';
import { StageMenus } from './StageMenus.tsx';

interface CanvasStageProps {
  /** Behind the cards, in the units of the world. */
  frames?: ReactNode;
  /** On the stage itself, such as what it says while it is empty. */
  children?: ReactNode;
}

/** The table on which the nodes lie. While the board is shown it waits out of sight, as the user left it. */
export function CanvasStage({ frames, children }: CanvasStageProps) {
  const { frame, stage, runs } = useCanvas();
  const isHidden = useCanvasState(({ canvasViewMode }) => canvasViewMode === 'production');
  const isRestoring = useCanvasState(isRestoringActiveProject);

  const attach = (element: HTMLDivElement | null): (() => void) | undefined => {
    if (!element) return undefined;
    const detachFrame = frame.attachStage(element);
    // React listens to the wheel in a way that can't keep the page from zooming.
    element.addEventListener('wheel', stage.handleStageWheel, { passive: false });
    return () => {
      element.removeEventListener('wheel', stage.handleStageWheel);
      detachFrame();
    };
  };

  return (
    // oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions -- the cards, ports and menus on it are the controls
    <div
      ref={attach}
      hidden={isHidden}
      role="region"
      aria-label="画布"
      // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- its menu and its keys work with the keyboard too
      tabIndex={0}
      className={styles.stage}
      onPointerDown={stage.handleStagePointerDown}
      onMouseDown={(event) => {
        if (event.button === 1) event.preventDefault(); // Windows would begin to scroll by itself
      }}
      onPointerMove={stage.handleStagePointerMove}
      onPointerUp={stage.handleStagePointerUp}
      onPointerLeave={stage.handleStagePointerUp}
      onPointerCancel={stage.handleStagePointerUp}
      onContextMenu={stage.openStageContextMenu}
      onBlur={({ target }) => {
        // The browser looks for a forgotten caret among all cards, in every frame.
        if (target !== document.activeElement) getSelection()?.empty();
      }}
      {...createImageDropTarget((paths, event) => {
        const { x, y } = stage.toWorldPoint(event);
        void runs.createQueueNodeFromImages(paths, { x: Math.round(x), y: Math.round(y) });
      })}
    >
      <World>
        {!isRestoring && <EdgeLayer />}
        {frames}
        {!isRestoring && <NodeLayer />}
      </World>
      {children}
      <Marquee />
      <StageMenus />
      <Minimap />
    </div>
  );
}

/** What lies in it keeps its place and size; the view moves and scales it as a whole. */
function World({ children }: { children: ReactNode }) {
  const { stage } = useCanvas();
  const { panX, panY, zoom } = useCanvasState(({ viewport }) => viewport);
  const gap = 24 * zoom;
  const dots = {
    backgroundImage: 'var(--dot)',
    backgroundSize: `${gap}px ${gap}px`,
    opacity: Math.min(1, Math.max(0, (zoom - 0.25) / 0.15)),
  };
  return (
    <ScrolledSheet x={panX} y={panY} ground={dots} onMove={stage.followSheet}>
      <div
        className={styles.world}
        style={{ transform: `scale(${zoom})`, '--screen-pixel': `${1 / zoom}px` } as CSSProperties}
      >
        {children}
      </div>
    </ScrolledSheet>
  );
}

function Marquee() {
  const rect = useCanvasState(({ marqueeRect }) => marqueeRect);
  if (!rect) return null;
  const { x, y, width, height } = rect;
  return <div className={styles.marquee} style={{ left: x, top: y, width, height }} />;
}
