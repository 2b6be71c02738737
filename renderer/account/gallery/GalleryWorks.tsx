import { Columns2, FolderInput } from 'lucide-react';
import { useState } from 'react';
import type { CanvasRepairSource } from '../../../shared/records/canvas.ts';
import type { GalleryItem } from '../../../shared/records/library.ts';
import { uiTexts } from '../../ui/uiTexts.ts';
import { emptyIllustrationUrl } from '../../assets/pictures.ts';
import { Button } from '../../ui/Button.tsx';
import { EmptyState } from '../../ui/EmptyState.tsx';
import rows from '../../ui/pictureRows.module.css';
import { toRepairSource } from '../../workspaces/createPreviewRecords.ts';
import { imageGalleryItems } from '../../works/jobRecords.ts';
import { GalleryCard } from './GalleryCard.tsx';
import styles from './GalleryWorks.module.css';
import { moveItem } from './moveItem.ts';

export interface GalleryWorksProps {
  /** In the gallery's order. */
  items: readonly GalleryItem[];
  selectedIds: ReadonlySet<string>;
  onSelectedIdsChange: (ids: ReadonlySet<string>) => void;
  onPreview: (item: GalleryItem) => void;
  onCompare: (images: GalleryItem[]) => void;
  onImportImages: () => void;
  onReorder: (items: readonly GalleryItem[]) => void;
  onRemove: (itemId: string) => void;
  onOpenPersonalCanvasRepair: (source: CanvasRepairSource) => void;
}

/** The works that the user keeps, in an order of their own. */
export function GalleryWorks(props: GalleryWorksProps) {
  const { items, selectedIds, onSelectedIdsChange } = props;
  const [drag, setDrag] = useState<{ id: string; overId?: string } | null>(null);
  const chosen = imageGalleryItems(items).filter(({ id }) => selectedIds.has(id));
  const move = (movedId: string, placeId: string | undefined): void => {
    const moved = moveItem(items, movedId, placeId ?? '');
    if (moved !== items) props.onReorder(moved);
  };
  const toggle = ({ id }: GalleryItem): void => onSelectedIdsChange(selectedIds.symmetricDifference(new Set([id])));
  return (
    <div className={styles.page}>
      <header className={styles.head}>
        {selectedIds.size > 0 && (
          <>
            <Button variant="plain" onClick={() => onSelectedIdsChange(new Set(items.map(({ id }) => id)))}>
              全选
            </Button>
            <Button variant="plain" onClick={() => onSelectedIdsChange(new Set())}>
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
        />
      ) : (
        <section aria-label={uiTexts.galleryPage} className={rows.rows}>
          {items.map((item, index) => (
            <GalleryCard
              key={item.id}
              item={item}
              number={index + 1}
              isSelected={selectedIds.has(item.id)}
              isDragged={drag?.id === item.id}
              isTarget={drag?.overId === item.id && drag.id !== item.id}
              onToggle={() => toggle(item)}
              onPreview={() => props.onPreview(item)}
              onRemove={() => props.onRemove(item.id)}
              onRepair={() => props.onOpenPersonalCanvasRepair(toRepairSource(item))}
              onMoveBack={index > 0 ? () => move(item.id, items[index - 1]?.id) : undefined}
              onMoveOn={index < items.length - 1 ? () => move(item.id, items[index + 1]?.id) : undefined}
              onDrag={(event) => setDrag(event === 'start' ? { id: item.id } : null)}
              onDragOver={() => drag && drag.overId !== item.id && setDrag({ ...drag, overId: item.id })}
              onDrop={(carriedId) => {
                setDrag(null);
                move(drag?.id ?? carriedId, item.id);
              }}
            />
          ))}
        </section>
      )}
    </div>
  );
}
