/*
 * Writes the selection and the open menu into the store; the components only read them from there.
 * Plain selecting goes through `selectNodes`, which drops a selected edge, while selecting an edge
 * drops the nodes. The context menu handlers first settle what is selected and then record the
 * pointer's position with the target. A press on the bare stage may still land on an edge, which
 * is looked up by its place in the world.
 */
import type { MouseEvent } from 'react';
import { noMenus, noSelection } from '../CanvasState.ts';
import type { CanvasCore } from '../createCanvasWorkspace.ts';
import type { CanvasView } from './createCanvasView.ts';
import { findEdgeAt } from './findEdgeAt.ts';

export type CanvasSelection = ReturnType<typeof createCanvasSelection>;

/** Chooses nodes and edges, and opens their menus. */
export function createCanvasSelection({ store, showCanvasMessage }: CanvasCore, { toWorldPoint }: CanvasView) {
  // The last id also becomes `selectedNodeId`, or null for an empty list. Choosing by hand ends an
  // offer, so `offeredNodeIds` is emptied.
  const selectNodes = (selectedNodeIds: string[]): void =>
    store.set({
      selectedNodeIds,
      selectedNodeId: selectedNodeIds.at(-1) ?? null,
      offeredNodeIds: [],
      selectedEdgeId: null,
    });

  function selectCanvasNode(nodeId: string, additive: boolean): void {
    const { selectedNodeIds } = store.get();
    store.set({ nodeMenu: null, edgeMenu: null });
    if (!additive) return selectNodes([nodeId]);
    const isSelected = selectedNodeIds.includes(nodeId);
    // With a and b selected, adding c makes c the `selectedNodeId`; pressing b again instead
    // leaves only a, which then takes that role.
    selectNodes(isSelected ? selectedNodeIds.filter((id) => id !== nodeId) : [...selectedNodeIds, nodeId]);
  }

  function selectAllNodes(): void {
    const ids = store.get().project.workflowNodes.map(({ id }) => id);
    selectNodes(ids);
    showCanvasMessage(ids.length > 0 ? `已全选 ${ids.length} 个节点。` : '当前画布没有节点。');
  }

  function clearSelection(): void {
    if (store.get().connectingPort) showCanvasMessage(''); // it tells of the output
    store.set(noSelection);
  }

  const selectCanvasEdge = (edgeId: string): void =>
    store.set({ ...noMenus, selectedNodeId: null, selectedNodeIds: [], selectedEdgeId: edgeId });

  const closeMenus = (): void => store.set(noMenus);

  /** Cards, frames and menus have menus of their own, or none. */
  function openStageContextMenu(event: MouseEvent): void {
    // Comes before the check below, so the browser's own menu stays away from those parts as well.
    event.preventDefault();
    if (event.target instanceof Element && event.target.closest('[data-stage-part]')) return;
    const { clientX: x, clientY: y, button } = event;
    // A negative `button` means that no mouse button caused the event. No edge is sought then, and
    // the stage menu opens without a place in the world.
    const worldPoint = button < 0 ? undefined : toWorldPoint(event);
    const edgeId = worldPoint && findEdgeAt(store.get(), worldPoint);
    if (edgeId) return openEdgeContextMenu(event, edgeId);
    store.set({ ...noMenus, stageMenu: { x, y, worldPoint } });
  }

  function openNodeContextMenu(event: MouseEvent, { id }: { id: string }): void {
    event.preventDefault();
    event.stopPropagation();
    const { selectedNodeIds, offeredNodeIds } = store.get();
    // A selection that consists wholly of offered nodes doesn't count as chosen. With a and b
    // selected and both offered, a menu on a narrows the selection to a; if only b was offered,
    // both stay selected.
    const isChosen =
      selectedNodeIds.includes(id) && !selectedNodeIds.every((nodeId) => offeredNodeIds.includes(nodeId));
    store.set({
      ...noMenus,
      selectedNodeId: id,
      selectedNodeIds: isChosen ? selectedNodeIds : [id],
      selectedEdgeId: null,
      nodeMenu: { x: event.clientX, y: event.clientY, nodeId: id },
    });
  }

  function openEdgeContextMenu(event: MouseEvent, edgeId: string): void {
    event.preventDefault();
    event.stopPropagation();
    // This also closes the menus, so `edgeMenu` must be set after it.
    selectCanvasEdge(edgeId);
    store.set({ edgeMenu: { x: event.clientX, y: event.clientY, edgeId } });
  }

  /** That of the edge which ends there: the keyboard reaches ports, but not edges. */
  function openInputContextMenu(event: MouseEvent, nodeId: string, port: string): void {
    const { workflowEdges } = store.get().project;
    // An input may take several edges; new ones are appended, so the last match is the one
    // connected latest. Without a match the event is left untouched.
    const edge = workflowEdges.findLast(({ toNodeId, toPort }) => toNodeId === nodeId && toPort === port);
    if (edge) openEdgeContextMenu(event, edge.id);
  }

  return {
    selectNodes,
    selectCanvasNode,
    selectAllNodes,
    clearSelection,
    selectCanvasEdge,
    closeMenus,
    openStageContextMenu,
    openNodeContextMenu,
    openEdgeContextMenu,
    openInputContextMenu,
  };
}
