/*
 * Shows the source pictures of a generation, or an invitation to add some while there are none.
 * Pictures, the active one and the drop state belong to the parent; the pane only reports
 * choosing, dropping, selecting, previewing and removing. Choosing passes through a wrapper that
 * notes the current count, so that focus can move to the active picture once more pictures have
 * arrived. Dropped files go to onDrop without that step.
 */
import { ImageUp, Maximize2, Plus, X } from 'lucide-react';
import { type CSSProperties, type DragEvent, type RefObject, useLayoutEffect, useRef } from 'react';
import type { ImportedImage } from '../../shared/records/images.ts';
import { uiTexts } from '../ui/uiTexts.ts';
import { workflowIllustrationUrl } from '../assets/pictures.ts';
import { Button } from '../ui/Button.tsx';
import { classNames } from '../ui/classNames.ts';
import corners from '../ui/corners.module.css';
import { IconButton } from '../ui/IconButton.tsx';
import { Picture } from '../ui/Picture.tsx';
import { useCardFocus } from '../ui/useCardFocus.ts';
import styles from './SourcePane.module.css';
import fading from './fadingEdges.module.css';
import { keepInSight, leaveRoom } from './keepInSight.ts';
import { useSidewaysWheel } from './useSidewaysWheel.ts';

interface SourcePaneTexts {
  /** What a picture is called here. */
  picture: string;
  count: string;
  emptyTitle: string;
  emptyNote: string;
  addTitle: string;
  addNote: string;
  preview: string;
  list: string;
  /** What the buttons of the empty pane do, when their texts don't say enough. */
  choose?: string;
}

interface SourcePaneProps {
  /**
   * The source path is the list key and what onSelect and onRemove receive, so it must be unique
   * among the images.
   */
  images: readonly ImportedImage[];
  /**
   * May be missing while there are images: the pane then asks for a choice and shows the strip
   * even for a single picture.
   */
  activeImage: ImportedImage | null | undefined;
  texts: SourcePaneTexts;
  /** Something is dragged over it. */
  isDropTarget: boolean;
  onDropTargetChange: (isTarget: boolean) => void;
  onChoose: () => void;
  onDrop: (event: DragEvent) => void;
  onSelect: (path: string) => void;
  onPreview: (image: ImportedImage) => void;
  onRemove: (path: string) => void;
  onClear: () => void;
}

/** The pictures that a generation begins with. Files can be dropped anywhere on it. */
export function SourcePane(props: SourcePaneProps) {
  const { images, activeImage, isDropTarget, onDropTargetChange, onChoose, onDrop } = props;
  const paneRef = useRef<HTMLDivElement>(null);
  const expectPicture = useFocusOnNews(paneRef, images.length);
  const choose = (): void => {
    // Must come before onChoose, since it records the count that the new pictures are measured
    // against.
    expectPicture();
    onChoose();
  };
  const accept = (event: DragEvent): void => {
    // A browser allows a drop only where dragenter and dragover are cancelled.
    event.preventDefault();
    // Dragover repeats for as long as the drag lasts, so the parent hears only of the change.
    if (!isDropTarget) onDropTargetChange(true);
  };
  return (
    <div
      ref={paneRef}
      className={styles.pane}
      data-drop-target={isDropTarget || undefined}
      onDragEnter={accept}
      onDragOver={accept}
      onDragLeave={(event) => {
        // Dragleave also fires when the pointer passes onto a child; relatedTarget then lies
        // inside the pane and the mark stays. Outside the window it is null, which clears the
        // mark.
        if (!event.currentTarget.contains(event.relatedTarget as Node | null)) onDropTargetChange(false);
      }}
      onDrop={(event) => {
        // Keeps the browser from opening the dropped file itself.
        event.preventDefault();
        // No dragleave follows a drop, so the mark has to be cleared here.
        onDropTargetChange(false);
        onDrop(event);
      }}
    >
      {activeImage || images.length > 0 ? (
        <ChosenImages {...props} onChoose={choose} />
      ) : (
        <EmptySource {...props} onChoose={choose} />
      )}
    </div>
  );
}

/**
 * Whoever has chosen a picture goes on from it. The button that was pressed may have gone with the empty pane: where it
 * stood, the next press of the Enter key would remove all pictures.
 */
function useFocusOnNews(paneRef: RefObject<HTMLElement | null>, count: number): () => void {
  // Null while no picture is awaited, otherwise the count at the time of the press. It is a ref
  // because changing it needs no render.
  const formerCount = useRef<number>(null);
  // Runs when the new pictures are already in the DOM, so the preview button can be found.
  useLayoutEffect(() => {
    // Only a rise counts. After a press at 2, a removal down to 1 and an addition back to 2 keep
    // it waiting; 3 moves the focus.
    if (formerCount.current === null || count <= formerCount.current) return;
    // Disarmed, so later additions don't pull the focus again without a new press.
    formerCount.current = null;
    const { activeElement } = document;
    // When the focused button vanishes with the empty pane, focus falls back to the body, which
    // counts as still being here. A user who has moved to another control keeps the focus there.
    const isElsewhere = activeElement !== document.body && !paneRef.current?.contains(activeElement);
    // Without an active picture there is no preview button, and the focus stays where it is.
    if (!isElsewhere) paneRef.current?.querySelector<HTMLElement>(`.${styles.preview}`)?.focus();
  }, [paneRef, count]);
  return () => {
    formerCount.current = count;
  };
}

/**
 * The large invitation and the button below do the same. Without texts.choose, their visible texts
 * name them.
 */
function EmptySource({ texts, onChoose }: SourcePaneProps) {
  return (
    <div className={styles.empty}>
      <button type="button" aria-label={texts.choose} className={styles.invitation} onClick={onChoose}>
        <img src={workflowIllustrationUrl} alt="商品拍摄工作台" />
        <strong>{texts.emptyTitle}</strong>
        <span className="quiet">{texts.emptyNote}</span>
      </button>
      <Button variant="primary" icon={Plus} aria-label={texts.choose} onClick={onChoose}>
        {uiTexts.addImages}
      </Button>
    </div>
  );
}

/**
 * The strip appears for two or more pictures, or when none is active and one has to be picked.
 */
function ChosenImages(props: SourcePaneProps) {
  const { images, activeImage, texts, onChoose, onClear } = props;
  return (
    <>
      <header className={styles.head}>
        <span className="one-line">{texts.count}</span>
        <Button size="small" variant="plain" icon={Plus} onClick={onChoose}>
          {uiTexts.addImages}
        </Button>
        <Button size="small" variant="plain" onClick={onClear}>
          清空全部
        </Button>
      </header>
      <div className={styles.images}>
        {activeImage ? (
          <ActiveImage {...props} image={activeImage} />
        ) : (
          <p className={classNames(styles.active, 'quiet')}>{uiTexts.choosePhoto}</p>
        )}
        <div className={styles.addCard}>
          <ImageUp size={20} className="muted" aria-hidden />
          <strong>{texts.addTitle}</strong>
          <p className="quiet">{texts.addNote}</p>
          <Button onClick={onChoose}>{uiTexts.selectImage}</Button>
        </div>
      </div>
      {(images.length > 1 || !activeImage) && <ImageStrip {...props} />}
    </>
  );
}

function ActiveImage({ image, texts, onPreview, onRemove }: SourcePaneProps & { image: ImportedImage }) {
  // Passed to the styles as a ratio of width to height: 1200 by 800 gives 1.5.
  const { width, height } = image.dimensions;
  return (
    <div className={styles.active}>
      <div
        className={classNames(styles.frame, corners.around, corners.chosen)}
        style={{ '--ratio': width / height } as CSSProperties}
      >
        <button
          type="button"
          title={uiTexts.previewCurrentImage}
          aria-label={`预览当前${texts.picture}`}
          className={styles.preview}
          onClick={() => onPreview(image)}
        >
          <Picture src={image.previewDataUrl} alt={`已上传的${texts.picture}`} />
          <span className={styles.hint}>
            <Maximize2 size={12} aria-hidden />
            <span>{texts.preview}</span>
          </span>
        </button>
        <IconButton
          icon={X}
          variant="picture"
          label={uiTexts.deleteImage}
          className={styles.remove}
          onClick={() => onRemove(image.sourceImagePath)}
        />
      </div>
    </div>
  );
}

function ImageStrip({ images, activeImage, texts, onSelect, onRemove }: SourcePaneProps) {
  const stripRef = useRef<HTMLUListElement>(null);
  useSidewaysWheel(stripRef);
  useCardFocus(stripRef);
  // While none is chosen, the newest is the likeliest.
  const shown = activeImage ?? images.at(-1);
  // The card of the shown picture gets keepInSight as its ref, which React calls when the ref
  // moves to another card and not at every render. The pressed state follows activeImage alone, so
  // the newest picture isn't marked as chosen when it merely stands in.
  return (
    <ul ref={stripRef} className={classNames(styles.strip, fading.edges)} aria-label={texts.list}>
      {images.map(({ sourceImagePath, previewDataUrl }, index) => (
        <li
          key={sourceImagePath}
          ref={sourceImagePath === shown?.sourceImagePath ? keepInSight : undefined}
          className={styles.thumbnail}
        >
          <button
            type="button"
            aria-label={`选择${texts.picture} ${index + 1}`}
            aria-pressed={sourceImagePath === activeImage?.sourceImagePath}
            className={classNames(
              corners.around,
              corners.thumbnail,
              corners.opens,
              sourceImagePath === activeImage?.sourceImagePath && corners.chosen,
            )}
            onClick={() => onSelect(sourceImagePath)}
          >
            <Picture src={previewDataUrl} alt={`${texts.picture} ${index + 1}`} fit="cover" />
            <span className={styles.number}>{index + 1}</span>
          </button>
          <IconButton
            icon={X}
            variant="picture"
            iconSize={10}
            label={uiTexts.deleteImage}
            aria-label={`删除${texts.picture} ${index + 1}`}
            className={styles.removeMark}
            onClick={({ currentTarget }) => {
              // Has to run before onRemove, while the card is still in the list. The button always
              // sits inside an li, so closest finds one.
              leaveRoom(currentTarget.closest('li')!);
              onRemove(sourceImagePath);
            }}
          />
        </li>
      ))}
    </ul>
  );
}
