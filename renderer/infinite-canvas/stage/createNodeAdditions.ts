/*
 * Builds a node of the requested kind, settles where it goes and commits it to the project, with
 * an edge when it is added beside an existing node and their ports fit. The place comes from the
 * given point, else from the chosen side of the neighbour, else from a search that starts near the
 * top left corner of the view. The store holds both the graph and the viewport, and the viewport
 * is read again after the commit and the selection, just before the node is revealed.
 */
import type { CanvasPoint } from '../../../shared/infiniteCanvas/infiniteCanvasLayout.ts';
import type { WorkflowNode, WorkflowNodeKind } from '../../../shared/records/workflow.ts';
import { centerNodeOnPoint, findFreePlaceBelow, placeBesideNode } from '../arrangement/nodePlacement.ts';
import type { CanvasCore } from '../createCanvasWorkspace.ts';
import { createId } from '../../utils/createId.ts';
import { createInfiniteNode } from '../nodes/createInfiniteNode.ts';
import { getFinishedNodeCardSize, getInfiniteNodeCardSize } from '../nodes/getInfiniteNodeCardSize.ts';
import { listTextNodeModels } from '../runs/textNodeModels.ts';
import { createAutoEdge, type NodeSide } from './canvasPorts.ts';
import { toWorld } from './canvasViewport.ts';
import type { CanvasSelection } from './createCanvasSelection.ts';
import type { CanvasView } from './createCanvasView.ts';
import { findVacantPlace } from './findVacantPlace.ts';
import { deriveStageNodes, measureFinishedCard } from './stageNodes.ts';

/** Adds nodes of the palette, those beside another already connected. */
export function createNodeAdditions(
  { store, editing, guards, showCanvasMessage }: CanvasCore,
  { revealOnStage }: CanvasView,
  { selectNodes, closeMenus }: CanvasSelection,
) {
  /** Without a place the node goes to the first free one that the stage shows. */
  function addCanvasNode(
    kind: WorkflowNodeKind,
    point?: CanvasPoint,
    adjacent?: { nodeId: string; side: NodeSide },
  ): void {
    if (guards.refuseDuringRunTransition('添加节点')) return;
    const { workflowNodes, workflowEdges } = store.get().project;
    // Undefined without an adjacent node, and also when its id is no longer in the project. The
    // node is then added without an edge and without a message.
    const neighbour = workflowNodes.find(({ id }) => id === adjacent?.nodeId);
    const newNode = createNodeOfKind(kind);
    // The node is first made at 0, 0, because its card size is needed before a place can be found.
    const node = { ...newNode, ...findPlace(newNode, point, neighbour, adjacent?.side) };
    const edge = neighbour && adjacent ? createAutoEdge(neighbour, node, adjacent.side) : null;
    editing.commitGraphChange([...workflowNodes, node], edge ? [...workflowEdges, edge] : workflowEdges);
    selectNodes([node.id]);
    closeMenus();
    const { panX, panY, zoom } = store.get().viewport;
    const { width, height } = getInfiniteNodeCardSize(node);
    // From world to stage coordinates: at zoom 0.5 and panX 20, a node at x 100 begins at 70, and
    // a width of 300 becomes 150.
    revealOnStage({ x: node.x * zoom + panX, y: node.y * zoom + panY, width: width * zoom, height: height * zoom });
    if (neighbour) showCanvasMessage(edge ? '节点已添加并自动连接。' : '节点已添加；没有兼容端口，请手动连线。');
  }

  function createNodeOfKind(kind: WorkflowNodeKind): WorkflowNode {
    const { managedImageModels, managedVideoModels, domesticImageModels, promptServiceConfig } = store.get().props;
    const node = createInfiniteNode(kind, managedImageModels, managedVideoModels, domesticImageModels, createId(), {
      x: 0,
      y: 0,
    });
    if (kind === 'imageQueue') return { ...node, queueImagePaths: [] };
    // An empty list leaves textModel undefined, and the node keeps what it was created with.
    const [textModel] = kind === 'promptExtract' ? listTextNodeModels(promptServiceConfig) : [];
    return textModel ? { ...node, promptProviderId: textModel.providerId, promptModelId: textModel.modelId } : node;
  }

  function findPlace(node: WorkflowNode, point?: CanvasPoint, neighbour?: WorkflowNode, side?: NodeSide): CanvasPoint {
    const size = getInfiniteNodeCardSize(node);
    if (point) return centerNodeOnPoint(point, size);
    const stageNodes = deriveStageNodes(store.get());
    const stageNode = neighbour && stageNodes.get(neighbour.id);
    if (stageNode && side) {
      const obstacles = Array.from(stageNodes.values(), (other) => ({ ...other.rect, ...measureFinishedCard(other) }));
      const place = placeBesideNode(stageNode.rect, stageNode.rect, size, side);
      return findFreePlaceBelow(place, getFinishedNodeCardSize(node), obstacles);
    }
    // The world point under the stage's corner. The margins are world units, so at zoom 0.5 the 80
    // shows as 40 pixels.
    const corner = toWorld(store.get().viewport, { x: 0, y: 0 });
    return findVacantPlace(store.get(), node, { x: corner.x + 80, y: corner.y + 70 });
  }

  return { addCanvasNode };
}
