/*
 * Lists the pictures of a queue with a tick, a name and a remove button for each, and takes in
 * further ones by import or by drop. It holds no state: paths, ticks and display mode come in as
 * props, and each action goes back to the caller with the path it concerns. The drop handlers sit
 * on the outermost element, so an empty queue takes pictures too.
 */
import { Plus, X } from 'lucide-react';
import { withoutImportTime } from '../../../shared/withoutImportTime.ts';
import { Button } from '../../ui/Button.tsx';
import { fileNameFromPath } from '../../../shared/fileNames.ts';
import { classNames } from '../../ui/classNames.ts';
import { createImageDropTarget, type ImageDragStart } from '../stage/imageDrags.ts';
import { DraggableImage } from './DraggableImage.tsx';
import styles from './ImagePanels.module.css';
import { TickButton } from './TickButton.tsx';

interface InfiniteImageQueuePanelProps {
  /**
   * Paths must be unique, as each serves as the React key of its row and is all that `onRemove`
   * and `onToggleSelection` get to tell rows apart.
   */
  paths: readonly string[];
  /** By file; the copies that a queue works on are named after their content. */
  names?: Readonly<Record<string, string>>;
  /** Take part in the next run. */
  selectedPaths: readonly string[];
  /**
   * Decides the look of the list through `data-mode`, and whether the toggle reads 隐藏 or 展示.
   */
  displayMode: 'scroll' | 'expanded';
  onImport: () => void;
  onRemove: (path: string) => void;
  onToggleSelection: (path: string) => void;
  onDropImages: (paths: string[]) => void;
  onDragImage: ImageDragStart;
  onToggle: () => void;
}

/** The product pictures that a workflow starts from. */
export function InfiniteImageQueuePanel({
  paths,
  names = {},
  selectedPaths,
  displayMode,
  onImport,
  onRemove,
  onToggleSelection,
  onDropImages,
  onDragImage,
  onToggle,
}: InfiniteImageQueuePanelProps) {
  return (
    <div data-card-action className={styles.panel} {...createImageDropTarget(onDropImages)}>
      <header>
        <Button size="small" onClick={onToggle}>
          {displayMode === 'expanded' ? '隐藏' : '展示'}
        </Button>
        <Button size="small" icon={Plus} onClick={onImport}>
          添加图片
        </Button>
      </header>
      {paths.length === 0 ? (
        <p className={styles.empty}>请点击上方“添加图片”</p>
      ) : (
        <ul className={styles.queue} data-keeps-wheel data-mode={displayMode}>
          {paths.map((path) => {
            // The second argument is a general label, 队列图片, for the file name helper to fall back
            // on.
            const fileName = fileNameFromPath(path, '队列图片');
            // A known name wins; otherwise the file name is shown after `withoutImportTime`. The
            // lookup goes by file name, not by path, so the keys of `names` must not hold folders.
            const name = names[fileName] ?? withoutImportTime(fileName);
            // Compared as whole strings, so a selected path has to be written just as it is in
            // `paths`.
            const isSelected = selectedPaths.includes(path);
            return (
              <li key={path}>
                <DraggableImage
                  path={path}
                  alt={name}
                  title="拖到空白画布新建图片队列，或拖入其他图片队列"
                  onDragImage={onDragImage}
                />
                <span className={classNames('one-line', styles.name)} title={name}>
                  {name}
                </span>
                <TickButton
                  label={isSelected ? '取消本次运行' : '选中参与运行'}
                  isTicked={isSelected}
                  onClick={() => onToggleSelection(path)}
                />
                <button
                  type="button"
                  title="从队列移除"
                  aria-label="从队列移除"
                  className={styles.remove}
                  onClick={() => onRemove(path)}
                >
                  <X size={12} aria-hidden />
                </button>
              </li>
            );
          })}
        </ul>
      )}
    </div>
  );
}
