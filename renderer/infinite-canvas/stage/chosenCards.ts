import type { CanvasPoint } from '../../../shared/infiniteCanvas/infiniteCanvasLayout.ts';
import { uniqueValues } from '../../../shared/uniqueValues.ts';
import type { CanvasState } from '../CanvasState.ts';
import { createDerivation } from '../createDerivation.ts';
import { keepSet } from './keepSet.ts';
import type { StageNode, StageNodes } from './stageNodes.ts';
import { deriveCardsInView, deriveDrawnCards, selectIsFromAfar } from './stageView.ts';

/** The same set, whichever of them was pressed last. */
export const deriveSelectedIds = createDerivation(
  ({ selectedNodeId, selectedNodeIds }: CanvasState) => [selectedNodeId, selectedNodeIds] as const,
  keepSet((selectedNodeId: string | null, selectedNodeIds: readonly string[]) =>
    uniqueValues([selectedNodeId, ...selectedNodeIds]),
  ),
);

/** From afar, chosen cards lie on a layer of their own: while they move together, only `shift` changes. */
interface ChosenCards {
  /** Where they were drawn. */
  cards: StageNodes;
  /** How far they have moved since. */
  shift: CanvasPoint;
}

export const deriveChosenCards = createDerivation(
  (state: CanvasState) => [deriveCardsInView(state), selectIsFromAfar(state), deriveSelectedIds(state)] as const,
  createChosenKeeper(),
);

function createChosenKeeper() {
  let known: ChosenCards = { cards: new Map(), shift: { x: 0, y: 0 } };
  return (
    cardsInView: readonly StageNode[],
    isFromAfar: boolean,
    selectedIds: ReadonlySet<string | null>,
  ): ChosenCards => {
    const chosen = isFromAfar ? cardsInView.filter(({ node }) => selectedIds.has(node.id)) : [];
    const shift = findShift(chosen, known.cards);
    const cards = new Map(
      chosen.map((card) => {
        const { node, rect, connectedInputPorts } = card;
        const place = { x: rect.x - shift.x, y: rect.y - shift.y };
        const old = known.cards.get(node.id);
        const isSame =
          old?.node === node &&
          old.connectedInputPorts === connectedInputPorts &&
          Math.hypot(old.rect.x - place.x, old.rect.y - place.y) < 0.01;
        return [node.id, isSame ? old : { ...card, rect: { ...rect, ...place } }];
      }),
    );
    const isSame = cards.size === known.cards.size && [...cards].every(([id, card]) => known.cards.get(id) === card);
    known = { cards: isSame ? known.cards : cards, shift };
    return known;
  };
}

/** That of the first one; the others go by it. */
function findShift(cards: readonly StageNode[], drawn: StageNodes): CanvasPoint {
  for (const { node, rect } of cards) {
    const old = drawn.get(node.id);
    if (old) return { x: rect.x - old.rect.x, y: rect.y - old.rect.y };
  }
  return { x: 0, y: 0 };
}

export const selectCardsBelow: (state: CanvasState) => ReadonlySet<StageNode> = createDerivation(
  (state: CanvasState) => [deriveDrawnCards(state), deriveChosenCards(state).cards, state.selectedNodeId] as const,
  keepSet(createBelowList()),
);

/** All others, and the last one that was pressed among them: the pointer may still hold it. */
function createBelowList() {
  let below: StageNode[] = [];
  let pressedId: string | null = null;
  return (cards: ReadonlySet<StageNode>, chosen: StageNodes, selectedNodeId: string | null): StageNode[] => {
    if (below.some(({ node: { id } }) => id === selectedNodeId)) pressedId = selectedNodeId;
    below = [...cards]
      .filter(({ node: { id } }) => id === pressedId || !chosen.has(id))
      .map((card) => chosen.get(card.node.id) ?? card);
    return below;
  };
}
