/*
 * Lays the compared entries out as a grid of cards and reports selecting, removing and reordering
 * to its owner, which keeps the comparison. The only state held here is the card under a drag and
 * the element last pressed. A drag carries the id of its card as plain text; the card it is
 * dropped on checks that id and passes both to onMove. The pictures come from renderPicture, and a
 * marker attribute around them keeps a press there from starting a card drag.
 */
import { GripVertical, X } from 'lucide-react';
import { type CSSProperties, type ReactNode, useRef, useState } from 'react';
import { classNames } from '../../ui/classNames.ts';
import corners from '../../ui/corners.module.css';
import { IconButton } from '../../ui/IconButton.tsx';
import type { Comparison, PreviewEntry } from './comparison.ts';
import styles from './ComparisonGrid.module.css';
import { useWheel } from './useWheel.ts';

interface ComparisonGridProps {
  comparison: Comparison;
  onSelect: (id: string) => void;
  onRemove: (id: string) => void;
  onMove: (id: string, targetId: string) => void;
  renderPicture: (entry: PreviewEntry) => ReactNode;
}

/**
 * The count serves as columns and as rows. The keys have to match the names of the fixed layouts,
 * because the layout itself is the index.
 */
const columnCounts = { 'grid-2x2': 2, 'grid-3x3': 3, 'grid-4x4': 4 };

/** Whether a press belongs to a control or a picture, so that it doesn't move the card around it. */
export function isPreviewControlTarget(target: EventTarget | null): boolean {
  // Looks upwards from the target, so a press on the icon inside a button counts as a press on the
  // button.
  return (
    target instanceof Element && target.closest('button, input, textarea, select, [data-comparison-picture]') !== null
  );
}

/** Pictures side by side. A card is moved by its frame; a turn of the wheel looks closer at the one under it. */
export function ComparisonGrid({ comparison, onSelect, onRemove, onMove, renderPicture }: ComparisonGridProps) {
  const { entries, activeId, layout, customColumns } = comparison;
  const gridRef = useRef<HTMLDivElement>(null);
  // A dragstart event names the draggable card as its target, not the element that was pressed
  // inside it, so the press is remembered here for onDragStart to judge.
  const pressRef = useRef<EventTarget | null>(null);
  const [targetId, setTargetId] = useState('');
  useWheel(gridRef, (event) => {
    const grid = gridRef.current;
    if (!grid) return;
    // A scroll bar that lies over the content takes no room, and the difference is then 0; 14
    // pixels are assumed at least. With widths of 800 and 783 the strip at the right edge is 17
    // pixels wide.
    const barWidth = Math.max(14, grid.offsetWidth - grid.clientWidth);
    const isOverBar =
      grid.scrollHeight > grid.clientHeight && event.clientX > grid.getBoundingClientRect().right - barWidth;
    // Keeps the wheel from scrolling the grid while it is meant for a picture. Over the bar of an
    // overflowing grid the default stays, so the grid can still be scrolled there.
    if (!isOverBar) event.preventDefault();
  });

  // No count for the adaptive layout means no inline columns, which leaves them to the stylesheet.
  // A custom 5 gives 5 columns with 2 rows, 'grid-3x3' gives 3 of both.
  const columns = layout === 'custom' ? customColumns : layout === 'adaptive' ? null : columnCounts[layout];
  const rows = layout === 'adaptive' || layout === 'custom' ? 2 : columnCounts[layout];
  return (
    <div
      ref={gridRef}
      role="group"
      aria-label="图片对比"
      className={styles.grid}
      style={
        {
          '--rows': rows,
          gridTemplateColumns: columns ? `repeat(${columns}, minmax(0, 1fr))` : undefined,
        } as CSSProperties
      }
    >
      {entries.map((entry, index) => {
        const { id, title, subtitle } = entry;
        // The hidden button has no handler of its own: its click, from the keyboard too, bubbles
        // up to the card and selects it there.
        return (
          // oxlint-disable-next-line jsx-a11y/click-events-have-key-events, jsx-a11y/no-static-element-interactions -- the hidden button does the same
          <div
            key={id}
            draggable
            className={classNames(
              styles.card,
              corners.around,
              id === activeId && corners.chosen,
              id === targetId && styles.target,
            )}
            onClick={() => onSelect(id)}
            onPointerDownCapture={(event) => (pressRef.current = event.target)}
            onDragStart={(event) => {
              // Cancelling dragstart stops the drag before it begins, which leaves the pointer to
              // the control or the picture.
              if (isPreviewControlTarget(pressRef.current)) return event.preventDefault();
              event.dataTransfer.effectAllowed = 'move';
              event.dataTransfer.setData('text/plain', id);
            }}
            onDragOver={(event) => {
              // Without this the browser refuses a drop on the card and onDrop is not called.
              event.preventDefault();
              // Moving between children of the card fires dragleave too and clears the mark;
              // dragover keeps repeating and sets it again.
              setTargetId(id);
            }}
            onDragLeave={() => setTargetId('')}
            onDragEnd={() => setTargetId('')}
            onDrop={(event) => {
              event.preventDefault();
              setTargetId('');
              const movedId = event.dataTransfer.getData('text/plain');
              // Plain text can also be dragged in from elsewhere, so an id that is not among the
              // entries is ignored, as is a card dropped on itself.
              if (movedId !== id && entries.some((other) => other.id === movedId)) onMove(movedId, id);
            }}
          >
            <button type="button" aria-pressed={id === activeId} className="visually-hidden">
              {title}
            </button>
            <header className={styles.head}>
              <span title="拖动卡片外框排序" className={styles.grip}>
                <GripVertical size={14} aria-hidden />
                {index + 1}
              </span>
              <span className={styles.title} title={title}>
                {title}
              </span>
              <span className={styles.subtitle}>{subtitle}</span>
              <IconButton
                icon={X}
                size="small"
                label="删除对比图"
                disabled={entries.length === 1}
                onClick={(event) => {
                  // Otherwise the click would reach the card as well and select the entry that is
                  // being removed.
                  event.stopPropagation();
                  onRemove(id);
                }}
              />
            </header>
            <div data-comparison-picture className={styles.picture}>
              {renderPicture(entry)}
            </div>
          </div>
        );
      })}
    </div>
  );
}
