import { reachNodes } from '../../../shared/infiniteCanvas/reachNodes.ts';
import { listTickedImages } from '../../../shared/infiniteCanvas/findProductWorkflow.ts';
import { isInfiniteCanvasGenerationNode } from '../../../shared/infiniteCanvas/infiniteCanvasPorts.ts';
import { uniqueValues } from '../../../shared/uniqueValues.ts';
import type { Store } from '../../utils/createStore.ts';
import type { CanvasState } from '../CanvasState.ts';
import type { NodeWish } from './chooseResults.ts';
import { deriveDisplayedNodes, type DisplayedCanvasNode } from './displayedNodes.ts';
import { deriveCatalogues } from './listNodeOrders.ts';
import { listWishes } from './listWishes.ts';
import { isRunForPhotos } from './productResults.ts';
import { deriveShownProducts, holdShownProducts } from './runSelection.ts';

// A range of nodes ends with what it began with, whatever is ticked, typed, taken out or looked at meanwhile.

/** The canvas as a range sees it that is under way. */
export function seeAsRange(state: CanvasState): CanvasState {
  if (!state.rangeView) return state;
  const { photos, queueItems: items, ...view } = state.rangeView;
  const queueItems = items.map((item) => state.queueItems.find(({ id }) => id === item.id) ?? item);
  // What was taken out of a queue still belongs to the nodes behind it, but no other one works on it.
  const workflowNodes = state.project.workflowNodes.map((node) => {
    if (!photos[node.id]) return node;
    const queueImagePaths = uniqueValues([...(node.queueImagePaths ?? []), ...photos[node.id]!]);
    return { ...node, selectedQueueImagePaths: listTickedImages(node), queueImagePaths };
  });
  const project = { ...state.project, workflowNodes };
  const selectedQueueItemId = queueItems[0]?.id ?? null;
  return { ...state, ...view, project, queueItems, selectedQueueItemId, isLeftOutShown: true };
}

/** Remembers what the nodes work for, and what flows from each to the others. */
export function beginRange(store: Store<CanvasState>, nodeIds: readonly string[]): void {
  const state = store.get();
  const { selectedRunIdByQueueItemId, isRunPinned, project } = state;
  const nodes = deriveDisplayedNodes(state);
  const graph = { nodes, edges: project.workflowEdges, catalogues: deriveCatalogues(state) };
  const isForPhotos = nodes.some((node) => nodeIds.includes(node.id) && isRunForPhotos({ node, ...graph }));
  store.set(holdShownProducts(state, isForPhotos));
  const queues = project.workflowNodes.filter(({ kind }) => kind === 'imageQueue');
  const rangeView = {
    queueItems: deriveShownProducts(store.get()),
    photos: Object.fromEntries(queues.map(({ id, queueImagePaths = [] }) => [id, queueImagePaths])),
    selectedRunIdByQueueItemId,
    isRunPinned,
  };
  const taking = reachNodes(nodeIds, project.workflowEdges, 'to');
  const makers = nodes.filter(({ id, kind }) => taking.has(id) && isInfiniteCanvasGenerationNode(kind));
  const rangeWishes = Object.fromEntries(makers.map((node) => [node.id, listWishes(node, graph)]));
  store.set({ rangeRunActive: true, rangeView, rangeWishes });
}

/** What was changed meanwhile counts from now on: nodes that would order something else by now are marked. */
export function endRange(store: Store<CanvasState>): void {
  const { rangeWishes } = store.get();
  store.set({ rangeWishes: {} });
  const state = seeAsRange(store.get());
  const nodes = deriveDisplayedNodes(state);
  const graph = { nodes, edges: state.project.workflowEdges, catalogues: deriveCatalogues(state) };
  const isOutdated = (node: DisplayedCanvasNode): boolean => {
    const wanted = rangeWishes[node.id];
    return wanted !== undefined && describeWishes(wanted) !== describeWishes(listWishes(node, graph));
  };
  const outdated = new Set(nodes.filter(isOutdated).map(({ id }) => id));
  const { project } = store.get();
  const workflowNodes = project.workflowNodes.map((node) => (outdated.has(node.id) ? { ...node, stale: true } : node));
  store.set({
    rangeRunActive: false,
    rangeView: null,
    ...(outdated.size > 0 && { project: { ...project, workflowNodes } }),
  });
}

const describeWishes = (wishes: readonly NodeWish[]): string =>
  wishes
    .flatMap(({ wish }) => wish ?? [])
    .toSorted((a, b) => (a < b ? -1 : 1))
    .join();
