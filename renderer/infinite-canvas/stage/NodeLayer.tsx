import { useEffect, useState } from 'react';
import { InfiniteCanvasNodeCard } from '../nodes/InfiniteCanvasNodeCard.tsx';
import { useCanvasState } from '../useCanvas.ts';
import styles from './NodeLayer.module.css';
import { NodeOutline } from './NodeOutline.tsx';
import { OutlineCorners } from './OutlineCorners.tsx';
import type { StageNode } from './stageNodes.ts';
import { selectCardsInView, selectIsFromAfar } from './stageView.ts';

/** The cards that are in view. */
export function NodeLayer() {
  const cards = useCanvasState(selectCardsInView);
  const selectedIds = useCanvasState(({ selectedNodeId, selectedNodeIds }) => [selectedNodeId, ...selectedNodeIds]);
  const isFromAfar = useCanvasState(selectIsFromAfar);
  const readableIds = useGrowingSet(isFromAfar ? [] : Array.from(cards, ({ node }) => node.id));
  const selected = new Set(selectedIds);
  const chosenOutlines = [...cards].filter(({ node: { id } }) => selected.has(id) && !readableIds.has(id));
  return (
    <>
      {Array.from(cards, (card) => {
        const { id } = card.node;
        return <PlacedCard key={id} card={card} isReadable={readableIds.has(id)} isSelected={selected.has(id)} />;
      })}
      {chosenOutlines.length > 0 && <OutlineCorners rects={chosenOutlines.map(({ rect }) => rect)} />}
    </>
  );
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
        <InfiniteCanvasNodeCard id={node.id} />
      ) : (
        <NodeOutline node={node} width={width} height={height} isSelected={isSelected} />
      )}
    </div>
  );
}

const growth = 6;

/** The given ids, a few more with each frame: what takes long to draw never stops the hand that moves the view. */
function useGrowingSet(ids: readonly string[]): ReadonlySet<string> {
  const [known, setKnown] = useState<ReadonlySet<string>>(() => new Set(ids.slice(0, growth)));
  const kept = ids.filter((id) => known.has(id));
  const missing = ids.filter((id) => !known.has(id));
  const isComplete = missing.length === 0 && kept.length === known.size;
  useEffect(() => {
    if (isComplete) return;
    const frame = requestAnimationFrame(() => setKnown(new Set([...kept, ...missing.slice(0, growth)])));
    return () => cancelAnimationFrame(frame);
  });
  return known;
}
