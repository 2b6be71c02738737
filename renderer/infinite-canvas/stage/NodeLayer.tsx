/*
 * Draws the cards in view, either as full cards or as cheap outlines. From afar all are outlines;
 * near by the full cards come in a few at a time through `useGrowingSet`, and the rest stand as
 * outlines until their turn. Cards chosen by a gesture are drawn once more as outlines in
 * `ChosenLayer`, which moves them, while their counterparts below are marked as hidden.
 */
import { useEffect, useState } from 'react';
import { InfiniteCanvasNodeCard } from '../nodes/InfiniteCanvasNodeCard.tsx';
import { useCanvasState } from '../useCanvas.ts';
import { deriveChosenCards, deriveSelectedIds, selectCardsBelow } from './chosenCards.ts';
import { ChosenLayer } from './ChosenLayer.tsx';
import styles from './NodeLayer.module.css';
import { NodeOutline, selectHasIcons } from './NodeOutline.tsx';
import { OutlineCorners } from './OutlineCorners.tsx';
import type { StageNode, StageNodes } from './stageNodes.ts';
import { selectIsFromAfar } from './stageView.ts';

/** The cards that are in view. */
export function NodeLayer() {
  const cards = [...useCanvasState(selectCardsBelow)];
  const isFromAfar = useCanvasState(selectIsFromAfar);
  // From afar the list is empty, which also empties the set. After zooming in again the full cards
  // therefore grow from nothing once more.
  const readableIds = useGrowingSet(isFromAfar ? [] : cards.map(({ node }) => node.id));
  // The second list is given no `readableIds`, so everything in it is an outline and a drag
  // doesn't mount a second full card.
  const chosen = useCanvasState((state) => deriveChosenCards(state).cards);
  return (
    <>
      <PlacedCards cards={cards} readableIds={readableIds} drawnElsewhere={chosen} />
      {chosen.size > 0 && (
        <ChosenLayer>
          <PlacedCards cards={[...chosen.values()]} />
        </ChosenLayer>
      )}
    </>
  );
}

interface PlacedCardsProps {
  cards: readonly StageNode[];
  /** The others are mere outlines. */
  readableIds?: ReadonlySet<string>;
  /**
   * Cards in `cards` that another layer shows at present. They are only marked with `data-hidden`,
   * not left out, so a full card stays mounted and keeps its inner state during the gesture.
   */
  drawnElsewhere?: StageNodes;
}

function PlacedCards({ cards, readableIds, drawnElsewhere }: PlacedCardsProps) {
  const selected = useCanvasState(deriveSelectedIds);
  const hasIcons = useCanvasState(selectHasIcons);
  // Corners go only around selected outlines. A full card gets none here, and a card drawn
  // elsewhere gets them from the `PlacedCards` that draws it, so they move along with it.
  const chosenOutlines = cards.filter(
    ({ node: { id } }) => selected.has(id) && !readableIds?.has(id) && !drawnElsewhere?.has(id),
  );
  return (
    <div className={styles.layer}>
      {cards.map((card) => {
        const { id } = card.node;
        return (
          <PlacedCard
            key={id}
            card={card}
            isReadable={readableIds?.has(id)}
            isSelected={selected.has(id)}
            isHidden={drawnElsewhere?.has(id)}
            hasIcon={hasIcons}
          />
        );
      })}
      {chosenOutlines.length > 0 && <OutlineCorners rects={chosenOutlines.map(({ rect }) => rect)} />}
    </div>
  );
}

interface PlacedCardProps {
  card: StageNode;
  /**
   * Undefined, when no set was passed, counts as false: the card is an outline.
   */
  isReadable: boolean | undefined;
  isSelected: boolean;
  isHidden: boolean | undefined;
  hasIcon: boolean;
}

/** A card that is only moved is not drawn anew. */
function PlacedCard({ card: { node, rect }, isReadable, isSelected, isHidden, hasIcon }: PlacedCardProps) {
  // The full card is placed at whole world units, the outline at its exact place. Width and height
  // go to the outline alone; the full card is told only its id.
  const { x, y, width, height } = rect;
  return (
    <div
      className={styles.place}
      data-selected={isSelected || undefined}
      data-hidden={isHidden || undefined}
      // Each on a layer of its own, but for outlines: these are many, and cheap together.
      style={isReadable ? { transform: `translate3d(${Math.round(x)}px, ${Math.round(y)}px, 0)` } : { left: x, top: y }}
    >
      {isReadable ? (
        <InfiniteCanvasNodeCard id={node.id} />
      ) : (
        <NodeOutline node={node} width={width} height={height} isSelected={isSelected} hasIcon={hasIcon} />
      )}
    </div>
  );
}

/**
 * Full cards added per step. More fill the view sooner, but make each frame take longer.
 */
const growth = 6;

/** The given ids, a few more with each frame: what takes long to draw never stops the hand that moves the view. */
function useGrowingSet(ids: readonly string[]): ReadonlySet<string> {
  // What was settled in the last frame, not what is shown: the hook returns `grown`, which is one
  // step ahead.
  const [known, setKnown] = useState<ReadonlySet<string>>(() => new Set());
  // Ids that have left the list are dropped at once; only additions are rationed. With 14 new ids
  // the set has 6 in the first render, then 12, then 14, a frame apart.
  const kept = ids.filter((id) => known.has(id));
  const added = ids.filter((id) => !known.has(id)).slice(0, growth);
  // Both halves are needed: nothing left to add, and nothing to drop. If `known` has a and b but
  // only a is given, nothing is added, yet 1 isn't 2, so the set still has to shrink. This takes
  // it that the ids are unique.
  const isComplete = added.length === 0 && kept.length === known.size;
  // When complete, the same set is handed back, so its identity doesn't change without need.
  const grown = isComplete ? known : new Set([...kept, ...added]);
  // Runs after every render, as it has no list of dependencies. The cleanup cancels a frame still
  // waiting, so a set made for older ids can't replace a newer one; once complete, no further
  // frame is asked for and the growth ends.
  useEffect(() => {
    if (isComplete) return;
    const frame = requestAnimationFrame(() => setKnown(grown));
    return () => cancelAnimationFrame(frame);
  });
  return grown;
}
