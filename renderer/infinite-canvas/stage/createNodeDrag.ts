import type { PointerEvent } from 'react';
import type { CanvasPoint } from '../../../shared/infiniteCanvas/infiniteCanvasLayout.ts';
import { uniqueValues } from '../../../shared/uniqueValues.ts';
import type { CanvasCore } from '../createCanvasWorkspace.ts';
import type { CanvasUndoSnapshot } from '../CanvasState.ts';
import { capturePointer } from './capturePointer.ts';

interface NodeDragState {
  pointerId: number;
  /** It has the pointer as long as it is drawn. */
  card: Element;
  /** Stops following the pointer. */
  release: AbortController;
  /** The card that was grabbed. */
  nodeId: string;
  startClientX: number;
  startClientY: number;
  /** Of every node that moves. */
  originPositions: ReadonlyMap<string, CanvasPoint>;
  hasMoved: boolean;
  /** Becomes an undo entry with the first move. */
  snapshot: CanvasUndoSnapshot;
}

const nodeDragStartThreshold = 2;
const gridStep = 8;

/** Moves nodes with the pointer, all selected ones together. */
export function createNodeDrag({ store, editing, guards, showCanvasMessage }: CanvasCore) {
  let drag: NodeDragState | null = null;
  /** A drag ends with a click that must not select. */
  let suppressNextClick = false;

  function startNodeDrag(event: PointerEvent<HTMLElement>, nodeId: string): void {
    const { target, currentTarget, pointerId, clientX, clientY, button } = event;
    event.stopPropagation();
    if (guards.refuseDuringRunTransition('移动节点')) return;
    const { project, selectedNodeIds } = store.get();
    const isControl = target instanceof Element && target.closest('[data-card-action], input, textarea, select');
    if (button !== 0 || isControl || !project.workflowNodes.some(({ id }) => id === nodeId)) return;
    capturePointer(currentTarget, pointerId);
    // With the key the card has just been added to the selection, or taken out of it. It moves with what it lay among.
    const isAdditive = event.ctrlKey || event.metaKey;
    const wasSelected = selectedNodeIds.includes(nodeId) !== isAdditive;
    const movingIds = wasSelected ? uniqueValues([...selectedNodeIds, nodeId]) : [nodeId];
    drag = {
      pointerId,
      card: currentTarget,
      release: new AbortController(),
      nodeId,
      startClientX: clientX,
      startClientY: clientY,
      originPositions: new Map(
        project.workflowNodes.filter(({ id }) => movingIds.includes(id)).map(({ id, x, y }) => [id, { x, y }]),
      ),
      hasMoved: false,
      snapshot: editing.captureUndoSnapshot(),
    };
    // The window hears of it also when the card is deleted meanwhile, or drawn anew.
    const listening = { capture: true, signal: drag.release.signal };
    addEventListener('pointermove', moveNodeDrag, listening);
    addEventListener('pointerup', endNodeDrag, listening);
    addEventListener('pointercancel', endNodeDrag, listening);
    currentTarget.addEventListener('lostpointercapture', endNodeDrag, listening);
    logDrag(event);
    if (!isAdditive) store.set({ selectedNodeId: nodeId, selectedNodeIds: movingIds });
    store.set({ nodeMenu: null });
  }

  function moveNodeDrag(event: Pick<PointerEvent, 'pointerId' | 'clientX' | 'clientY'>): void {
    if (event.pointerId !== drag?.pointerId) return;
    if (store.get().runTransitionActive) {
      endNodeDrag(event);
      showCanvasMessage('正在切换工作流运行状态，节点位置未继续修改。');
      return;
    }
    const dx = event.clientX - drag.startClientX;
    const dy = event.clientY - drag.startClientY;
    if (!drag.hasMoved) {
      if (Math.hypot(dx, dy) < nodeDragStartThreshold) return;
      drag.hasMoved = true;
      suppressNextClick = true;
      editing.pushUndoSnapshot(drag.snapshot);
    }
    moveNodes(drag, dx, dy);
  }

  /** The grabbed node stays on the grid; the others keep their distance to it. */
  function moveNodes({ nodeId, originPositions }: NodeDragState, dx: number, dy: number): void {
    const { project, viewport } = store.get();
    const grabbed = originPositions.get(nodeId)!;
    const step = (origin: number, delta: number): number =>
      Math.round((origin + delta / viewport.zoom) / gridStep) * gridStep - origin;
    const [stepX, stepY] = [step(grabbed.x, dx), step(grabbed.y, dy)];
    const known = project.workflowNodes.find(({ id }) => id === nodeId);
    if (!known || (known.x === grabbed.x + stepX && known.y === grabbed.y + stepY)) return;
    editing.changeProject({
      workflowNodes: project.workflowNodes.map((node) => {
        const origin = originPositions.get(node.id);
        return origin ? { ...node, x: origin.x + stepX, y: origin.y + stepY } : node;
      }),
    });
  }

  function endNodeDrag(event: Pick<PointerEvent, 'pointerId'>): void {
    if (event.pointerId !== drag?.pointerId) return;
    const { card, pointerId, release, hasMoved } = drag;
    drag = null;
    release.abort();
    if (card.hasPointerCapture(pointerId)) card.releasePointerCapture(pointerId);
    if (hasMoved) setTimeout(() => (suppressNextClick = false));
    else suppressNextClick = false;
  }

  /** For reports of cards that can't be moved. */
  function logDrag({ target }: PointerEvent): void {
    const { runTransitionActive, busy, viewport } = store.get();
    const element = target instanceof Element ? `${target.tagName}#${target.id}.${target.className}` : '';
    const scales = [viewport.zoom, devicePixelRatio, visualViewport?.scale];
    console.debug('[InfiniteCanvas]', drag?.nodeId, { runTransitionActive, busy, element, scales });
  }

  return { startNodeDrag, shouldSuppressClick: () => suppressNextClick };
}
