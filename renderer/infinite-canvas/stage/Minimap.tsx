import { deriveOnce } from '../../../shared/deriveOnce.ts';
import { isRestoringActiveProject } from '../project/isRestoringActiveProject.ts';
import { createDerivation } from '../createDerivation.ts';
import { useCanvas, useCanvasState } from '../useCanvas.ts';
import type { CanvasState } from '../CanvasState.ts';
import { deriveSelectedIds } from './chosenCards.ts';
import { canvasWorldSize, minimapViewportRect } from './canvasViewport.ts';
import styles from './Minimap.module.css';
import { ScrolledSheet } from './ScrolledSheet.tsx';
import { deriveStageNodes, type StageNode } from './stageNodes.ts';

const mapSize = { width: 160, height: 84 };

const drawCard = deriveOnce(
  ({ rect: { x, y, width, height } }: StageNode) => `M${x} ${y}h${width}v${height}h${-width}z`,
);

/** The selected nodes are drawn apart: a gesture moves no others. */
const createShape = (isSelected: boolean) =>
  createDerivation(
    (state: CanvasState) => [deriveStageNodes(state), deriveSelectedIds(state)] as const,
    (nodes, selectedIds) =>
      [...nodes.values()]
        .filter(({ node }) => selectedIds.has(node.id) === isSelected)
        .map(drawCard)
        .join(''),
  );
const deriveSelectedShape = createShape(true);
const deriveOthersShape = createShape(false);

/** Where the view lies in the world. */
export function Minimap() {
  const { stage } = useCanvas();
  const view = useCanvasState(({ viewport, stageSize }) => minimapViewportRect(viewport, stageSize));
  const { shape, nodeCount, edgeCount } = useCanvasState((state) => {
    if (isRestoringActiveProject(state)) return { shape: '', nodeCount: 0, edgeCount: 0 };
    const { workflowNodes, workflowEdges } = state.project;
    return { shape: deriveOthersShape(state), nodeCount: workflowNodes.length, edgeCount: workflowEdges.length };
  });
  const selectedShape = useCanvasState(deriveSelectedShape);
  return (
    <div data-stage-part className={styles.map}>
      {/* oxlint-disable-next-line jsx-a11y/no-static-element-interactions -- the button “适应” and the wheel do the same */}
      <div
        className={styles.track}
        style={mapSize}
        onPointerDown={(event) => {
          event.stopPropagation();
          stage.handleMinimapPointerDown(event);
        }}
      >
        <svg viewBox={`0 0 ${canvasWorldSize.width} ${canvasWorldSize.height}`} preserveAspectRatio="none" aria-hidden>
          <path d={shape} />
          <path d={selectedShape} />
        </svg>
        <ScrolledSheet x={(view.left / 100) * mapSize.width} y={(view.top / 100) * mapSize.height}>
          <div
            className={styles.view}
            style={{
              width: (view.width / 100) * mapSize.width,
              height: (view.height / 100) * mapSize.height,
            }}
          />
        </ScrolledSheet>
      </div>
      <p>
        <strong>MAP</strong>
        {nodeCount} 节点 / {edgeCount} 连线
      </p>
    </div>
  );
}
