/*
 * Shows the gallery as rows of cards, with buttons to select, import and compare. The caller owns
 * the items, their order and the selection; this component holds just the running drag and the
 * ratios that cards report once their pictures are known. Each change goes out through a callback
 * and comes back as new props. Moves by step and by drop share one path through moveItem, which
 * answers the same list when nothing changes, so the caller hears of real moves only.
 */
import { Columns2, FolderInput } from 'lucide-react';
import { useMemo, useState } from 'react';
import type { CanvasRepairSource } from '../../../shared/records/canvas.ts';
import type { GalleryItem } from '../../../shared/records/library.ts';
import { uiTexts } from '../../ui/uiTexts.ts';
import { emptyIllustrationUrl } from '../../assets/pictures.ts';
import { fillRows } from '../../ui/arrangeCards.ts';
import { Button } from '../../ui/Button.tsx';
import { CardList, type ListPosition } from '../../ui/CardList.tsx';
import { EmptyState } from '../../ui/EmptyState.tsx';
import rows from '../../ui/pictureRows.module.css';
import { useSteady } from '../../ui/useSteady.ts';
import { toRepairSource } from '../../workspaces/createPreviewRecords.ts';
import { imageGalleryItems } from '../../works/jobRecords.ts';
import { GalleryCard, type GalleryCardActions } from './GalleryCard.tsx';
import styles from './GalleryWorks.module.css';
import { moveItem } from './moveItem.ts';

export interface GalleryWorksProps {
  /** In the gallery's order. */
  items: readonly GalleryItem[];
  /**
   * Can hold more ids than can be compared: an id that is no longer among the items counts here
   * but not in the comparison.
   */
  selectedIds: readonly string[];
  onSelectedIdsChange: (ids: string[]) => void;
  onPreview: (item: GalleryItem) => void;
  onCompare: (images: GalleryItem[]) => void;
  onImportImages: () => void;
  /**
   * Gets the whole list in its new order, not just the item that moved.
   */
  onReorder: (items: readonly GalleryItem[]) => void;
  onRemove: (itemId: string) => void;
  /** Opens all that the user has made. */
  onOpenHistory?: () => void;
  onOpenPersonalCanvasRepair: (source: CanvasRepairSource) => void;
  /** Where the user was when the gallery was last seen. */
  position?: ListPosition | undefined;
  onLeave?: (position: ListPosition) => void;
}

/** Of works whose shape nobody knows yet. */
const usualRatio = 1;
/**
 * A missing or zero side gives undefined rather than 0 or Infinity, so that `??` can go on to the
 * next source. 1600 × 900 gives about 1.78.
 */
const recordedRatio = ({ dimensions }: GalleryItem): number | undefined =>
  dimensions?.width && dimensions.height ? dimensions.width / dimensions.height : undefined;

/** The works that the user keeps, in an order of their own. */
export function GalleryWorks(props: GalleryWorksProps) {
  const { items, selectedIds, onSelectedIdsChange } = props;
  // `id` is the card being carried, `overId` the card it was last over. `overId` is absent until
  // the first card is reached; null means that nothing is being dragged.
  const [drag, setDrag] = useState<{ id: string; overId?: string } | null>(null);
  // Keyed by item id and not by index, so a ratio stays with its item when the order changes.
  const [seenRatios, setSeenRatios] = useState<ReadonlyMap<string, number>>(new Map());
  // The function keeps its identity until the items or the seen ratios change, so other renders,
  // such as those during a drag, hand the list the same arrangement.
  const arrange = useMemo(() => {
    // The recorded size wins, then what the card has reported, then a square. The ratios stand in
    // the order of the items, so the index of a ratio is also that of its card.
    const ratios = items.map((item) => recordedRatio(item) ?? seenRatios.get(item.id) ?? usualRatio);
    return (width: number) => fillRows(ratios, width);
  }, [items, seenRatios]);
  const selected = new Set(selectedIds);
  // Follows the gallery's order, not the order in which the pictures were ticked.
  const chosen = imageGalleryItems(items).filter(({ id }) => selected.has(id));
  // The moved item takes the index that the place has before the move. In A, B, C, moving A to C
  // gives B, C, A, and moving C to A gives C, A, B.
  const move = (movedId: string, placeId: string | undefined): void => {
    const moved = moveItem(items, movedId, placeId ?? '');
    if (moved !== items) props.onReorder(moved);
  };
  const cardActions = useSteady<GalleryCardActions>({
    // Takes the id out if it is selected and adds it at the end if it is not.
    onToggle: ({ id }) => onSelectedIdsChange([...selected.symmetricDifference(new Set([id]))]),
    onPreview: props.onPreview,
    onRemove: ({ id }) => props.onRemove(id),
    onRepair: (item) => props.onOpenPersonalCanvasRepair(toRepairSource(item)),
    // Before the first and after the last item there is no neighbour, so the id is undefined and
    // the order stays.
    onMove: (item, step) => move(item.id, items[items.indexOf(item) + step]?.id),
    // A null item ends the drag, since null is passed on as the new state.
    onDrag: (item) => setDrag(item && { id: item.id }),
    // Browsers repeat this event while the pointer rests on a card; state is set just when the
    // card changes.
    onDragOver: ({ id }) => drag && drag.overId !== id && setDrag({ ...drag, overId: id }),
    // `drag` still holds the value of this render after `setDrag(null)`. The id carried by the
    // event serves when no drag is recorded here.
    onDrop: ({ id }, carriedId) => {
      setDrag(null);
      move(drag?.id ?? carriedId, id);
    },
    // A recorded size makes the report needless. The updater form keeps every ratio when several
    // pictures load before the next render, and the new Map is what makes `arrange` recompute.
    onRatio: (item, ratio) => recordedRatio(item) ?? setSeenRatios((known) => new Map(known).set(item.id, ratio)),
  });
  return (
    <div className={styles.page}>
      <header className={styles.head}>
        {selectedIds.length > 0 && (
          <>
            <Button variant="plain" onClick={() => onSelectedIdsChange(items.map(({ id }) => id))}>
              全选
            </Button>
            <Button variant="plain" onClick={() => onSelectedIdsChange([])}>
              清除选择
            </Button>
          </>
        )}
        <Button icon={FolderInput} onClick={props.onImportImages}>
          导入
        </Button>
        <Button
          variant="primary"
          icon={Columns2}
          disabled={chosen.length < 2}
          title={chosen.length < 2 ? '勾选至少两张图片后可以对比' : undefined}
          onClick={() => props.onCompare(chosen)}
        >
          {`对比${chosen.length > 0 ? ` ${chosen.length}` : ''}`}
        </Button>
      </header>
      {items.length === 0 ? (
        <EmptyState
          className={styles.empty}
          picture={emptyIllustrationUrl}
          title="个人图库还是空的"
          hint="可从生成结果或个人中心的历史作品加入图片和视频。"
        >
          {props.onOpenHistory && <Button onClick={props.onOpenHistory}>查看全部作品</Button>}
        </EmptyState>
      ) : (
        <CardList
          aria-label={uiTexts.galleryPage}
          className={rows.rows}
          arrange={arrange}
          position={props.position}
          onLeave={props.onLeave}
        >
          {(index, place) => {
            // Relies on the list asking just for indexes that `arrange` has laid out, one for each
            // item.
            const item = items[index]!;
            return (
              <GalleryCard
                key={item.id}
                item={item}
                place={place}
                number={index + 1}
                count={items.length}
                isSelected={selected.has(item.id)}
                isDragged={drag?.id === item.id}
                isTarget={drag?.overId === item.id && drag.id !== item.id}
                {...cardActions}
              />
            );
          }}
        </CardList>
      )}
    </div>
  );
}
