import type { MouseEvent, PointerEvent } from 'react';
import { useRef } from 'react';
import type { DomesticImageModelDefinition } from '../../../shared/domesticImageModels.ts';
import type { NodeCostEstimate } from '../../../shared/infiniteCanvas/estimateInfiniteCanvasNodeCost.ts';
import type { CanvasRect } from '../../../shared/infiniteCanvas/infiniteCanvasLayout.ts';
import type { ManagedImageModel, ManagedVideoModel } from '../../../shared/records/models.ts';
import type { WorkflowNode, WorkflowNodeKind } from '../../../shared/records/workflow.ts';
import type { PromptGeneratorRequest } from '../../page/AppState.ts';
import { classNames } from '../../ui/classNames.ts';
import corners from '../../ui/corners.module.css';
import type { PromptModel } from '../../page/promptModels.ts';
import type { CanvasState } from '../CanvasState.ts';
import type { DisplayedCanvasNode } from '../runs/displayedNodes.ts';
import type { NodeRunButtonState } from '../runs/localNodeRuns.ts';
import type { NodeOrder } from '../runs/nodeCosts.ts';
import type { CanvasPort, NodeSide } from '../stage/canvasPorts.ts';
import { createImageDropTarget, type ImageDragStart } from '../stage/imageDrags.ts';
import type { CanvasCandidateSet } from './buildCanvasCandidateSet.ts';
import styles from './InfiniteCanvasNodeCard.module.css';
import { NodeCardBody } from './NodeCardBody.tsx';
import { NodeCardHeader } from './NodeCardHeader.tsx';
import { isModelNodeKind } from './nodeKinds.ts';
import { NodePorts } from './NodePorts.tsx';
import { NodeResults } from './NodeResults.tsx';
import { NodeRunButton } from './NodeRunButton.tsx';
import { NodeSideMenus } from './NodeSideMenus.tsx';

export interface InfiniteCanvasNodeCardProps {
  node: DisplayedCanvasNode;
  managedImageModels: readonly ManagedImageModel[];
  domesticImageModels: readonly DomesticImageModelDefinition[];
  managedVideoModels: readonly ManagedVideoModel[];
  promptModels: readonly PromptModel[];
  costEstimate?: NodeCostEstimate | null;
  /** Of the node's step in the run that is shown. */
  runtimeEstimatedPoints?: number;
  chargedPoints?: number;
  candidateSet: CanvasCandidateSet;
  /** The output whose choice is being stored. */
  pendingCandidateOutputIndex?: number;
  runControl: NodeRunButtonState;
  /** What a press on the run button orders. */
  order?: NodeOrder;
  /** The names of a queue's images, by their paths. */
  imageNames?: Readonly<Record<string, string>>;
  rect: CanvasRect;
  zoom: number;
  selected: boolean;
  connectingPort: CanvasState['connectingPort'];
  connectedInputPorts: readonly string[];
  onPointerDown: (event: PointerEvent, nodeId: string) => void;
  onPointerMove: (event: PointerEvent, nodeId: string) => void;
  onPointerUp: (event: PointerEvent) => void;
  /** A drag has just ended. */
  shouldSuppressClick: () => boolean;
  onSelect: (nodeId: string, additive: boolean) => void;
  onPortClick: (node: WorkflowNode, port: CanvasPort) => void;
  onAddAdjacent: (node: WorkflowNode, side: NodeSide, kind: WorkflowNodeKind) => void;
  onAttachImage: (nodeId: string) => void;
  onDropUploadImages: (nodeId: string, paths: string[]) => void;
  onImportQueueImages: (nodeId: string) => void;
  onRemoveQueueImage: (nodeId: string, path: string) => void;
  onToggleQueueImage: (nodeId: string, path: string) => void;
  onDropQueueImages: (nodeId: string, paths: string[]) => void;
  onDragImage: ImageDragStart;
  onPreviewImage: (node: DisplayedCanvasNode, outputIndex?: number) => void;
  onAddToGallery: (node: DisplayedCanvasNode, outputIndex?: number) => void;
  onSelectOutput: (nodeId: string, outputIndex: number) => void;
  onOpenRepair: (nodeId: string, outputIndex: number) => void;
  onSetManualRevisionEnabled: (nodeId: string, outputIndex: number, enabled: boolean) => void;
  onDismissOutput: (nodeId: string, outputIndex: number) => void;
  onRunNode: (nodeId: string) => void;
  onNodeChange: (nodeId: string, patch: Partial<WorkflowNode>, options?: { remember?: boolean }) => void;
  onOpenPromptGenerator: (request: PromptGeneratorRequest) => void;
  onSelectReference: (nodeId: string) => void;
  onRemoveReference: (nodeId: string) => void;
  onContextMenu: (event: MouseEvent, node: DisplayedCanvasNode) => void;
}

/** What stands in an action area is used there: it neither moves nor selects the card. */
const isAction = ({ target }: { target: EventTarget }): boolean =>
  target instanceof Element && target.closest('[data-card-action]') !== null;

/** One node of the workflow, with its settings and its results. */
export function InfiniteCanvasNodeCard(props: InfiniteCanvasNodeCardProps) {
  const { node, rect, zoom, selected, runControl, onSelect, onAttachImage, onPointerUp } = props;
  const { id, kind, status, error } = node;
  const ignoresClick = useRef(false);
  const isUpload = kind === 'upload';

  const click = (event: MouseEvent): void => {
    const isIgnored = ignoresClick.current || props.shouldSuppressClick() || isAction(event);
    ignoresClick.current = false;
    if (isIgnored) return;
    onSelect(id, false);
    if (isUpload) onAttachImage(id);
  };

  return (
    // oxlint-disable-next-line jsx-a11y/click-events-have-key-events, jsx-a11y/no-noninteractive-element-interactions -- the card's buttons and fields work with the keyboard
    <article
      aria-label={node.title}
      data-stage-part
      data-kind={kind}
      data-status={status}
      data-selected={selected || undefined}
      className={classNames(styles.card, corners.around, corners.nodeCard, selected && corners.chosen)}
      style={{
        width: rect.width,
        height: rect.height,
        transform: `translate(${rect.x}px, ${rect.y}px)${zoom === 1 ? '' : ` scale(${zoom})`}`,
      }}
      onPointerDownCapture={(event) => {
        ignoresClick.current = event.button === 0 && (event.ctrlKey || event.metaKey);
        if (ignoresClick.current) onSelect(id, true);
      }}
      onPointerDown={(event) => {
        if (!isAction(event)) props.onPointerDown(event, id);
      }}
      onPointerMove={(event) => props.onPointerMove(event, id)}
      onPointerUp={onPointerUp}
      onPointerCancel={onPointerUp}
      onLostPointerCapture={onPointerUp}
      onClick={click}
      onContextMenu={(event) => props.onContextMenu(event, node)}
      {...(isUpload && createImageDropTarget((paths) => props.onDropUploadImages(id, paths)))}
    >
      <NodeCardHeader
        node={node}
        costEstimate={props.costEstimate}
        runtimeEstimatedPoints={props.runtimeEstimatedPoints}
        chargedPoints={props.chargedPoints}
        onRename={(title) => props.onNodeChange(id, { title })}
      />
      <NodeCardBody {...props} />
      {error && <p className={styles.error}>{error}</p>}
      {isModelNodeKind(kind) && (
        <NodeRunButton state={runControl} order={props.order} onClick={() => props.onRunNode(id)} />
      )}
      <NodeResults {...props} />
      <NodeSideMenus kind={kind} onAdd={(side, newKind) => props.onAddAdjacent(node, side, newKind)} />
      <NodePorts
        node={node}
        connectingPort={props.connectingPort}
        connectedInputPorts={props.connectedInputPorts}
        onPortClick={props.onPortClick}
      />
    </article>
  );
}
