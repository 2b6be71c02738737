/*
 * Shows the pictures that a node has made as a scrolling grid of cards, with a tick, a preview and
 * editing actions on each. Everything is told to the caller by `outputIndex`, and the strip itself
 * changes nothing but its scroll position. Two layout effects move the grid before the browser
 * paints: the first goes to the newest picture, the second then brings the ticked one into sight.
 * Their order matters when both run, as on the first drawing, because the second measures from
 * where the first left the grid.
 */
import { Brush, Images, ToggleLeft, ToggleRight, Trash2 } from 'lucide-react';
import { type DragEvent, useLayoutEffect, useRef } from 'react';
import { IconButton } from '../../ui/IconButton.tsx';
import type { CanvasCandidateSet, CanvasOutputCandidate } from './buildCanvasCandidateSet.ts';
import { DraggableImage } from './DraggableImage.tsx';
import styles from './InfiniteCandidateStrip.module.css';
import { TickButton } from './TickButton.tsx';

interface CandidateActions {
  /**
   * Blocks ticking, editing, switching the revision and deleting. Preview, dragging and adding to
   * the gallery stay possible.
   */
  disabled: boolean;
  /** Each names the output by its place among all that were made. */
  onSelect: (outputIndex: number) => void;
  onPreview: (outputIndex: number) => void;
  onEdit: (outputIndex: number) => void;
  /**
   * `enabled` is the state wanted, not the present one: a card whose revision is in use sends
   * false.
   */
  onToggleManualRevision: (outputIndex: number, enabled: boolean) => void;
  onAddToGallery: (outputIndex: number) => void;
  onDelete: (outputIndex: number) => void;
  onDragStart: (event: DragEvent, outputIndex: number) => void;
}

interface InfiniteCandidateStripProps extends CandidateActions {
  candidateSet: CanvasCandidateSet;
  /**
   * The output whose tick is under way. Left undefined, it matches no card.
   */
  pendingOutputIndex?: number;
}

/** The pictures of a node; the ticked ones go on to the nodes behind it. */
export function InfiniteCandidateStrip({ candidateSet, pendingOutputIndex, ...actions }: InfiniteCandidateStripProps) {
  const { candidates } = candidateSet;
  const gridRef = useRef<HTMLDivElement>(null);
  // Taken from the last candidate, so the list has to run from oldest to newest.
  const newestIndex = candidates.at(-1)?.outputIndex;
  useLayoutEffect(() => {
    const { current: grid } = gridRef;
    // Index 0 is passed over as well as undefined, since a first picture leaves nothing to scroll
    // to.
    if (grid && newestIndex) grid.scrollTop = grid.scrollHeight;
  }, [newestIndex]);
  // The place in the shown list, which differs from `outputIndex` once an earlier output is gone.
  // It is -1 when nothing is ticked, and then the effect finds no card and stops.
  const tickedPlace = candidates.findIndex(({ selected }) => selected);
  useLayoutEffect(() => {
    const { current: grid } = gridRef;
    const cards = [...(grid?.children ?? [])] as HTMLElement[];
    const ticked = cards[tickedPlace];
    if (!grid || !ticked || grid.matches(':hover')) return; // nothing moves under a press
    // Measured from the first card, which leaves out whatever lies above the grid. With `top` 300,
    // a card 100 high and a grid 200 high at scroll 0, 400 exceeds 200, so the grid scrolls to
    // 300.
    const top = ticked.offsetTop - cards[0]!.offsetTop;
    const isInSight = top >= grid.scrollTop && top + ticked.offsetHeight <= grid.scrollTop + grid.clientHeight;
    if (!isInSight) grid.scrollTop = top;
  }, [tickedPlace]);
  // Has to stay below the hooks, which React needs to run in the same order on every drawing.
  if (candidates.length === 0) return null;
  return (
    <section aria-label="候选生成结果" className={styles.strip}>
      <header>{candidates.length} 张候选</header>
      <div ref={gridRef} className={styles.grid} data-keeps-wheel={candidates.length > 4 || undefined}>
        {candidates.map((candidate) => (
          <Candidate
            key={candidate.outputIndex}
            candidate={candidate}
            isPending={candidate.outputIndex === pendingOutputIndex}
            {...actions}
          />
        ))}
      </div>
    </section>
  );
}

interface CandidateProps extends CandidateActions {
  candidate: CanvasOutputCandidate;
  isPending: boolean;
}

/**
 * The buttons count from 1 while the actions get the index itself: output 2 is titled as the third
 * picture and still reported as 2. `DraggableImage` hands over the path too, but it is dropped
 * here in favour of the index.
 */
function Candidate({ candidate, isPending, disabled, ...actions }: CandidateProps) {
  const { outputIndex, displayPath, selected, manuallyRevised, manualRevisionEnabled } = candidate;
  return (
    <div className={styles.candidate}>
      <button
        type="button"
        title={`预览第 ${outputIndex + 1} 张`}
        className={styles.preview}
        onClick={() => actions.onPreview(outputIndex)}
      >
        <DraggableImage
          path={displayPath}
          alt={`候选结果 ${outputIndex + 1}`}
          onDragImage={(event) => actions.onDragStart(event, outputIndex)}
        />
        {manuallyRevised && <span className={styles.mark}>人工修订</span>}
      </button>
      <TickButton
        label={selected ? '当前选中' : '选中并传递给下游'}
        isTicked={selected}
        isPending={isPending}
        disabled={disabled}
        onClick={() => actions.onSelect(outputIndex)}
      />
      <div className={styles.actions}>
        <IconButton
          icon={Brush}
          iconSize={12}
          label="修图"
          disabled={disabled}
          onClick={() => actions.onEdit(outputIndex)}
        />
        {manuallyRevised && (
          <IconButton
            icon={manualRevisionEnabled ? ToggleRight : ToggleLeft}
            iconSize={12}
            label={manualRevisionEnabled ? '使用人工修订图片' : '使用原生成图'}
            title={manualRevisionEnabled ? '当前使用人工修订，点击改用原图' : '当前使用原图，点击使用人工修订'}
            aria-pressed={manualRevisionEnabled}
            disabled={disabled}
            onClick={() => actions.onToggleManualRevision(outputIndex, !manualRevisionEnabled)}
          />
        )}
        <IconButton icon={Images} iconSize={12} label="加入图库" onClick={() => actions.onAddToGallery(outputIndex)} />
        <IconButton
          icon={Trash2}
          iconSize={12}
          label="从当前画布结果中删除"
          isDanger
          disabled={disabled}
          onClick={() => actions.onDelete(outputIndex)}
        />
      </div>
    </div>
  );
}
