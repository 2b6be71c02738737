/*
 * Draws one work of the gallery as a card that can be opened, selected, repaired, removed and
 * moved. The card keeps no order or selection itself: it reports what the user does together with
 * its item, and the parent answers with new props. Moving works by the arrow buttons or by
 * dragging, where the id travels with the drag from the carried card to the one it is dropped on.
 * Pictures and videos share the frame but differ in the media element and in the tools offered.
 */
import { ArrowLeft, ArrowRight, BookmarkMinus, Brush, GripVertical, Play } from 'lucide-react';
import { type DragEvent, memo, useRef } from 'react';
import type { GalleryItem } from '../../../shared/records/library.ts';
import { toFileUrl } from '../../utils/toFileUrl.ts';
import type { CardPlace } from '../../ui/arrangeCards.ts';
import { CheckBox } from '../../ui/CheckBox.tsx';
import { classNames } from '../../ui/classNames.ts';
import corners from '../../ui/corners.module.css';
import { IconButton } from '../../ui/IconButton.tsx';
import { Picture } from '../../ui/Picture.tsx';
import rows from '../../ui/pictureRows.module.css';
import { imageModelDisplayName, videoModelDisplayName } from '../../works/displayNames.ts';
import { galleryItemMediaType } from '../../works/jobRecords.ts';
import { usePictureMenu } from '../../works/usePictureMenu.tsx';
import styles from './GalleryCard.module.css';

/**
 * Each function is given the item, so the same set can serve all cards. `memo` compares props by
 * identity: functions made anew on each render of the parent would draw the cards again each time.
 */
export interface GalleryCardActions {
  onToggle: (item: GalleryItem) => void;
  onPreview: (item: GalleryItem) => void;
  onRemove: (item: GalleryItem) => void;
  onRepair: (item: GalleryItem) => void;
  /** By one place. */
  onMove: (item: GalleryItem, step: 1 | -1) => void;
  /**
   * Gets null when the drag ends, which comes after a drop and also when the drag is given up.
   */
  onDrag: (item: GalleryItem | null) => void;
  onDragOver: (item: GalleryItem) => void;
  /**
   * `carriedId` is the plain text that the drag brought. Text dragged in from elsewhere can arrive
   * here too, so it need not be the id of an item.
   */
  onDrop: (item: GalleryItem, carriedId: string) => void;
  /** The picture itself knows its shape; asked for when the library doesn't. */
  onRatio: (item: GalleryItem, ratio: number) => void;
}

interface GalleryCardProps extends GalleryCardActions {
  item: GalleryItem;
  /**
   * Goes straight into the card's style. A new object with equal values still counts as a change
   * for `memo`.
   */
  place: CardPlace;
  /** From 1. */
  number: number;
  /** Of the gallery. */
  count: number;
  isSelected: boolean;
  isDragged: boolean;
  isTarget: boolean;
}

/**
 * Looks upwards from the target, so an icon inside a button counts as the button.
 */
const isControl = (target: EventTarget | null): boolean =>
  target instanceof Element && target.closest('button, input, label') !== null;

/** Drawn anew only when something about it has changed. */
export const GalleryCard = memo(function GalleryCard(props: GalleryCardProps) {
  const { item, place, number, count, isSelected, isDragged, isTarget } = props;
  const { id, title, providerId, modelId } = item;
  // A video gets neither the repair button nor the context menu, whose action is also the repair.
  const isVideo = galleryItemMediaType(item) === 'video';
  // A model's name needs both ids; with either one missing the card only says that it is a saved
  // video or picture.
  const modelName =
    providerId && modelId
      ? (isVideo ? videoModelDisplayName : imageModelDisplayName)(providerId, modelId)
      : isVideo
        ? '已收藏视频'
        : '已收藏图片';
  const { openMenu, menu } = usePictureMenu(() => props.onRepair(item));
  /** A drag names only the whole card as its target. */
  const pressed = useRef<EventTarget>(null);
  // The picture lies in a button too, so pressing on it starts no drag; the grip and the footer
  // do.
  const startDrag = (event: DragEvent): void => {
    // The controls on the card keep working.
    if (isControl(event.target) || isControl(pressed.current)) return event.preventDefault();
    event.dataTransfer.effectAllowed = 'move';
    // Browsers let the data be read only at the drop. Until then the parent knows the carried card
    // from `onDrag`.
    event.dataTransfer.setData('text/plain', id);
    props.onDrag(item);
  };
  return (
    // oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions -- the buttons move the card as well
    <article
      draggable
      className={styles.card}
      data-dragged={isDragged || undefined}
      data-target={isTarget || undefined}
      aria-posinset={number}
      aria-setsize={count}
      style={place}
      onPointerDown={({ target }) => (pressed.current = target)}
      onDragStart={startDrag}
      onDragEnd={() => props.onDrag(null)}
      onDragOver={(event) => {
        // An element refuses drops unless it cancels this event.
        event.preventDefault();
        event.dataTransfer.dropEffect = 'move';
        props.onDragOver(item);
      }}
      onDrop={(event) => {
        // Keeps the browser from handling the dropped data in its own way, such as opening it.
        event.preventDefault();
        props.onDrop(item, event.dataTransfer.getData('text/plain'));
      }}
    >
      <div className={classNames(rows.picture, corners.around, corners.opens, isSelected && corners.chosen)}>
        <button
          type="button"
          className={rows.open}
          onClick={() => props.onPreview(item)}
          onContextMenu={isVideo ? undefined : openMenu}
        >
          <Media item={item} isVideo={isVideo} onRatio={(ratio) => props.onRatio(item, ratio)} />
        </button>
        <CheckBox
          aria-label={`选择 ${title}`}
          title="选择用于对比"
          checked={isSelected}
          className={classNames(styles.check, !isSelected && rows.tool)}
          onChange={() => props.onToggle(item)}
        />
        <span title="调整顺序" className={classNames(rows.tool, styles.handle)}>
          <GripVertical size={14} aria-hidden />
        </span>
        <div className={classNames(rows.tool, styles.actions)}>
          {!isVideo && (
            <button
              type="button"
              title="修图"
              aria-label="修复"
              className={rows.label}
              onClick={() => props.onRepair(item)}
            >
              <Brush size={14} aria-hidden />
              <span>修复</span>
            </button>
          )}
          <IconButton
            icon={ArrowLeft}
            variant="picture"
            label="前移"
            disabled={number === 1}
            onClick={() => props.onMove(item, -1)}
          />
          <IconButton
            icon={ArrowRight}
            variant="picture"
            label="后移"
            disabled={number === count}
            onClick={() => props.onMove(item, 1)}
          />
          <IconButton
            icon={BookmarkMinus}
            variant="picture"
            isDanger
            label="移出个人图库"
            onClick={() => props.onRemove(item)}
          />
        </div>
      </div>
      <footer className={rows.facts}>
        <strong title={title} className="one-line">
          {title}
        </strong>
        <span className="quiet">{number}</span>
        <small title={modelId} className="one-line">
          {modelName}
        </small>
      </footer>
      {menu}
    </article>
  );
});

interface MediaProps {
  item: GalleryItem;
  isVideo: boolean;
  onRatio: (ratio: number) => void;
}

/**
 * Reports the shape as width divided by height once it is known: 1920 by 1080 gives about 1.78.
 * Without a size, 0 / 0 is NaN and becomes 1, so the parent gets a usable number.
 */
function Media({ item, isVideo, onRatio }: MediaProps) {
  const address = toFileUrl(item.imagePath);
  if (!isVideo) {
    return (
      <Picture
        src={address}
        alt={item.title}
        loading="lazy"
        onLoad={({ currentTarget: { naturalWidth, naturalHeight } }) => onRatio(naturalWidth / naturalHeight || 1)}
      />
    );
  }
  // Only the metadata is asked for, which is enough for the size; the clip does not play here, and
  // the icon over it marks it as a video.
  return (
    <>
      <video
        src={address}
        muted
        preload="metadata"
        aria-label={item.title}
        onLoadedMetadata={({ currentTarget: { videoWidth, videoHeight } }) => onRatio(videoWidth / videoHeight || 1)}
      />
      <span className={styles.video}>
        <Play size={14} aria-hidden />
      </span>
    </>
  );
}
