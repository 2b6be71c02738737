import { indexNodes } from '../../../shared/infiniteCanvas/indexNodes.ts';
import type { WorkflowNode } from '../../../shared/records/workflow.ts';
import type { CanvasState } from '../CanvasState.ts';
import type { CanvasCore } from '../createCanvasWorkspace.ts';
import { createDerivation } from '../createDerivation.ts';
import { deriveWorkflow } from '../unplacedNodes.ts';
import { chooseResults, type NodeWish } from './chooseResults.ts';
import { deriveDisplayedNodes } from './displayedNodes.ts';
import { listDisplayedOrders } from './listDisplayedOrders.ts';
import { deriveCatalogues } from './listNodeOrders.ts';
import { listWishes } from './listWishes.ts';
import { sortByInputs } from './nodeInputs.ts';
import { findSelectedQueueItem, isRunStateRead } from './runSelection.ts';

/** Keeps what the cards pass on in step with what they would order now, whatever has changed that. */
export function settleResults({ store, drawing }: Pick<CanvasCore, 'store' | 'drawing'>): void {
  drawing.subscribe(() => {
    const state = store.get();
    const { project, selectedQueueItemId, rangeRunActive } = state;
    const isRunPinned = state.isRunPinned && findSelectedQueueItem(state)?.id === selectedQueueItemId;
    // Who only looks at a former run asks for nothing.
    if (!isRunStateRead(state) || (isRunPinned && !rangeRunActive)) return;
    const choices = deriveChoices(state);
    if (choices.size === 0) return;
    store.set(() => {
      const workflowNodes = project.workflowNodes.map((node) =>
        choices.has(node.id) ? { ...node, ...choices.get(node.id) } : node,
      );
      return { project: { ...project, workflowNodes } };
    });
  });
}

/** Cards that pass on what they should, with the orders that this follows from. */
const settled = new WeakMap<WorkflowNode, readonly NodeWish[]>();

/** What the cards pass on from now on, by their ids; without an entry it stays. */
const deriveChoices = createDerivation(
  (state: CanvasState) => [
    deriveDisplayedNodes(state),
    deriveWorkflow(state),
    deriveCatalogues(state),
    state.rangeWishes,
    state.typedNodeId,
  ],
  (displayed, { nodes, edges }, catalogues, rangeWishes, typedNodeId) => {
    const choices = new Map<string, Partial<WorkflowNode>>();
    let shown = displayed;
    for (const card of sortByInputs(displayed, edges)) {
      const node = indexNodes(nodes).get(card.id)!;
      const begun = rangeWishes[card.id];
      // Half a text asks for nothing, either.
      if (!node.passedResults || (card.id === typedNodeId && !begun)) continue;
      const graph = { nodes: shown, edges, catalogues };
      const orders = begun ?? listDisplayedOrders(card, graph);
      if (orders.length > 0 && settled.get(node) === orders) continue;
      const choice = chooseResults(node, begun ?? listWishes(card, graph), card.product !== undefined);
      if (!choice) {
        settled.set(node, orders);
        continue;
      }
      choices.set(node.id, choice);
      // Those behind it take in what it passes on now.
      if (!card.outputStep) shown = shown.map((other) => (other === card ? { ...card, ...choice } : other));
    }
    return choices;
  },
);
