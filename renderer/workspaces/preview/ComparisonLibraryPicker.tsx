/*
 * Shows the images of one source at a time under tabs and collects a selection that reaches across
 * all of them. The selection is a set of library ids held here; the owner hears of it only when
 * the add button hands over the matching images. Images already in the comparison are ticked but
 * cannot be pressed. Choosing files from the computer is left entirely to the owner, and so is
 * closing the dialog after something was added.
 */
import { Check, FolderOpen } from 'lucide-react';
import { useMemo, useState } from 'react';
import { arrangeTiles, type CardPlace } from '../../ui/arrangeCards.ts';
import { Button } from '../../ui/Button.tsx';
import { CardList } from '../../ui/CardList.tsx';
import { classNames } from '../../ui/classNames.ts';
import corners from '../../ui/corners.module.css';
import { Dialog } from '../../ui/Dialog.tsx';
import { EmptyState } from '../../ui/EmptyState.tsx';
import { Picture } from '../../ui/Picture.tsx';
import { Tabs } from '../../ui/Tabs.tsx';
import type { ComparisonLibraryImage } from '../../works/previewRecords.ts';
import styles from './ComparisonLibraryPicker.module.css';
import { formatPreviewTime } from './PreviewFacts.tsx';

interface ComparisonLibraryPickerProps {
  images: readonly ComparisonLibraryImage[];
  isCompared: (image: ComparisonLibraryImage) => boolean;
  isBusy: boolean;
  onAdd: (images: ComparisonLibraryImage[]) => void;
  onChooseFiles: () => void;
  onClose: () => void;
}

/**
 * The order counts twice: for the tabs, and for which source is tried first when the dialog opens.
 */
const sources = [
  { id: 'current', name: '本次结果' },
  { id: 'history', name: '历史生成' },
  { id: 'gallery', name: '个人图库' },
] as const;

/** Chooses pictures that are already there for a comparison. */
export function ComparisonLibraryPicker({
  images,
  isCompared,
  isBusy,
  onAdd,
  onChooseFiles,
  onClose,
}: ComparisonLibraryPickerProps) {
  const countOf = (id: ComparisonLibraryImage['source']): number => images.filter(({ source }) => source === id).length;
  // Worked out once, on mount, so a later change of the images does not switch the tab. With
  // counts of 0, 5 and 2 the history opens; if all are empty, the gallery does.
  const [source, setSource] = useState(() => sources.find(({ id }) => countOf(id) > 0)?.id ?? 'gallery');
  // Not cleared when the tab changes, so the count in the note covers images that are out of sight
  // as well. On adding, the images are filtered by this set, which hands them over in library
  // order and not in the order of the presses.
  const [selected, setSelected] = useState<ReadonlySet<string>>(new Set());
  // The card list is keyed by the source, so changing the tab mounts a new list instead of reusing
  // the one of the former tab.
  const shown = useMemo(() => images.filter((image) => image.source === source), [images, source]);
  // Remembered so that the list receives the same function until the shown images change.
  const arrange = useMemo(() => (width: number) => arrangeTiles(shown.length, width), [shown]);
  // Takes the id out if it is in the set and puts it in if not: {a, b} with b gives {a}, with c it
  // gives {a, b, c}. The result is a new set, which React needs to notice the change.
  const toggle = (libraryId: string): void => setSelected((known) => known.symmetricDifference(new Set([libraryId])));
  return (
    <Dialog
      width="queue"
      label="选择对比图片"
      eyebrow="图片来源"
      title="选择已经生成的图片"
      subtitle="直接使用本次结果、历史作品或个人图库，不需要再次从文件夹寻找。"
      className={styles.dialog}
      head={
        <Tabs
          label="对比图片来源"
          tabs={sources.map(({ id, name }) => ({ id, label: `${name} ${countOf(id)}` }))}
          value={source}
          onChange={setSource}
          className={styles.tabs}
        />
      }
      note={
        <>
          <Button icon={FolderOpen} variant="plain" disabled={isBusy} onClick={onChooseFiles}>
            从电脑选择
          </Button>
          已选择 {selected.size} 张
        </>
      }
      buttons={
        <Button
          size="large"
          variant="primary"
          disabled={selected.size === 0}
          onClick={() => onAdd(images.filter(({ libraryId }) => selected.has(libraryId)))}
        >
          添加到对比
        </Button>
      }
      onClose={onClose}
    >
      {shown.length === 0 ? (
        <EmptyState
          title="这里暂时没有图片"
          hint="生成图片或收藏到个人图库后，就能直接用于对比。"
          className={styles.empty}
        />
      ) : (
        <CardList key={source} arrange={arrange} className={styles.images}>
          {(index, place) => {
            // The arrangement was made for shown.length tiles, so the index is expected to lie
            // within this array.
            const image = shown[index]!;
            return (
              <LibraryImage
                key={image.libraryId}
                image={image}
                place={place}
                isCompared={isCompared(image)}
                isSelected={selected.has(image.libraryId)}
                onToggle={toggle}
              />
            );
          }}
        </CardList>
      )}
    </Dialog>
  );
}

interface LibraryImageProps {
  image: ComparisonLibraryImage;
  place: CardPlace;
  isCompared: boolean;
  isSelected: boolean;
  onToggle: (libraryId: string) => void;
}

function LibraryImage({ image, place, isCompared, isSelected, onToggle }: LibraryImageProps) {
  // Without a subtitle the card shows the time of creation in its place.
  const { libraryId, src, title, subtitle, createdAt } = image;
  // Both kinds carry the tick, but only a selected image gets the chosen frame, and only a
  // compared one is disabled.
  const isMarked = isCompared || isSelected;
  return (
    <div style={place}>
      <button
        type="button"
        title={isCompared ? '已在当前对比中' : title}
        aria-pressed={isMarked}
        disabled={isCompared}
        className={styles.image}
        onClick={() => onToggle(libraryId)}
      >
        <span className={classNames(styles.frame, corners.around, corners.opens, isSelected && corners.chosen)}>
          <Picture src={src} alt="" className={styles.picture} />
          {isMarked && (
            <span className={styles.mark}>
              <Check size={14} aria-hidden />
            </span>
          )}
        </span>
        <strong className="one-line">{title}</strong>
        <small className="one-line">{subtitle || formatPreviewTime(createdAt)}</small>
      </button>
    </div>
  );
}
