/*
 * Draws the whole world in small, with the cards as one path, the moved or selected cards as
 * another, and a frame for the part in view. The shapes are derived from the canvas state in
 * steps, so that a drag changes the transform of the second path and needn't join all cards again.
 * A press on the map is handed to the stage.
 */
import { deriveOnce } from '../../../shared/deriveOnce.ts';
import { classNames } from '../../ui/classNames.ts';
import { isRestoringActiveProject } from '../project/isRestoringActiveProject.ts';
import { createDerivation } from '../createDerivation.ts';
import { useCanvas, useCanvasState } from '../useCanvas.ts';
import type { CanvasState } from '../CanvasState.ts';
import { deriveChosenCards, deriveSelectedIds } from './chosenCards.ts';
import { canvasWorldSize, minimapViewportRect } from './canvasViewport.ts';
import styles from './Minimap.module.css';
import { ScrolledSheet } from './ScrolledSheet.tsx';
import { deriveStageNodes, type StageNode, type StageNodes } from './stageNodes.ts';

/**
 * In pixels. The track has this size, and the frame of the view is reckoned from it, while the SVG
 * stretches the world to fill it, whatever its proportions.
 */
const mapSize = { width: 160, height: 84 };

/**
 * In world units, as the view box has them. A card at 10, 20 of 200 by 100 gives `M10
 * 20h200v100h-200z`: right, down, back and closed.
 */
const drawCard = deriveOnce(
  ({ rect: { x, y, width, height } }: StageNode) => `M${x} ${y}h${width}v${height}h${-width}z`,
);

/**
 * Each card's piece begins with its own `M`, so the pieces can be joined into one path. No cards
 * give an empty string.
 */
const drawShape = (nodes: Iterable<StageNode>): string => Array.from(nodes, drawCard).join('');

/** What a gesture moves is drawn apart from the others. From afar it is only shifted. */
const deriveMovedCards = createDerivation(
  (state: CanvasState) => [deriveChosenCards(state).cards, deriveStageNodes(state), deriveSelectedIds(state)] as const,
  (chosen, nodes, selectedIds): StageNodes =>
    chosen.size > 0 ? chosen : new Map([...nodes].filter(([id]) => selectedIds.has(id))),
);

/**
 * The shift isn't among the inputs: it is applied as a transform of the path, so moving farther
 * doesn't change this string by itself.
 */
const deriveMovedShape = createDerivation(
  (state: CanvasState) => [deriveMovedCards(state)] as const,
  (moved) => drawShape(moved.values()),
);

/**
 * Must leave out exactly what `deriveMovedShape` draws, or a card would be seen twice, at its old
 * place and at its new one.
 */
const deriveOthersShape = createDerivation(
  (state: CanvasState) => [deriveStageNodes(state), deriveMovedCards(state)] as const,
  (nodes, moved) => drawShape([...nodes.values()].filter(({ node }) => !moved.has(node.id))),
);

/** Where the view lies in the world. */
export function Minimap() {
  const { stage } = useCanvas();
  // In percent of the world. A `left` of 25 puts the frame at 25 / 100 * 160 = 40 pixels.
  const view = useCanvasState(({ viewport, stageSize }) => minimapViewportRect(viewport, stageSize));
  const { shape, nodeCount, edgeCount } = useCanvasState((state) => {
    // While the last project is being restored, the map shows neither its other cards nor its
    // counts.
    if (isRestoringActiveProject(state)) return { shape: '', nodeCount: 0, edgeCount: 0 };
    const { workflowNodes, workflowEdges } = state.project;
    return { shape: deriveOthersShape(state), nodeCount: workflowNodes.length, edgeCount: workflowEdges.length };
  });
  const movedShape = useCanvasState(deriveMovedShape);
  // In world units too: within the SVG a CSS pixel is one unit of the view box, so no factor is
  // needed.
  const { x, y } = useCanvasState((state) => deriveChosenCards(state).shift);
  return (
    <div data-stage-part className={classNames('floating', styles.map)}>
      {/* oxlint-disable-next-line jsx-a11y/no-static-element-interactions -- the button “适应” and the wheel do the same */}
      <div
        className={styles.track}
        style={mapSize}
        onPointerDown={(event) => {
          // The map lies inside the stage, whose own handler would otherwise take the same press.
          event.stopPropagation();
          stage.handleMinimapPointerDown(event);
        }}
      >
        <svg viewBox={`0 0 ${canvasWorldSize.width} ${canvasWorldSize.height}`} preserveAspectRatio="none" aria-hidden>
          <path d={shape} />
          <path d={movedShape} style={{ transform: `translate(${x}px, ${y}px)` }} />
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
