/*
 * Draws one project as a card that is pressed to open it or, during a selection, to choose it.
 * isChosen carries both facts: null stands for opening, true and false for the state within a
 * selection. It decides the labels, aria-pressed, and whether a delete button or a check box lies
 * over the picture. The card keeps no state and reports each press to its parent.
 */
import { ArrowRight, Brush, Trash2 } from 'lucide-react';
import { toFileUrl } from '../../utils/toFileUrl.ts';
import { type CardPlace, fillsCard } from '../../ui/arrangeCards.ts';
import { CheckBox } from '../../ui/CheckBox.tsx';
import { classNames } from '../../ui/classNames.ts';
import corners from '../../ui/corners.module.css';
import { IconButton } from '../../ui/IconButton.tsx';
import { Picture } from '../../ui/Picture.tsx';
import rows from '../../ui/pictureRows.module.css';
import { Tag } from '../../ui/Tag.tsx';
import { findPreviewRatio, formatProjectDate, type PersonalCanvasProjectCard } from './createRepairProjectList.ts';
import styles from './RepairProjectCard.module.css';

interface RepairProjectCardProps {
  card: PersonalCanvasProjectCard;
  place: CardPlace;
  /** Null while projects are opened, not chosen. */
  isChosen: boolean | null;
  /**
   * The picture's button and the check box both call this, so the parent alone decides what a
   * press means.
   */
  onPress: () => void;
  onDelete: () => void;
}

export function RepairProjectCard({ card, place, isChosen, onPress, onDelete }: RepairProjectCardProps) {
  // updatedAt serves twice: as the date in the footer and, where the preview is the thumbnail, as
  // a query such as "?1700" behind the file's URL. A preview from another file keeps its plain
  // URL.
  const { title, width, height, previewPath, thumbnailPath, legacy, updatedAt } = card;
  // Every save draws it anew into the same file, and the browser would show the former picture.
  const edition = previewPath === thumbnailPath ? `?${updatedAt}` : '';
  // Decides the fit and the squares together. Without a shape of its own, the picture is shown
  // whole by "contain" and gets no squares.
  const hasOwnShape = fillsCard(findPreviewRatio(card));
  // Only null counts. False is a card that is not chosen yet, and a test for a falsy value would
  // give it the delete button in the middle of a selection.
  const isOpened = isChosen === null;
  // Names what a press will do, for the button's spoken label: a chosen card says "取消选择". The
  // visible label says "已选择" instead, the state, and is hidden from screen readers.
  const action = isOpened ? '继续编辑' : isChosen ? '取消选择' : '选择';
  return (
    <article style={place}>
      <div className={classNames(rows.picture, corners.around, corners.opens, isChosen && corners.chosen)}>
        <button
          type="button"
          aria-label={`${action} ${title}`}
          aria-pressed={isOpened ? undefined : isChosen}
          className={rows.open}
          onClick={onPress}
        >
          {previewPath ? (
            <Picture
              src={toFileUrl(previewPath) + edition}
              alt=""
              // In a frame of its ratio nothing is cut, and no hair of the squares shows at an edge.
              fit={hasOwnShape ? 'cover' : 'contain'}
              isCheckered={hasOwnShape}
            />
          ) : (
            <span className={styles.placeholder}>
              <Brush size={20} aria-hidden />
            </span>
          )}
        </button>
        {!isOpened && (
          <CheckBox
            aria-label={`选择 ${title}`}
            tabIndex={-1}
            checked={isChosen}
            className={styles.check}
            onChange={onPress}
          />
        )}
        {legacy && <Tag className={styles.legacy}>旧版项目</Tag>}
        {isOpened && (
          <IconButton
            icon={Trash2}
            variant="picture"
            isDanger
            label={`删除修图项目 ${title}`}
            title={`删除 ${title}`}
            className={classNames(rows.tool, styles.delete)}
            onClick={onDelete}
          />
        )}
        <span aria-hidden className={classNames(rows.tool, rows.label, styles.action)}>
          {isOpened ? '继续编辑' : isChosen ? '已选择' : '点击选择'}
          {isOpened && <ArrowRight size={14} />}
        </span>
      </div>
      <footer className={classNames(rows.facts, styles.facts)}>
        <strong title={title} className="one-line">
          {title}
        </strong>
        <span className="quiet">
          {width} × {height}
        </span>
        <small className="one-line">
          <span className={styles.since}>更新于 </span>
          {formatProjectDate(updatedAt)}
        </small>
      </footer>
    </article>
  );
}
