import { listPromptModels } from '../../page/promptModels.ts';
import type { CanvasState } from '../CanvasState.ts';
import { InfiniteCanvasNodeCard } from '../nodes/InfiniteCanvasNodeCard.tsx';
import { nodeRunButtonState } from '../runs/localNodeRuns.ts';
import { deriveNodeCosts, deriveNodeOrders } from '../runs/nodeCosts.ts';
import { deriveQueueImageNames } from '../runs/queueNodeImages.ts';
import { isWorkflowRunning } from '../runs/runSelection.ts';
import { useCanvas, useCanvasState } from '../useCanvas.ts';
import { startInfiniteImageDrag } from './imageDrags.ts';
import styles from './NodeLayer.module.css';
import { NodeOutline } from './NodeOutline.tsx';
import { deriveStageNodes, type StageNode } from './stageNodes.ts';
import { selectCardsInView } from './stageView.ts';
import { useGrowingSet } from './useGrowingSet.ts';

/** Where more are in view none could be read, and they are drawn from afar. */
const mostReadableCards = 80;

/** The cards that are in view. */
export function NodeLayer() {
  const cards = useCanvasState(selectCardsInView);
  const selectedIds = useCanvasState(({ selectedNodeId, selectedNodeIds }) => [selectedNodeId, ...selectedNodeIds]);
  const readableIds = useGrowingSet(cards.size > mostReadableCards ? [] : Array.from(cards, ({ node }) => node.id));
  const selected = new Set(selectedIds);
  return Array.from(cards, (card) => {
    const { id } = card.node;
    return <PlacedCard key={id} card={card} isReadable={readableIds.has(id)} isSelected={selected.has(id)} />;
  });
}

interface PlacedCardProps {
  card: StageNode;
  isReadable: boolean;
  isSelected: boolean;
}

/** A card that is only moved is not drawn anew. */
function PlacedCard({ card: { node, rect }, isReadable, isSelected }: PlacedCardProps) {
  const { x, y, width, height } = rect;
  return (
    <div className={styles.place} data-selected={isSelected || undefined} style={{ left: x, top: y }}>
      {isReadable ? (
        <NodeCard id={node.id} />
      ) : (
        <NodeOutline node={node} width={width} height={height} isSelected={isSelected} />
      )}
    </div>
  );
}

function NodeCard({ id }: { id: string }) {
  const { stage, nodes, runs, store, localGenerations, tellFailure } = useCanvas();
  const card = useCanvasState((state) => {
    const stageNode = deriveStageNodes(state).get(id);
    if (!stageNode) return undefined;
    const { node, rect, connectedInputPorts } = stageNode;
    return { node, rect: { ...rect, x: 0, y: 0 }, connectedInputPorts };
  });
  const { promptServiceConfig, ...catalogues } = useCanvasState(({ props }) => ({
    managedImageModels: props.managedImageModels,
    domesticImageModels: props.domesticImageModels,
    managedVideoModels: props.managedVideoModels,
    promptServiceConfig: props.promptServiceConfig,
  }));
  const facts = useCanvasState((state) => {
    const { selectedNodeId, selectedNodeIds, connectingPort } = state;
    return {
      costEstimate: deriveNodeCosts(state).get(id),
      order: deriveNodeOrders(state).get(id),
      pendingCandidateOutputIndex: findPendingOutput(state, id),
      runControl: nodeRunButtonState({ id }, localGenerations.get(id), isWorkflowRunning(state)),
      selected: selectedNodeId === id || selectedNodeIds.includes(id),
      connectingPort,
    };
  });
  const imageNames = useCanvasState(deriveQueueImageNames);
  if (!card) return null;
  return (
    <InfiniteCanvasNodeCard
      {...card}
      {...catalogues}
      {...facts}
      candidateSet={card.node.candidateSet}
      runtimeEstimatedPoints={card.node.estimatedPoints}
      chargedPoints={card.node.chargedPoints}
      imageNames={imageNames}
      promptModels={listPromptModels(promptServiceConfig)}
      zoom={1}
      onPointerDown={stage.startNodeDrag}
      onPointerMove={stage.moveNodeDrag}
      onPointerUp={stage.endNodeDrag}
      shouldSuppressClick={stage.shouldSuppressClick}
      onSelect={stage.selectCanvasNode}
      onPortClick={stage.handlePortClick}
      onAddAdjacent={(node, side, kind) => stage.addCanvasNode(kind, undefined, { nodeId: node.id, side })}
      onAttachImage={(nodeId) => void nodes.pickUploadNodeImage(nodeId)}
      onDropUploadImages={(nodeId, paths) => void nodes.dropUploadNodeImage(nodeId, paths)}
      onImportQueueImages={(nodeId) => void runs.importQueueNodeImages(nodeId)}
      onRemoveQueueImage={(nodeId, path) => tellFailure(runs.removeQueueNodeImage(nodeId, path))}
      onToggleQueueImage={(nodeId, path) => tellFailure(runs.toggleQueueNodeImage(nodeId, path))}
      onDropQueueImages={(nodeId, paths) => void runs.dropQueueNodeImages(nodeId, paths)}
      onDragImage={startInfiniteImageDrag}
      onPreviewImage={nodes.previewCanvasNode}
      onAddToGallery={(node, index) => void nodes.addCanvasResultToGallery(node, index)}
      onSelectOutput={(nodeId, index) => void nodes.toggleCandidateOutput(nodeId, index)}
      onOpenRepair={(nodeId, index) => void nodes.openCanvasRepair(nodeId, index)}
      onSetManualRevisionEnabled={(nodeId, index, enabled) =>
        void nodes.setManualRevisionEnabled(nodeId, index, enabled)
      }
      onDismissOutput={(nodeId, index) => void nodes.dismissCandidateOutput(nodeId, index)}
      onRunNode={(nodeId) => tellFailure(runs.runCanvasNode(nodeId))}
      onNodeChange={nodes.changeNode}
      onOpenPromptGenerator={(request) => store.get().props.onOpenPromptGenerator(request)}
      onSelectReference={(nodeId) => void nodes.selectNodeReferenceImage(nodeId)}
      onRemoveReference={(nodeId) => void nodes.setNodeReferenceImage(nodeId, undefined, '节点参考图已移除。')}
      onContextMenu={stage.openNodeContextMenu}
    />
  );
}

function findPendingOutput({ pendingCandidateKey }: CanvasState, nodeId: string): number | undefined {
  const prefix = `${nodeId}:`;
  return pendingCandidateKey?.startsWith(prefix) ? Number(pendingCandidateKey.slice(prefix.length)) : undefined;
}
